import { type ActivitySection, activityHubUrl, normaliseActivitySection } from "../addresses/activity-section.ts";
import type { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { type FeatureFlag, FeatureFlags } from "../brand/feature-flags.ts";

/** In simplified Chinese, traditional Chinese and English. */
const titles: Record<ActivitySection, [string, string, string]> = {
  hub: ["活动中心", "活動中心", "Activity center"],
  welfare: ["福利中心", "福利中心", "Welfare center"],
  invite: ["邀请好友", "邀請好友", "Invite friends"],
  flip: ["翻牌", "翻牌", "Card flip"],
  streak: ["限时连签", "限時連簽", "Limited-time streak"],
  ai: ["AI 一句话任务", "AI 一句話任務", "AI one-line tasks"],
  claims: ["兑换记录", "兌換記錄", "Redemption history"],
};

/** What doesn't name a section is the hub. */
export function activitySectionTitle(texts: NimbrelPagesLocalizations, section: string | null): string {
  return texts.pick(...titles[normaliseActivitySection(section) ?? "hub"]);
}

/** Whether there is a place for a member's points: without its pages, the app's own has check-in and tasks. */
export function hasMemberHub(): boolean {
  const isOn = (flag: FeatureFlag) => BrandPack.current.isFeatureEnabled(flag);
  const hasContent =
    activityHubUrl.value !== null || isOn(FeatureFlags.activityCheckin) || isOn(FeatureFlags.activityTasks);
  return isOn(FeatureFlags.activityCenter) && hasContent;
}

/** What the menu calls the place for a member's points. */
export function memberHubTitle(texts: NimbrelPagesLocalizations): string {
  if (activityHubUrl.value !== null) return activitySectionTitle(texts, "hub");
  return texts.pick("签到与任务", "簽到與任務", "Check-in & tasks");
}
