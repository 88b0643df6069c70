import type { BrandPack } from "../brand/brand-pack.ts";
import { type FeatureFlag, FeatureFlags } from "../brand/feature-flags.ts";
import { normaliseActivitySection } from "./activity-section.ts";
import { canonicalInternalPageId, type InternalPageRegistry } from "./internal-pages.ts";

/** An address of the app's own, such as "page:activity/welfare?x=1#top". */
export interface InternalAddress {
  readonly pageId: string;
  readonly subPath: string;
  /** With its "?"; "" when there is none. */
  readonly query: string;
  /** With its "#"; "" when there is none. */
  readonly fragment: string;
}

export interface ActivityPageRequest {
  readonly pageId: string;
  /** Of the activity page one of its sections; of other pages whatever followed the id. */
  readonly section: string;
  readonly query: string;
  readonly fragment: string;
}

/** The page of the app that a typed or stored text opens; null when it names none, or one that is switched off. */
export function resolveActivityPage(registry: InternalPageRegistry, text: string): ActivityPageRequest | null {
  const address = parseInternalPageUrl(text, registry.brand);
  if (address === null) return null;
  const { pageId, subPath, query, fragment } = address;
  const section = pageId === "activity" ? (normaliseActivitySection(subPath) ?? "") : subPath;
  const isEnabled = (flag: FeatureFlag) => registry.brand.isFeatureEnabled(flag);
  if (registry.page(pageId) === null || !isInternalPageEnabled(isEnabled, pageId, section)) return null;
  return { pageId, section, query, fragment };
}

export function parseInternalPageUrl(text: string, brand: Pick<BrandPack, "internalScheme">): InternalAddress | null {
  const [, scheme = "", slashes, path = "", query = "", fragment = ""] =
    /^([^:]+):(\/\/)?([^?#]*)(\?[^#]*)?(#.*)?$/s.exec(text.trim()) ?? [];
  const needsSlashes = scheme.toLowerCase() === brand.internalScheme;
  if (!needsSlashes && !["page", "about"].includes(scheme.toLowerCase())) return null;
  if (needsSlashes && !slashes) return null;
  const end = `${path}/`.indexOf("/");
  const subPath = path.slice(end + 1).replace(/(?<!\/)\/+$/, "");
  return { pageId: path.slice(0, end).toLowerCase(), subPath, query, fragment };
}

/** Whether the brand has a page switched on. */
export function isInternalPageEnabled(
  isEnabled: (flag: FeatureFlag) => boolean,
  pageId: string,
  section: string | null,
): boolean {
  const id = canonicalInternalPageId(pageId);
  const flag = id === "activity" ? activitySectionFlag(section) : pageFlags[id];
  return flag === undefined || isEnabled(flag);
}

const pageFlags: Readonly<Partial<Record<string, FeatureFlag>>> = {
  armor: FeatureFlags.armor,
  drive: FeatureFlags.drive,
  checkin: FeatureFlags.activityCheckin,
};

export function activitySectionFlag(section: string | null): FeatureFlag {
  switch (normaliseActivitySection(section)) {
    case "welfare":
    case "claims":
      return FeatureFlags.activityWelfare;
    case "invite":
      return FeatureFlags.activityInvite;
    case "streak":
    case "flip":
      return FeatureFlags.activityLimited;
    default:
      return FeatureFlags.activityCenter;
  }
}
