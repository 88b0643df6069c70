import { counted } from "../base/counted.ts";
import type { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { NHue } from "../brand/brand-palette.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { type Glyph, glyphs } from "../kit/glyphs.ts";
import type { MemberReward } from "./member-records.ts";

export function pointsText(texts: NimbrelPagesLocalizations, points: number): string {
  return texts.pick(`${points} 积分`, `${points} 積分`, points === 1 ? "1 point" : `${points} points`);
}

/** Whether the brand speaks of points at all. */
export function hasPoints(): boolean {
  return BrandPack.current.isFeatureEnabled(FeatureFlags.activityPoints);
}

/** What a reward is called; null where the brand doesn't speak of it. */
export function visibleLabel({ kind, label }: MemberReward): string | null {
  return kind === "points" && !hasPoints() ? null : label;
}

/** A reward in the least room: "+30" for points, else what it is called. Null when there is nothing to show. */
export function shortReward({ kind, amount, label }: MemberReward): string | null {
  if (kind === "none") return null;
  if (kind !== "points") return label;
  return hasPoints() ? `${amount < 0 ? "−" : "+"}${Math.abs(amount)}` : null;
}

/** What is still missing for a price. */
export function missingText(texts: NimbrelPagesLocalizations, points: number): string {
  return texts.pick(`还差 ${points}`, `還差 ${points}`, `${points} to go`);
}

interface RewardLook {
  readonly icon: Glyph;
  readonly hue: NHue;
  /** What the name doesn't say. */
  readonly note: readonly [simplified: string, traditional: string, english: string] | null;
}

const looks: Readonly<Record<string, RewardLook>> = {
  no_ads: { icon: glyphs.shieldCheck, hue: "blue", note: ["立刻生效", "立刻生效", "From now on"] },
  storage: { icon: glyphs.cloud, hue: "cyan", note: ["一直有效", "一直有效", "For good"] },
  vip: { icon: glyphs.stars, hue: "purple", note: ["网盘更大", "網盤更大", "A larger drive"] },
};

/** How something looks that points are exchanged for. */
export function rewardLook({ kind }: MemberReward, { hasAds = false } = {}): RewardLook {
  const look = Object.hasOwn(looks, kind) ? looks[kind]! : { icon: glyphs.gift, hue: "pink" as const, note: null };
  return kind === "vip" && hasAds
    ? { ...look, note: ["无广告, 网盘更大", "無廣告, 網盤更大", "No ads, a larger drive"] }
    : look;
}

/** How many check-ins a milestone takes, in words. */
export function milestoneName(
  texts: NimbrelPagesLocalizations,
  milestone: { days: number; fullMonth: boolean },
): string {
  const { days, fullMonth } = milestone;
  if (fullMonth) return texts.pick("整月", "整月", "All month");
  return texts.pick(`${days} 天`, `${days} 天`, counted(days, "day"));
}
