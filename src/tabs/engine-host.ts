import { type EngineApi, openEngineApi } from "../platform/engine/engine-api.ts";
import { type EngineHandlers, serveEngineGroup } from "../platform/engine/engine-channels.ts";
import { type EngineEvents, engineEventMethods } from "../platform/engine/engine-events.ts";
import {
  type DownloadRequest,
  type EngineCapabilities,
  type JsDialog,
  JsDialogResult,
  type ResourceReport,
  type SniffBody,
  type SniffFrame,
  type WebPermission,
} from "../platform/engine/engine-messages.ts";
import { type EngineStage, openEngineStage } from "../platform/engine/engine-stage.ts";
import { type EngineStorages, openEngineStorages } from "../platform/engine/engine-storages.ts";
import type { RegionSpec } from "../platform/engine/regions.ts";
import type { Messenger } from "../platform/messenger.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import type { Brightness } from "../toolkit/device-facts.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import { BrowserTab } from "./browser-tab.ts";

export type DialogHandler = (tab: BrowserTab, dialog: JsDialog) => Promise<JsDialogResult>;
export type PermissionHandler = (tab: BrowserTab, origin: string, permission: WebPermission) => Promise<boolean>;
export type InsecureFormHandler = (tab: BrowserTab, url: string) => Promise<boolean>;

/** The longest side that a thumbnail may have. */
const THUMBNAIL_BOUND = 360;

/**
 * The one partner of the page engine: it creates the tabs, knows the open ones and tells what the engine reports.
 *
 * Events carry the tab itself; those of a tab that has been closed are dropped.
 */
export class EngineHost {
  static #instance: EngineHost | null = null;

  /** The host of this process, once `start` has given it its messenger. */
  static get instance(): EngineHost {
    if (!EngineHost.#instance) throw new Error("the engine host hasn't been started");
    return EngineHost.#instance;
  }

  /** Called once, before the first tab. */
  static start(messenger: Messenger): EngineHost {
    EngineHost.#instance = new EngineHost(messenger);
    return EngineHost.#instance;
  }

  readonly messenger: Messenger;
  readonly api: EngineApi;
  readonly tabs = new Map<bigint, BrowserTab>();

  readonly newTabRequests = new BroadcastStream<{ opener: BrowserTab; url: string }>();
  /** Tabs that pages have brought to the front. */
  readonly tabCalls = new BroadcastStream<BrowserTab>();
  readonly tabCrashes = new BroadcastStream<BrowserTab>();
  /** Tabs whose pages have closed themselves, or were closed by the person with a key. */
  readonly tabClosures = new BroadcastStream<{ tab: BrowserTab; byPerson: boolean }>();
  readonly fingerprintBatches = new BroadcastStream<string>();
  readonly downloadRequests = new BroadcastStream<{ request: DownloadRequest; tab: BrowserTab }>();
  readonly fullscreenChanges = new BroadcastStream<{ fullscreen: boolean; tab: BrowserTab }>();
  readonly findResults = new BroadcastStream<{
    activeMatch: number;
    matchCount: number;
    done: boolean;
    tab: BrowserTab;
  }>();
  readonly resourceReports = new BroadcastStream<{ report: ResourceReport; tab: BrowserTab }>();
  readonly sniffFrames = new BroadcastStream<{ frame: SniffFrame; tab: BrowserTab }>();
  readonly sniffBodies = new BroadcastStream<{ body: SniffBody; tab: BrowserTab }>();
  readonly siteIcons = new BroadcastStream<{ iconUrl: string; pageUrl: string; icon: Uint8Array; tab: BrowserTab }>();
  /** The device has changed from one network to another, which may cost something, without going online or offline. */
  readonly networkSwitches = new BroadcastStream<void>();
  /** The parts of films that players ask for. The engine reports them only while this stream has listeners. */
  readonly mediaRangeRequests = new BroadcastStream<{ url: string; start: number }>({
    onFirstListener: () => this.#reportMediaRanges(true),
    onLastCancel: () => this.#reportMediaRanges(false),
  });

  /** Answers the dialogs of pages. Without one, only plain messages are confirmed. */
  dialogHandler: DialogHandler | null = null;
  /** Decides what sites may use. Without one, nothing is allowed. */
  permissionHandler: PermissionHandler | null = null;
  /** Decides whether a secure page may send a form without encryption. Without one, it may not. */
  insecureFormHandler: InsecureFormHandler | null = null;

  readonly #stage: EngineStage;
  readonly #storages: EngineStorages;
  #storage = "";
  readonly #online = new ValueNotifier(true);
  #onlineAsked = false;
  #capabilities: Promise<EngineCapabilities> | null = null;
  #forceDark = false;
  #loadImages = true;
  #textZoom = 100;
  #colorScheme: Brightness | null = null;

  constructor(messenger: Messenger) {
    this.messenger = messenger;
    this.api = openEngineApi(messenger);
    this.#stage = openEngineStage(messenger);
    this.#storages = openEngineStorages(messenger);
    serveEngineGroup<EngineEvents>(messenger, "EngineEvents", engineEventMethods, this.#events());
  }

  /** Whether the engine sees a network; true until it says otherwise. */
  get onlineNotifier(): ValueNotifier<boolean> {
    if (!this.#onlineAsked) {
      this.#onlineAsked = true;
      this.api.isOnline().then(
        (online) => {
          this.#online.value = online;
        },
        () => {},
      );
    }
    return this.#online;
  }

  /** What the engine can do. It is asked only once, and again after a failure. */
  capabilities(): Promise<EngineCapabilities> {
    this.#capabilities ??= this.api.capabilities().catch((error: unknown) => {
      this.#capabilities = null;
      throw error;
    });
    return this.#capabilities;
  }

  /** Opens a tab with the current page settings; without an address it stays empty. */
  async createTab({ url = null, incognito = false }: { url?: string | null; incognito?: boolean } = {}) {
    const id = await this.api.createTab(url, incognito);
    const tab = new BrowserTab(this, id, incognito);
    this.tabs.set(id, tab);
    if (this.#forceDark) await tab.api.setForceDark(true);
    if (!this.#loadImages) await tab.api.setLoadImages(false);
    if (this.#textZoom !== 100) await tab.api.setTextZoom(this.#textZoom);
    await tab.applyColorScheme();
    return tab;
  }

  /** Only for `BrowserTab.close`. */
  async closeTab(tab: BrowserTab): Promise<void> {
    this.tabs.delete(tab.id);
    await this.api.closeTab(tab.id);
  }

  /** Names the tab whose page the page view shows. */
  showTab(tab: BrowserTab | null): Promise<void> {
    return this.api.showTab(tab?.id ?? null);
  }

  /** Null when the engine has no picture of the page. */
  captureThumbnail(tab: BrowserTab): Promise<Uint8Array | null> {
    return this.api.captureThumbnail(tab.id, THUMBNAIL_BOUND);
  }

  /** Hides all pages and pauses what they play, until `show` has settled: the app itself plays something meanwhile. */
  async coverPages(show: () => Promise<unknown>): Promise<void> {
    const cover = (isCovered: boolean) => logFailure(this.#stage.cover(isCovered), "pages not covered: ");
    cover(true);
    try {
      await show();
    } finally {
      cover(false);
    }
  }

  /** See `EngineStage.rest`. */
  restTab(tab: BrowserTab): Promise<boolean> {
    return this.#stage.rest(tab.id);
  }

  resumeTab(tab: BrowserTab): Promise<void> {
    return this.#stage.resume(tab.id);
  }

  /** The colour that shows until a page has painted something, as 0xAARRGGBB. */
  setBackgroundColor(color: number): Promise<void> {
    return this.api.setBackgroundColor(color);
  }

  /** Whether the network may cost something; false when that isn't known. */
  isMeteredNetwork(): Promise<boolean> {
    return this.api.isMeteredNetwork().catch(() => false);
  }

  /** Hands a download to the engine's own downloader; false when it wasn't accepted. */
  startDownload(request: DownloadRequest, { wifiOnly = false }: { wifiOnly?: boolean } = {}): Promise<boolean> {
    return this.api.startDownload(request, wifiOnly);
  }

  /** Drops a download that the engine had announced. */
  cancelDownload(request: DownloadRequest): Promise<void> {
    return this.api.cancelDownload(request);
  }

  /** The storage in which the sites of ordinary or of incognito tabs keep cookies and everything else. */
  storageOf(incognito: boolean): string {
    return incognito ? "incognito" : this.#storage;
  }

  /** Moves the ordinary tabs to another storage, see `EngineStorages.use`. */
  async moveTo(storage: string, region: RegionSpec | null = null): Promise<void> {
    this.#storage = storage;
    await this.#storages.use(storage, region);
  }

  /** Whether something that a person has written would be lost if the ordinary tabs moved to another storage. */
  hasDrafts(): Promise<boolean> {
    return this.#storages.hasDrafts();
  }

  /** Whether a storage has been in use, so that sites may have kept something in it. */
  hasStorage(storage: string): Promise<boolean> {
    return this.#storages.has(storage);
  }

  /** Deletes a storage with everything that sites keep in it. */
  removeStorage(storage: string): Promise<void> {
    return this.#storages.remove(storage);
  }

  /** An address of the engine's media gateway, with the cookies of that storage. */
  createMediaUrlForPartition(
    partition: string,
    url: string,
    headers: ReadonlyMap<string, string> | null = null,
  ): Promise<string | null> {
    return this.api.createMediaUrlForPartition(partition, url, headers);
  }

  async dispatchJsDialog(tabId: bigint, dialog: JsDialog): Promise<JsDialogResult> {
    const tab = this.tabs.get(tabId);
    if (tab && this.dialogHandler) return this.dialogHandler(tab, dialog);
    return new JsDialogResult({ confirmed: dialog.kind === "alert", text: "" });
  }

  async setForceDark(on: boolean): Promise<void> {
    if (on === this.#forceDark) return;
    this.#forceDark = on;
    await this.#forEachTab((tab) => tab.api.setForceDark(on));
  }

  async setLoadImages(on: boolean): Promise<void> {
    if (on === this.#loadImages) return;
    this.#loadImages = on;
    await this.#forEachTab((tab) => tab.api.setLoadImages(on));
  }

  /** Whether pages may load pictures. If not, the app itself plays no previews, which cost more. */
  get loadsImages(): boolean {
    return this.#loadImages;
  }

  async setTextZoom(percent: number): Promise<void> {
    if (percent === this.#textZoom) return;
    this.#textZoom = percent;
    await this.#forEachTab((tab) => tab.api.setTextZoom(percent));
  }

  /** What the app's own pages shall look like; null when the app follows the system. */
  get colorScheme(): Brightness | null {
    return this.#colorScheme;
  }

  async setColorScheme(scheme: Brightness | null): Promise<void> {
    if (scheme === this.#colorScheme) return;
    this.#colorScheme = scheme;
    await this.#forEachTab((tab) => tab.applyColorScheme());
  }

  /** Starts `apply` for every open tab at once, waits for all of them, then fails with the first failure. */
  async #forEachTab(apply: (tab: BrowserTab) => Promise<void>): Promise<void> {
    const results = await Promise.allSettled([...this.tabs.values()].map(apply));
    for (const result of results) if (result.status === "rejected") throw result.reason;
  }

  #reportMediaRanges(on: boolean): void {
    this.api.setMediaRangeReports(on).catch(() => {});
  }

  #events() {
    /** Runs `handle` with the tab, unless it has been closed. */
    const withTab = (id: bigint, handle: (tab: BrowserTab) => void) => {
      const tab = this.tabs.get(id);
      if (tab) handle(tab);
    };
    return {
      onNewTabRequested: (id, url) => withTab(id, (opener) => this.newTabRequests.add({ opener, url })),
      onTabCalledUp: (id) => withTab(id, (tab) => this.tabCalls.add(tab)),
      onTabCrashed: (id) => withTab(id, (tab) => this.tabCrashes.add(tab)),
      onTabClosed: (id, byPerson) => withTab(id, (tab) => this.tabClosures.add({ tab, byPerson })),
      onFingerprintBatch: (batch) => this.fingerprintBatches.add(batch),
      onDownloadRequested: (id, request) => withTab(id, (tab) => this.downloadRequests.add({ request, tab })),
      onJsDialog: (id, dialog) => this.dispatchJsDialog(id, dialog),
      onPermissionRequest: (id, origin, permission) => {
        const tab = this.tabs.get(id);
        return tab && this.permissionHandler ? this.permissionHandler(tab, origin, permission) : false;
      },
      onInsecureForm: (id, url) => {
        const tab = this.tabs.get(id);
        return tab && this.insecureFormHandler ? this.insecureFormHandler(tab, url) : false;
      },
      onFullscreenChanged: (id, fullscreen) => withTab(id, (tab) => this.fullscreenChanges.add({ fullscreen, tab })),
      onResourceReport: (id, report) => withTab(id, (tab) => this.resourceReports.add({ report, tab })),
      onSniffFrame: (id, frame) => withTab(id, (tab) => this.sniffFrames.add({ frame, tab })),
      onSniffBody: (id, body) => withTab(id, (tab) => this.sniffBodies.add({ body, tab })),
      onFindResult: (id, activeMatch, matchCount, done) =>
        withTab(id, (tab) => this.findResults.add({ activeMatch, matchCount, done, tab })),
      onNetworkChanged: (online) => {
        if (online === this.#online.value) this.networkSwitches.add();
        this.#online.value = online;
      },
      onMediaRangeRequested: (url, start) => this.mediaRangeRequests.add({ url, start }),
    } satisfies EngineHandlers<EngineEvents>;
  }
}
