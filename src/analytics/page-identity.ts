/** A page as the reports name it. */
export interface PageIdentity {
  readonly key: string;
  /** "" where it has none. */
  readonly name: string;
}

const webPage: PageIdentity = { key: "web_page", name: "网页" };

/** By the names that the app's own screens have. */
const identities = new Map<string, PageIdentity>(
  (
    [
      ["new_tab", "main_page", "首页"],
      ["search_result", "search_result", "搜索结果"],
      ["web", webPage.key, webPage.name],
      ["tabs", "tab_switcher", "标签管理"],
      ["account/home", "user_center", "我的"],
      ["member/messages", "message_center", "消息中心"],
      ["library/bookmarks", "mine_collect", "书签"],
      ["library/history", "mine_history", "历史记录"],
      ["downloads", "download_center", "下载"],
      ["drive", "drive_home", "网盘"],
      ["drive/drama", "drive_drama", "网盘追剧"],
      ["player", "video_play", "视频播放"],
      ["ai_chat", "ai_chat", "AI 对话"],
      ["ai_search", "ai_search", "AI 搜片"],
      ["member/activity", "activity_center", "活动中心"],
      ["member/welfare", "welfare_center", "福利中心"],
      ["member/my_welfare", "welfare_center", "福利中心"],
      ["member/welfare_detail", "welfare_center", "福利中心"],
      ["member/invite", "invite", "邀请好友"],
      ["member/mall", "points_mall", "积分商城"],
      ["member/points", "points_mall", "积分商城"],
      ["member/vip", "mine_vip", "会员"],
      ["member/orders", "recharge_record", "订单记录"],
      ["armor", "privacy_armor", "隐私防护"],
      ["settings", "settings", "设置"],
      ["onboarding", "onboarding", "引导页"],
      ["app_center", "app_center", "应用中心"],
      ["novel/reader", "novel_read", "小说阅读"],
    ] as const
  ).map(([page, key, name]) => [page, { key, name }]),
);

/** How a page is reported, given its name in the app or its address. The address itself is never reported. */
export function pageIdentityOf(page: string): PageIdentity {
  if (page.includes("://") || page.startsWith("www.")) return webPage;
  const known = identities.get(page);
  if (known) return known;
  if (page.startsWith("account/")) return { key: "account", name: "账号" };
  const key = page.toLowerCase().replace(/[^a-z0-9]+/g, "_");
  return { key: key.replace(/^_|_$/g, "") || "unknown", name: "" };
}
