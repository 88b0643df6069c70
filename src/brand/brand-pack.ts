import { isChineseLanguage, type UiLanguage } from "../base/language-tags.ts";
import { recordOf } from "../base/record.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { debugPrint } from "../toolkit/error-reporter.ts";
import { currentPalette, parseBrandPalette } from "./brand-palette.ts";
import { type FeatureFlag, FeatureFlags } from "./feature-flags.ts";
import type { PluginTrustEntry } from "./plugin-trust.ts";
import type { SearchEngine } from "./search-engine.ts";

/** PNG pictures of one subject by their size in pixels, in the order of the file. */
export type BrandImageSet = ReadonlyMap<number, Uint8Array>;

export interface BrandServer {
  readonly api: string;
}

export interface BrandLinks {
  readonly privacy: string | null;
  readonly terms: string | null;
  readonly feedback: string | null;
}

export interface BrandShortcut {
  readonly name: string;
  readonly nameLatin: string | null;
  /** "page:" and the id of an internal page, or an https address. */
  readonly target: string;
  readonly platforms: ReadonlySet<"desktop" | "mobile">;
}

export interface BrandFeedSnapshotSpec {
  /** Inside "assets/brand/", without a slash at either end. */
  readonly dir: string;
  readonly languages: readonly string[];
}

export interface BrandPlugin {
  readonly id: string;
  readonly crxId: string;
  readonly environment: string | null;
}

interface BrandPackFields {
  readonly id: string | null;
  readonly upstream: boolean;
  /** Still holds placeholders: not for the production servers. */
  readonly draft: boolean;
  readonly productName: string | null;
  readonly productNameLatin: string | null;
  readonly shortName: string | null;
  readonly tagline: string | null;
  readonly taglineLatin: string | null;
  readonly assistantName: string | null;
  readonly assistantNameLatin: string | null;
  readonly defaultSkin: string | null;
  readonly railStretch: string;
  readonly backdrop: string;
  /** By the name of the environment: "dev", "test", "prod". */
  readonly servers: ReadonlyMap<string, BrandServer>;
  readonly engines: readonly SearchEngine[];
  readonly defaultEngineId: string | null;
  readonly hotSearchUrl: string | null;
  readonly aiSearchUrl: string | null;
  readonly features: ReadonlyMap<string, boolean>;
  readonly links: BrandLinks;
  readonly kernelName: string | null;
  readonly channel: string | null;
  readonly mark: BrandImageSet;
  readonly icon: BrandImageSet;
  readonly signedOutAvatar: Uint8Array | null;
  readonly feedEndpoint: string | null;
  readonly feedSnapshot: BrandFeedSnapshotSpec | null;
  readonly homeTemplate: "standard" | "immersive";
  readonly shortcuts: readonly BrandShortcut[];
  /** The colours as written; their installation turns them into the palette. */
  readonly theme: ReadonlyMap<string, unknown>;
  readonly languages: readonly UiLanguage[];
  readonly pluginTrust: readonly PluginTrustEntry[];
  readonly plugins: readonly BrandPlugin[];
  readonly retiredPlugins: readonly string[];
  readonly pluginsUpdateUrl: string | null;
  readonly internalScheme: string;
  /** What was wrong in the file, in the order in which it was read. */
  readonly warnings: readonly string[];
}

const defaultFields: BrandPackFields = {
  id: null,
  upstream: false,
  draft: false,
  productName: null,
  productNameLatin: null,
  shortName: null,
  tagline: null,
  taglineLatin: null,
  assistantName: null,
  assistantNameLatin: null,
  defaultSkin: null,
  railStretch: "none",
  backdrop: "none",
  servers: new Map(),
  engines: [],
  defaultEngineId: null,
  hotSearchUrl: null,
  aiSearchUrl: null,
  features: new Map(),
  links: { privacy: null, terms: null, feedback: null },
  kernelName: null,
  channel: null,
  mark: new Map(),
  icon: new Map(),
  signedOutAvatar: null,
  feedEndpoint: null,
  feedSnapshot: null,
  homeTemplate: "standard",
  shortcuts: [],
  theme: new Map(),
  languages: ["zh-Hans", "en"],
  pluginTrust: [],
  plugins: [],
  retiredPlugins: [],
  pluginsUpdateUrl: null,
  internalScheme: "nimbrel",
  warnings: [],
};

/**
 * Describes one variant of the app: its names, servers, colours, search engines, links and switches.
 *
 * Read once at start from "assets/brand/brand.json" and never changed afterwards; until then, and without
 * a readable file, the defaults stand in.
 */
export class BrandPack extends recordOf<BrandPackFields>() {
  static #current: BrandPack | null = null;

  constructor(fields: Partial<BrandPackFields> = {}) {
    super({ ...defaultFields, ...fields });
  }

  static get current(): BrandPack {
    BrandPack.#current ??= new BrandPack();
    return BrandPack.#current;
  }

  /** Makes the pack the current one, and sets the palette and the mascot switch that follow from it. */
  static install(pack: BrandPack): void {
    BrandPack.#current = pack;
    const warnings = [...pack.warnings];
    const palette = parseBrandPalette(pack.theme, warnings);
    const mascot = pack.isFeatureEnabled(FeatureFlags.mascot);
    currentPalette.value = palette;
    mascotEnabled.value = mascot;
    for (const warning of warnings) debugPrint(`brand pack: ${warning}`);
  }

  isFeatureEnabled(flag: FeatureFlag): boolean {
    return this.features.get(flag.name) ?? (this.upstream ? flag.upstreamDefault : flag.brandDefault);
  }

  searchEngineById(id: string): SearchEngine | null {
    return this.engines.find((engine) => engine.id === id) ?? null;
  }

  /** What the app calls itself in a language. */
  appTitleFor(language: string): string {
    return isChineseLanguage(language)
      ? (this.productName ?? this.productNameLatin ?? "浏览器")
      : (this.productNameLatin ?? this.productName ?? "Browser");
  }
}

/** Whether the brand shows the mascot; its logo stands in otherwise. */
export const mascotEnabled = new ValueNotifier(false);

/** Reads a switch by name without asking whether it is registered. */
export function featureSwitchOr(pack: BrandPack, name: string, fallback: boolean): boolean {
  return pack.features.get(name) ?? fallback;
}
