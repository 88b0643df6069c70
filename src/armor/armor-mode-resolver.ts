import { type ScreenSize, toldScreen } from "../platform/engine/told-screen.injected.ts";
import type { ArmorIdentity, IdentityValues } from "./armor-identity.ts";
import { type ArmorLevel, type FpItem, type FpMode, fpItems } from "./armor-vocabulary.ts";
import { androidProfile, type ItemModes } from "./platform-profiles.ts";

/** The name by which the armor knows a site: "WWW.Example.com." and "example.com" are one. May be "". */
export function armorHostKey(host: string): string {
  return host
    .trim()
    .toLowerCase()
    .replace(/^www\./, "")
    .replace(/\.$/, "");
}

/**
 * Decides how each read is handled. Engine, counters, badge and screens all ask here, so they always agree.
 *
 * It is made anew wherever it is needed and looks the allowed sites up at each question.
 */
export class ArmorModeResolver {
  readonly profile = androidProfile;
  readonly #allowedHosts: () => ReadonlySet<string>;
  readonly #view: ScreenSize | null;

  /** `view` is the size of the area that shows the pages; null for a decision that holds for every size. */
  constructor(allowedHosts: () => ReadonlySet<string>, view: ScreenSize | null = null) {
    this.#allowedHosts = allowedHosts;
    this.#view = view;
  }

  isHostAllowed(host: string | null): boolean {
    return host !== null && this.#allowedHosts().has(armorHostKey(host));
  }

  modeFor(item: FpItem, identity: ArmorIdentity, level: ArmorLevel, host: string | null = null): FpMode {
    if (this.isHostAllowed(host) || level === "off" || identity.kind === "real") return "pass";
    if (!this.profile.items.has(item)) return "pass";
    // A person who has made up a device wants sites to see all its traits.
    const mode = this.profile.modesForLevel(identity.kind === "fixed" ? "strict" : level)[item];
    return mode === "unify" && this.unifiedValueFor(item, identity.values) === null ? "pass" : mode;
  }

  /** Without a host no site counts as allowed. */
  modesFor(identity: ArmorIdentity, level: ArmorLevel, host: string | null = null): ItemModes {
    return Object.fromEntries(fpItems.map((item) => [item, this.modeFor(item, identity, level, host)])) as ItemModes;
  }

  /** How many items don't show their real values. */
  handledCountFor(identity: ArmorIdentity, level: ArmorLevel): number {
    return fpItems.filter((item) => this.modeFor(item, identity, level) !== "pass").length;
  }

  /** What takes the place of the real value; null when there is nothing to show. */
  unifiedValueFor<Item extends FpItem>(item: Item, values: IdentityValues | null): UnifiedValues[Item] | null {
    return values && unifiedValuesOf(values, this.#view)[item];
  }
}

type UnifiedValues = ReturnType<typeof unifiedValuesOf>;

function unifiedValuesOf(values: IdentityValues, view: ScreenSize | null) {
  const { w, h, dpr } = values.screen;
  const isHidden = view === null || toldScreen(view, { width: w, height: h }) !== null;
  const platform = { platform: values.uaPlatform, osVersion: values.osVersion };
  return {
    webgl: { vendor: values.webglVendor, renderer: values.webglRenderer },
    fonts: { set: values.fontSet, count: values.fontCount },
    screen: isHidden ? { w, h, dpr } : null,
    hw: { cores: values.cores, memoryGb: values.memoryGb },
    tz: values.timezone,
    lang: values.languages,
    media: { mics: values.mics, cams: values.cams },
    hints: platform,
    ua: platform,
    canvas: null,
    audio: null,
    rtc: null,
  } satisfies Record<FpItem, unknown>;
}
