import type { ActivitySection } from "../../addresses/activity-section.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import { type FeatureFlag, FeatureFlags } from "../../brand/feature-flags.ts";
import type { ActivityCenter } from "./activity-center.ts";

/** What every part of these pages works with. */
export interface ActivityParts {
  readonly center: ActivityCenter;
  /** Shows another section. */
  readonly open: (section: ActivitySection) => void;
}

const flags: Readonly<Partial<Record<ActivitySection, readonly FeatureFlag[]>>> = {
  welfare: [FeatureFlags.activityWelfare, FeatureFlags.activityPoints],
  claims: [FeatureFlags.activityWelfare, FeatureFlags.activityPoints],
  invite: [FeatureFlags.activityInvite],
};

/** Whether the brand has what a section is about. */
export function isSectionOn(section: ActivitySection): boolean {
  return (flags[section] ?? []).every((flag) => BrandPack.current.isFeatureEnabled(flag));
}
