/*
 * Reads the settings from a table of texts into one snapshot, then answers the getters from it.
 * Setters hand a partial change and the rows that store it to one private save, which shows the
 * change at once and queues the write. The search-engine operations first derive a new config from
 * the current one, then take the same path. After a successful write, the setters of synced
 * settings tell the account sync what changed, if one is attached.
 */
import { normalizeLanguageTag, type UiLanguage } from "../base/language-tags.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { SearchEngine } from "../brand/search-engine.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { EngineCheck, SearchEngineConfig, SearchEngineDraft } from "./search-engine-config.ts";
import { changedSearchRows, loadSearchEngineConfig } from "./search-engine-storage.ts";
import type { SettingsTable } from "./settings-table.ts";
import { ShownAhead } from "./shown-ahead.ts";

export type ThemeMode = "system" | "light" | "dark";
export type WebDarkMode = "off" | "on" | "system";

const themeModes: readonly ThemeMode[] = ["system", "light", "dark"];
const webDarkModes: readonly WebDarkMode[] = ["off", "on", "system"];
/**
 * Load accepts just these percentages and takes 100 for others. `setTextZoom` doesn't check, so
 * pass it a number from this list.
 */
export const textZooms: readonly number[] = [100, 125, 150];

/** The names under which settings follow the signed-in account. */
export type SettingsSyncName =
  "locale" | "appearance" | "search.custom_engines" | "search.hidden_engines" | "search.engine_order";

/** The sync of settings with the account, as the store sees it. */
export interface SettingsSync {
  onSettingChanged(name: SettingsSyncName): void;
}

/** What the store tells the sync of open tabs. */
export interface TabSync {
  setEnabled(enabled: boolean): Promise<void>;
}

/**
 * One immutable snapshot: a change replaces the object by a copy with the new fields, so a
 * snapshot taken earlier stays as it was.
 */
interface StoredSettings {
  readonly themeMode: ThemeMode;
  readonly searchConfig: SearchEngineConfig;
  readonly skin: string | null;
  readonly onboardingDone: boolean;
  readonly webDarkMode: WebDarkMode;
  readonly loadImages: boolean;
  readonly textZoom: number;
  readonly meteredDownloadPrompt: boolean;
  readonly uiLanguage: UiLanguage | null;
  readonly downloadConcurrency: number;
  readonly downloadAutoGallery: boolean;
  readonly downloadNotify: boolean;
  readonly syncOpenTabs: boolean;
}

/**
 * The user's settings. A change shows at once and is written at once; the promise of a setter settles when
 * the value is stored. When it can't be stored, the promise fails and the setting has its old value again.
 *
 * The `apply…` operations take values that come from the account, so they aren't reported back to it.
 */
export class SettingsStore extends ChangeNotifier {
  readonly #table: SettingsTable;
  readonly #kept: ShownAhead<StoredSettings>;
  #tabSync: TabSync | null = null;
  #settingsSync: SettingsSync | null = null;

  private constructor(table: SettingsTable, values: StoredSettings) {
    super();
    this.#table = table;
    this.#kept = new ShownAhead(values, () => this.notify());
  }

  /**
   * `alsoLoad` are the small stores of other subsystems that live in the same table: they are loaded one
   * after the other, before the settings are there.
   */
  static async load(
    table: SettingsTable,
    alsoLoad: readonly ((table: SettingsTable) => Promise<void>)[] = [],
  ): Promise<SettingsStore> {
    const read = (key: string) => table.getSetting(key);
    // The defaults lie in the comparisons: a flag tested for "1" is off when its row is missing,
    // one tested against "0" is on. Numbers must be in their list: a stored zoom of "125" gives
    // 125, "130" falls back to 100, and a download count of "9" gives 3.
    const values: StoredSettings = {
      themeMode: oneOf(themeModes, await read("theme_mode")) ?? "system",
      searchConfig: await loadSearchEngineConfig(table),
      skin: (await read("ui_skin")) ?? (await read("ui_style")),
      onboardingDone: (await read("onboarding_done")) === "1",
      webDarkMode: oneOf(webDarkModes, await read("web_dark")) ?? "off",
      loadImages: (await read("load_images")) !== "0",
      textZoom: oneOf(textZooms, parseInteger(await read("web_text_zoom"))) ?? 100,
      meteredDownloadPrompt: (await read("metered_download_prompt")) !== "0",
      uiLanguage: normalizeLanguageTag(await read("ui_language")),
      downloadConcurrency: oneOf([1, 2, 3, 4, 5], parseInteger(await read("download_concurrency"))) ?? 3,
      downloadAutoGallery: (await read("download_auto_gallery")) === "1",
      downloadNotify: (await read("download_notify")) !== "0",
      syncOpenTabs: (await read("sync_open_tabs")) !== "0",
    };
    // A loader that fails makes the whole load fail, and no store is created.
    for (const load of alsoLoad) await load(table);
    return new SettingsStore(table, values);
  }

  get themeMode(): ThemeMode {
    return this.#values.themeMode;
  }
  /** The skin as chosen; `resolveSkinId` tells which one applies. */
  get skin(): string | null {
    return this.#values.skin;
  }
  get onboardingDone(): boolean {
    return this.#values.onboardingDone;
  }
  get webDarkMode(): WebDarkMode {
    return this.#values.webDarkMode;
  }
  get loadImages(): boolean {
    return this.#values.loadImages;
  }
  /** In percent. */
  get textZoom(): number {
    return this.#values.textZoom;
  }
  get meteredDownloadPrompt(): boolean {
    return this.#values.meteredDownloadPrompt;
  }
  get downloadConcurrency(): number {
    return this.#values.downloadConcurrency;
  }
  get downloadAutoGallery(): boolean {
    return this.#values.downloadAutoGallery;
  }
  get downloadNotify(): boolean {
    return this.#values.downloadNotify;
  }
  get syncOpenTabs(): boolean {
    return this.#values.syncOpenTabs;
  }
  get tabSync(): TabSync | null {
    return this.#tabSync;
  }
  get settingsSync(): SettingsSync | null {
    return this.#settingsSync;
  }

  /** The language as chosen; null follows the system. */
  get uiLanguage(): UiLanguage | null {
    return this.#values.uiLanguage;
  }

  /** The chosen language as far as the brand offers it. */
  get effectiveLanguage(): UiLanguage | null {
    const language = this.uiLanguage;
    return language && BrandPack.current.languages.includes(language) ? language : null;
  }

  /**
   * The report waits for the write: if that fails, the await throws and the account hears nothing.
   * Theme and skin share the name "appearance" because they travel as one value.
   */
  async setThemeMode(mode: ThemeMode): Promise<void> {
    await this.applyThemeMode(mode);
    this.#settingsSync?.onSettingChanged("appearance");
  }

  applyThemeMode(mode: ThemeMode): Promise<void> {
    return this.#save({ themeMode: mode }, ["theme_mode", mode]);
  }

  async setSkin(id: string): Promise<void> {
    await this.applySkin(id);
    this.#settingsSync?.onSettingChanged("appearance");
  }

  /**
   * Writes `ui_skin` alone, which load prefers to `ui_style`. The id is stored as given, without a
   * check here.
   */
  applySkin(id: string): Promise<void> {
    return this.#save({ skin: id }, ["ui_skin", id]);
  }

  async setLanguage(tag: string | null): Promise<void> {
    await this.applyLanguage(tag);
    this.#settingsSync?.onSettingChanged("locale");
  }

  /**
   * The normalized language is what shows and what is stored, not the tag as passed. Null becomes
   * an empty text, because the table takes only strings.
   */
  applyLanguage(tag: string | null): Promise<void> {
    const language = normalizeLanguageTag(tag);
    return this.#save({ uiLanguage: language }, ["ui_language", language ?? ""]);
  }

  setWebDarkMode(mode: WebDarkMode): Promise<void> {
    return this.#save({ webDarkMode: mode }, ["web_dark", mode]);
  }

  setLoadImages(on: boolean): Promise<void> {
    return this.#save({ loadImages: on }, ["load_images", flag(on)]);
  }

  setTextZoom(percent: number): Promise<void> {
    return this.#save({ textZoom: percent }, ["web_text_zoom", String(percent)]);
  }

  setMeteredDownloadPrompt(on: boolean): Promise<void> {
    return this.#save({ meteredDownloadPrompt: on }, ["metered_download_prompt", flag(on)]);
  }

  /**
   * Cuts the fraction, then limits to 1 to 5, the numbers that load accepts: 2.7 gives 2, 0 gives
   * 1 and 9 gives 5.
   */
  setDownloadConcurrency(count: number): Promise<void> {
    const value = Math.min(5, Math.max(1, Math.trunc(count)));
    return this.#save({ downloadConcurrency: value }, ["download_concurrency", String(value)]);
  }

  /**
   * The tab sync is switched after the write, so a failed write leaves it as it was. If switching
   * fails, the promise fails too, but the setting stays stored.
   */
  async setSyncOpenTabs(on: boolean): Promise<void> {
    await this.#save({ syncOpenTabs: on }, ["sync_open_tabs", flag(on)]);
    await this.#tabSync?.setEnabled(on);
  }

  async markOnboardingDone(): Promise<void> {
    if (!this.onboardingDone) await this.#save({ onboardingDone: true }, ["onboarding_done", "1"]);
  }

  /**
   * Notifies because the `tabSync` getter now gives another value, then passes on the current
   * setting, since the service wasn't told of changes before this.
   */
  async attachTabSync(service: TabSync): Promise<void> {
    this.#tabSync = service;
    this.notify();
    await service.setEnabled(this.syncOpenTabs);
  }

  attachSettingsSync(service: SettingsSync): void {
    this.#settingsSync = service;
  }

  get searchConfig(): SearchEngineConfig {
    return this.#values.searchConfig;
  }
  get visibleSearchEngines(): SearchEngine[] {
    return this.searchConfig.visibleEngines(BrandPack.current);
  }
  get hiddenEngines(): SearchEngine[] {
    return this.searchConfig.hiddenEngines(BrandPack.current);
  }

  canHideEngine(engine: SearchEngine): boolean {
    return this.searchConfig.canHide(BrandPack.current, engine.id);
  }

  validateEngineDraft(draft: SearchEngineDraft, excludeId: string | null = null): EngineCheck {
    return this.searchConfig.validate(BrandPack.current, draft, excludeId);
  }

  /**
   * As with the operations below, nothing is written when the config comes back as the same
   * object.
   */
  setDefaultEngine(engine: SearchEngine): Promise<void> {
    return this.saveSearchConfig(this.searchConfig.makeDefault(BrandPack.current, engine.id));
  }

  /** Positions are those among `visibleSearchEngines`. */
  moveEngine(from: number, to: number): Promise<void> {
    return this.saveSearchConfig(this.searchConfig.move(BrandPack.current, from, to));
  }

  hideEngine(id: string): Promise<void> {
    return this.saveSearchConfig(this.searchConfig.hide(BrandPack.current, id));
  }

  showEngine(id: string): Promise<void> {
    return this.saveSearchConfig(this.searchConfig.show(id));
  }

  deleteCustomEngine(id: string): Promise<void> {
    return this.saveSearchConfig(this.searchConfig.deleteCustom(BrandPack.current, id));
  }

  async addCustomEngine(draft: SearchEngineDraft, makeDefault: boolean): Promise<EngineCheck> {
    const { config, check } = this.searchConfig.addCustom(BrandPack.current, draft, makeDefault);
    await this.saveSearchConfig(config);
    return check;
  }

  async editCustomEngine(id: string, draft: SearchEngineDraft, makeDefault: boolean): Promise<EngineCheck> {
    const { config, check } = this.searchConfig.editCustom(BrandPack.current, id, draft, makeDefault);
    await this.saveSearchConfig(config);
    return check;
  }

  /**
   * The old config is kept first: applying shows the new one at once, and the comparisons would
   * then find no difference. Lists are compared by identity, so a config must reuse the lists it
   * didn't change. One with only a new `hiddenIds` array reports just "search.hidden_engines".
   */
  async saveSearchConfig(config: SearchEngineConfig): Promise<void> {
    const previous = this.searchConfig;
    if (config === previous) return;
    await this.applySearchConfig(config);
    if (config.customEngines !== previous.customEngines) this.#settingsSync?.onSettingChanged("search.custom_engines");
    if (config.hiddenIds !== previous.hiddenIds) this.#settingsSync?.onSettingChanged("search.hidden_engines");
    if (config.order !== previous.order) this.#settingsSync?.onSettingChanged("search.engine_order");
  }

  /**
   * The changed rows are worked out before `#save` runs, while `searchConfig` is still the old
   * config to compare with.
   */
  applySearchConfig(config: SearchEngineConfig): Promise<void> {
    return this.#save({ searchConfig: config }, ...changedSearchRows(config, this.searchConfig));
  }

  get #values(): StoredSettings {
    return this.#kept.values;
  }

  /**
   * Shows the changes before it returns; the rows are written when earlier writes are done. After
   * "dark" and quickly "light", "light" shows at once and the rows are written in that order, so
   * "light" stays stored.
   */
  #save(changes: Partial<StoredSettings>, ...rows: [key: string, value: string][]): Promise<void> {
    return this.#kept.change(changes, () => this.#write(rows));
  }

  /**
   * Writes all rows. When one can't be written, those before it get their old values back, if the table still takes
   * them.
   */
  async #write(rows: readonly [key: string, value: string][]): Promise<void> {
    const before: [key: string, value: string][] = [];
    try {
      for (const [key, value] of rows) {
        // Noted before the write, so the failing row is put back too. A single row has nothing
        // before it to undo, which saves the read. A row that didn't exist comes back as an empty
        // text.
        if (rows.length > 1) before.push([key, (await this.#table.getSetting(key)) ?? ""]);
        await this.#table.setSetting(key, value);
      }
    } catch (error) {
      // Each restore swallows its own failure, so the rest are still tried and the first error is
      // the one that reaches `#kept`, which puts the shown values back.
      for (const [key, value] of before) await this.#table.setSetting(key, value).catch(() => {});
      throw error;
    }
  }
}

function flag(on: boolean): string {
  return on ? "1" : "0";
}

/**
 * Compares strictly, so a null from a missing row or from `parseInteger` matches nothing in the
 * lists and leads to the caller's default.
 */
function oneOf<T>(values: readonly T[], value: unknown): T | null {
  return values.find((candidate) => candidate === value) ?? null;
}

/**
 * The whole text must be an integer, with spaces around it allowed: " 125 " gives 125, while
 * "125px", "1.5" and an empty text give null. `Number` alone would turn an empty text into 0.
 */
function parseInteger(text: string | null): number | null {
  return text !== null && /^\s*[+-]?\d+\s*$/.test(text) ? Number(text) : null;
}
