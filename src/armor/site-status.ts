import type { ArmorController } from "./armor-controller.ts";
import { armorHostKey } from "./armor-mode-resolver.ts";
import { type ArmorSiteKind, type FpItem, fpItems } from "./armor-vocabulary.ts";
import type { TabKind } from "./fingerprint-watcher.ts";
import type { ItemModes } from "./platform-profiles.ts";

/** What the armor does on one page. */
export interface ArmorSiteStatus {
  readonly kind: ArmorSiteKind;
  /** The site's key; "" for pages that are no sites. */
  readonly host: string;
  /** What the site has read today, and how often. */
  readonly counts: ReadonlyMap<FpItem, number>;
  /** How each read is handled; null for pages that are no sites. */
  readonly modes: ItemModes | null;
}

/** `hasNoAddress` is for pages without a host, such as a local file. */
export function siteStatusFor(
  controller: ArmorController,
  host: string | null,
  hasNoAddress: boolean,
  tab: TabKind = {},
): ArmorSiteStatus {
  const key = armorHostKey(host ?? "");
  if (hasNoAddress || key === "") {
    return { kind: hasNoAddress ? "noAddress" : "internal", host: "", counts: new Map(), modes: null };
  }
  const { activeIdentity: identity, level } = controller.settings;
  const resolver = controller.resolver(tab);
  const reads = controller.readsForSite(key, tab.incognito);
  const kindOf = (): ArmorSiteKind => {
    if (identity.kind === "real") return "real";
    if (level === "off") return "off";
    return resolver.isHostAllowed(key) ? "allowed" : "protected";
  };
  return {
    kind: kindOf(),
    host: key,
    counts: new Map(fpItems.map((item) => [item, reads.get(item) ?? 0] as const).filter(([, count]) => count > 0)),
    modes: resolver.modesFor(identity, level, key),
  };
}

/** How many of the traits that the site has read weren't the real ones. */
export function handledCount({ counts, modes }: ArmorSiteStatus): number {
  return [...counts.keys()].filter((item) => modes && modes[item] !== "pass").length;
}
