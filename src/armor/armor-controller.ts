import type { JsonFileStore } from "../data/json-file-store.ts";
import type { ScreenSize } from "../platform/engine/told-screen.injected.ts";
import type { ValueListenable } from "../toolkit/change-notifier.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import type { DeviceFacts } from "../toolkit/device-facts.ts";
import { BroadcastStream, type EventStream } from "../toolkit/event-stream.ts";
import { type ArmorChange, type ChangeLog, changeLogToJson, MOST_CHANGES } from "./armor-changes.ts";
import { ArmorDailyStats } from "./armor-daily-stats.ts";
import { delayToNextDay } from "./armor-days.ts";
import { type ArmorIdentity, autoIdentity } from "./armor-identity.ts";
import { ArmorModeResolver, armorHostKey } from "./armor-mode-resolver.ts";
import type { ArmorSettings } from "./armor-settings.ts";
import type { ArmorSettingsStore } from "./armor-settings-store.ts";
import type { ArmorChangeKind, ArmorLevel, FpIdentityKind, FpItem, FpMode } from "./armor-vocabulary.ts";
import type { DetectionLog } from "./detection-log.ts";
import type { FingerprintRead, FingerprintWatcher, TabKind } from "./fingerprint-watcher.ts";
import { IdentityGenerator, type Person } from "./identity-generator.ts";

/** What a site has read and what it got. */
export interface HandledRead {
  readonly host: string;
  readonly item: FpItem;
  readonly mode: FpMode;
}

export interface ArmorParts {
  readonly settings: ArmorSettingsStore;
  readonly stats: ArmorDailyStats;
  readonly log: DetectionLog;
  readonly changes: ChangeLog;
  readonly files: Readonly<Record<"stats" | "log" | "changes", JsonFileStore>>;
  readonly watcher: FingerprintWatcher;
  readonly clock: Clock;
  readonly foreground: ValueListenable<boolean>;
  /** The size of the area that shows web pages. */
  readonly view: ValueListenable<ScreenSize>;
  readonly device: ValueListenable<Pick<DeviceFacts, "locales" | "width" | "height">>;
}

/** All that a person has chosen at one time. */
interface Choices {
  readonly settings: ArmorSettings;
  /** By site: whether it was allowed (true) or protected again (false) in incognito tabs. */
  readonly incognito: ReadonlyMap<string, boolean>;
}

/** What sites see in tabs that ask for desktop pages: larger than the screen of any identity, which is a phone's. */
const desktopView: ScreenSize = { width: 1920, height: 1080 };
/** The engine reports each read within this time. */
const TOLD_MS = 2000;

/**
 * The armor of the whole app: what a person has chosen of it, and what sites have read.
 *
 * Every change goes to the page engine at once. What is allowed in an incognito tab holds in such tabs only, and is
 * forgotten with the last one.
 */
export class ArmorController extends ChangeNotifier {
  readonly stats: ArmorDailyStats;
  readonly detectionLog: DetectionLog;
  readonly #settings: ArmorSettingsStore;
  readonly #changes: ChangeLog;
  readonly #files: ArmorParts["files"];
  readonly #watcher: FingerprintWatcher;
  readonly #clock: Clock;
  readonly #hits = new BroadcastStream<HandledRead>();
  readonly #view: ArmorParts["view"];
  readonly #device: ArmorParts["device"];
  #choices: Choices;
  /** Choices that were replaced a moment ago: some reads that happened under them are yet to be reported. */
  readonly #earlier: (Choices & { readonly until: number })[] = [];
  /** What sites have read in incognito tabs: never stored, and part of no other number. */
  #incognitoStats: ArmorDailyStats;
  #dayTimer: Timer | null = null;
  #hasNewReads = false;
  #hasUnsavedReads = false;

  constructor({ settings, stats, log, changes, files, watcher, clock, ...parts }: ArmorParts) {
    super();
    this.stats = stats;
    this.detectionLog = log;
    this.#settings = settings;
    this.#changes = changes;
    this.#files = files;
    this.#watcher = watcher;
    this.#clock = clock;
    this.#view = parts.view;
    this.#device = parts.device;
    this.#choices = { settings: settings.snapshot, incognito: new Map() };
    this.#incognitoStats = this.#newIncognitoStats();
    settings.subscribe(() => this.#choose({ ...this.#choices, settings: settings.snapshot }));
    watcher.reads.listen((read) => this.handleRead(read));
    watcher.subscribe(() => this.notify());
    parts.view.subscribe(() => this.notify());
    // Timers don't run while the device sleeps.
    parts.foreground.subscribe(() => parts.foreground.value && this.#beginDay());
    this.#push();
    this.#scheduleDayTimer();
  }

  /** The present settings: the same object until one of them changes. */
  get settings(): ArmorSettings {
    return this.#choices.settings;
  }

  /** What made-up devices must suit: the languages and the screen of the person whom the armor protects. */
  get person(): Person {
    const { locales, width, height } = this.#device.value;
    return { languages: locales, width: Math.min(width, height) };
  }

  /** The size of the area that shows web pages. */
  get view(): ScreenSize {
    return this.#view.value;
  }

  get activeIdentity(): ArmorIdentity {
    return this.settings.activeIdentity;
  }

  get identities(): readonly ArmorIdentity[] {
    return this.settings.identities;
  }

  identityById(id: string): ArmorIdentity | null {
    return this.settings.identityById(id);
  }

  /** Whether the settings can't be changed. Reads are still counted. */
  get isArmorReadOnly(): boolean {
    return this.#settings.readOnly;
  }

  get engineMajorVersion(): number {
    return this.#settings.engineMajorVersion;
  }

  get isUnprotected(): boolean {
    return this.settings.level === "off" || this.activeIdentity.kind === "real";
  }

  /** Whether the page engine reports reads. */
  get kernelConnected(): boolean {
    return this.#watcher.connected;
  }

  /** What has happened to an identity, the newest first. */
  changesFor(id: string): readonly ArmorChange[] {
    return this.#changes.get(id) ?? [];
  }

  get hits(): EventStream<HandledRead> {
    return this.#hits;
  }

  /** The keys of the sites that see the real device, in order. */
  allowedHosts(incognito = false): readonly string[] {
    return [...allowedBy(this.#choices, incognito)].sort();
  }

  /** What a site has read today in ordinary tabs or, with `incognito`, in the incognito tabs that are open. */
  readsForSite(host: string, incognito = false): ReadonlyMap<FpItem, number> {
    return (incognito ? this.#incognitoStats : this.stats).readsForSite(host);
  }

  /** Decides how reads are handled in tabs of this kind. */
  resolver(tab: TabKind = {}): ArmorModeResolver {
    return this.#resolverFor(tab, this.#choices);
  }

  setLevel(level: ArmorLevel): boolean {
    return this.#settings.update((settings) => settings.setLevel(level));
  }

  selectIdentity(id: string): boolean {
    if (id === this.activeIdentity.id) return false;
    return this.#settings.update((settings) =>
      id === autoIdentity.id ? settings.clearBinding() : settings.bindIdentity(id),
    );
  }

  /** Shows the site the real device. */
  allowHost(host: string, incognito = false): boolean {
    if (incognito) return this.#switchIncognito(host, true);
    return this.#settings.update((settings) => settings.allowSite(host));
  }

  disallowHost(host: string, incognito = false): boolean {
    if (incognito) return this.#switchIncognito(host, false);
    return this.#settings.update((settings) => settings.restoreSite(host));
  }

  setSiteAllowed(host: string, isAllowed: boolean, incognito = false): boolean {
    return isAllowed ? this.allowHost(host, incognito) : this.disallowHost(host, incognito);
  }

  forgetIncognito(): void {
    this.#incognitoStats = this.#newIncognitoStats();
    if (this.#choices.incognito.size > 0) this.#choose({ ...this.#choices, incognito: new Map() });
    else this.notify();
  }

  /** Makes up a device; answers its id. It isn't in use until it is selected. */
  createFixedIdentity(name: string): string | null {
    const trimmed = name.trim();
    if (trimmed === "") return null;
    const id = this.#settings.addIdentity(new IdentityGenerator(this.person).newFixedIdentity(trimmed));
    if (id !== null) this.recordChange(id, "created", "", trimmed);
    return id;
  }

  /** Whether a fixed identity has been in use before: then it may be signed in somewhere. */
  isKnownToSites(id: string): Promise<boolean> {
    return this.#watcher.isKnownToSites(id);
  }

  /**
   * Whether something that was written in web pages would be lost if an identity of that kind came into use: pages load
   * anew where sites keep other cookies.
   */
  async wouldLoseDrafts(kind: FpIdentityKind): Promise<boolean> {
    const changesCookies = kind === "fixed" || this.activeIdentity.kind === "fixed";
    return changesCookies && this.#watcher.hasDrafts();
  }

  deleteIdentity(id: string): boolean {
    if (!this.#settings.update((settings) => settings.removeIdentity(id))) return false;
    this.#watcher.forgetIdentity(id);
    if (this.#changes.delete(id)) this.#saveChanges();
    return true;
  }

  /** Gives a made-up device other noise; its traits stay. */
  reforgeIdentity(id: string): boolean {
    const old = this.identityById(id)?.seed ?? "";
    const seed = new IdentityGenerator(this.person).newSuitableSeed();
    if (!this.#settings.update((settings) => settings.reseedIdentity(id, seed))) return false;
    this.recordChange(id, "reforged", old, seed);
    return true;
  }

  recordChange(id: string, kind: ArmorChangeKind, a: string, b: string): void {
    const change = { kind, at: this.#clock.now(), a, b };
    this.#changes.set(id, [change, ...this.changesFor(id)].slice(0, MOST_CHANGES));
    this.#saveChanges();
    this.notify();
  }

  /** Forgets which sites have read something; today's numbers stay. False when there was nothing to forget. */
  clearDetectionLog(): boolean {
    const hadLog = this.detectionLog.clear();
    const hadSites = this.stats.clearSites();
    const hadIncognito = this.#incognitoStats.clearSites();
    if (!hadLog && !hadSites && !hadIncognito) return false;
    if (hadLog) void this.#files.log.flush(() => this.detectionLog.toJson());
    if (hadSites) void this.#files.stats.flush(() => this.stats.toJson());
    this.notify();
    return true;
  }

  handleRead(read: FingerprintRead): void {
    const choices = this.#earlier.find(({ until }) => read.time < until) ?? this.#choices;
    const { activeIdentity, level } = choices.settings;
    const resolver = this.#resolverFor(read, choices);
    const mode = resolver.modeFor(read.item, activeIdentity, level, read.host);
    if (read.incognito) {
      this.#incognitoStats.recordRead(read, mode, resolver.isHostAllowed(read.host));
      this.#tellOfReads();
      return;
    }
    this.stats.recordRead(read, mode, resolver.isHostAllowed(read.host));
    this.detectionLog.recordRead(this.stats.day, read.host, read.item, mode, read.time);
    this.#hits.add({ host: armorHostKey(read.host), item: read.item, mode });
    this.#hasUnsavedReads = true;
    this.#tellOfReads();
  }

  /** Notifies once for all reads of a report: a flood of them mustn't redraw the screens thousands of times. */
  #tellOfReads(): void {
    if (this.#hasNewReads) return;
    this.#hasNewReads = true;
    queueMicrotask(() => {
      this.#hasNewReads = false;
      if (this.#hasUnsavedReads) {
        this.#hasUnsavedReads = false;
        this.#files.stats.schedule(() => this.stats.toJson());
        this.#files.log.schedule(() => this.detectionLog.toJson());
      }
      this.notify();
    });
  }

  #newIncognitoStats(): ArmorDailyStats {
    return new ArmorDailyStats(() => this.#clock.now());
  }

  #switchIncognito(host: string, isAllowed: boolean): boolean {
    const key = armorHostKey(host);
    const { incognito } = this.#choices;
    const isSame = this.resolver({ incognito: true }).isHostAllowed(key) === isAllowed;
    if (this.isArmorReadOnly || key === "" || isSame) return false;
    this.#choose({ ...this.#choices, incognito: new Map(incognito).set(key, isAllowed) });
    return true;
  }

  #choose(choices: Choices): void {
    this.#earlier.push({ ...this.#choices, until: this.#clock.now() });
    this.#clock.after(TOLD_MS, () => this.#earlier.shift());
    this.#choices = choices;
    this.#push();
    this.notify();
  }

  #resolverFor({ incognito = false, isDesktop = false }: TabKind, choices: Choices): ArmorModeResolver {
    const allowed = allowedBy(choices, incognito);
    return new ArmorModeResolver(() => allowed, isDesktop ? desktopView : this.#view.value);
  }

  #push(): void {
    for (const incognito of [false, true]) this.#watcher.pushAllowedSites(this.allowedHosts(incognito), incognito);
    this.#watcher.pushIdentity(this.settings);
  }

  #saveChanges(): void {
    this.#files.changes.schedule(() => changeLogToJson(this.#changes));
  }

  #scheduleDayTimer(): void {
    this.#dayTimer?.cancel();
    this.#dayTimer = this.#clock.after(delayToNextDay(this.#clock.now()), () => this.#beginDay());
  }

  #beginDay(): void {
    const hasDropped = this.detectionLog.keepLastDays(this.stats.day);
    if (hasDropped) this.#files.log.schedule(() => this.detectionLog.toJson());
    this.notify();
    this.#scheduleDayTimer();
  }
}

/** The keys of the sites that see the real device. */
function allowedBy({ settings, incognito }: Choices, isIncognito: boolean): ReadonlySet<string> {
  if (!isIncognito) return settings.allow;
  const hosts = new Set(settings.allow);
  for (const [key, isAllowed] of incognito) {
    if (isAllowed) hosts.add(key);
    else hosts.delete(key);
  }
  return hosts;
}
