import type { UiLanguage } from "../base/language-tags.ts";

export type ActivitySection = "hub" | "welfare" | "invite" | "flip" | "streak" | "ai" | "claims";

const titles: Record<ActivitySection, Record<UiLanguage, string>> = {
  hub: { "zh-Hans": "活动中心", "zh-Hant": "活動中心", en: "Activity center" },
  welfare: { "zh-Hans": "福利中心", "zh-Hant": "福利中心", en: "Welfare center" },
  invite: { "zh-Hans": "邀请好友", "zh-Hant": "邀請好友", en: "Invite friends" },
  flip: { "zh-Hans": "翻牌", "zh-Hant": "翻牌", en: "Card flip" },
  streak: { "zh-Hans": "限时连签", "zh-Hant": "限時連簽", en: "Limited-time streak" },
  ai: { "zh-Hans": "AI 一句话任务", "zh-Hant": "AI 一句話任務", en: "AI one-line tasks" },
  claims: { "zh-Hans": "兑换记录", "zh-Hant": "兌換記錄", en: "Redemption history" },
};

/** The section that a text names; null for any other text. */
export function normaliseActivitySection(text: string | null): ActivitySection | null {
  const name = (text ?? "").trim().toLowerCase();
  return Object.hasOwn(titles, name) ? (name as ActivitySection) : null;
}

/** What doesn't name a section is the hub. */
export function activitySectionTitle(language: UiLanguage, section: string | null): string {
  return titles[normaliseActivitySection(section) ?? "hub"][language];
}
