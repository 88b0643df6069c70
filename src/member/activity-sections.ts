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

/** Whether the account leads to a place for a member's points. */
export function hasMemberHub(): boolean {
  return isOn(FeatureFlags.activityCenter) && (activityHubUrl.value !== null || hasCheckinPage());
}

/** Whether the app's own page, which stands in for the activity centre, has anything to show. */
export function hasCheckinPage(): boolean {
  return isOn(FeatureFlags.activityCheckin) || isOn(FeatureFlags.activityTasks);
}

function isOn(flag: FeatureFlag): boolean {
  return BrandPack.current.isFeatureEnabled(flag);
}

/** What the menu calls the place for a member's points. */
export function memberHubTitle(texts: NimbrelPagesLocalizations): string {
  if (activityHubUrl.value !== null) return activitySectionTitle(texts, "hub");
  return texts.pick("签到与任务", "簽到與任務", "Check-in & tasks");
}
