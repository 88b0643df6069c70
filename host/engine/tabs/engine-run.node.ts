import { BEGUN_DOWNLOADS, type BegunDownloads } from "../../../src/platform/engine/begun-downloads.ts";
import { type EngineApi, engineApiMethods } from "../../../src/platform/engine/engine-api.ts";
import {
  type EngineEventSender,
  type EngineHandlers,
  engineEventSender,
  serveEngineGroup,
  tabSuffix,
} from "../../../src/platform/engine/engine-channels.ts";
import { type EngineEvents, engineEventMethods } from "../../../src/platform/engine/engine-events.ts";
import { ENGINE_STAGE, type EngineStage } from "../../../src/platform/engine/engine-stage.ts";
import { ENGINE_STORAGES, type EngineStorages } from "../../../src/platform/engine/engine-storages.ts";
import { ENGINE_VISITS, type EngineVisits } from "../../../src/platform/engine/engine-visits.ts";
import { tabHostApiMethods } from "../../../src/platform/engine/tab-host-api.ts";
import type { Messenger } from "../../../src/platform/messenger.ts";
import { PlatformCallError } from "../../../src/platform/platform-call-error.ts";
import { serveService } from "../../../src/platform/remote-service.ts";
import { logFailure } from "../../../src/toolkit/error-reporter.ts";
import { MediaAddresses } from "../media/media-addresses.node.ts";
import { coverUntilLoaded, isDark } from "../page/page-background.node.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import type { PageEngine } from "../page-engine.node.ts";
import type { Viewport } from "../view/page-size.node.ts";
import { EngineTab } from "./engine-tab.node.ts";
import { PopUps } from "./pop-ups.node.ts";
import { tabCalls } from "./tab-calls.node.ts";
import { VisiblePage } from "./visible-page.node.ts";

/** What one run of the app has in the engine: its tabs, and which of them it shows. */
export class EngineRun {
  readonly messenger: Messenger;
  readonly events: EngineEventSender<EngineEvents>;
  readonly #engine: PageEngine;
  readonly #media: MediaAddresses;
  readonly #tabs = new Map<bigint, { readonly tab: EngineTab; readonly endCalls: () => void }>();
  readonly popUps = new PopUps();
  readonly #shownListeners = new Set<(page: TabPage | null) => void>();
  /** The storage that ordinary tabs use, and the function that ends its use. */
  #storage = "";
  #leaveStorage: () => void = () => {};
  #shownTab: EngineTab | null = null;
  #shownPage: TabPage | null = null;
  #nextShown = Promise.withResolvers<void>();
  readonly #visiblePage = new VisiblePage();
  #isAppVisible = true;
  /** The app plays something in place of the pages. */
  #isCovered = false;
  /** The colours in which the app shows its ordinary tabs and its incognito ones. */
  readonly #colors = { ordinary: 0xffffffff, incognito: 0xffffffff };
  readonly #endNetworkNews: () => void;

  constructor(engine: PageEngine, messenger: Messenger) {
    this.#engine = engine;
    this.messenger = messenger;
    this.#media = new MediaAddresses(engine.media, () => engine.browser());
    this.events = engineEventSender(messenger, "EngineEvents", engineEventMethods);
    const { network } = engine;
    this.#endNetworkNews = network.onChange(() => this.events.onNetworkChanged(network.isOnline));
    serveEngineGroup(messenger, "EngineApi", engineApiMethods, this.#calls);
    serveService<BegunDownloads>(messenger, BEGUN_DOWNLOADS, engine.downloads.begun);
    serveService<EngineVisits>(messenger, ENGINE_VISITS, { forget: () => engine.forgetVisits() });
    serveService<EngineStage>(messenger, ENGINE_STAGE, {
      cover: async (isCovered) => this.#cover(isCovered),
      rest: async (id) => {
        const tab = this.tab(id);
        if (tab === this.#shownTab) this.#showTab(null);
        return tab.page?.rest(this.#visiblePage.settled) ?? false;
      },
      resume: async (id) => this.tab(id).page?.resume(),
    });
    serveService<EngineStorages>(messenger, ENGINE_STORAGES, {
      use: async (storage, region) => {
        engine.storages.place(storage, region ?? null);
        this.#moveTo(storage);
      },
      hasDrafts: () => this.#hasDrafts(),
      has: async (storage) => (await engine.storages.all()).includes(storage),
      remove: (storage) => engine.storages.remove(storage),
    });
  }

  /** The calls to the engine as a whole; each concern adds its own here. */
  readonly #calls: EngineHandlers<EngineApi> = {
    capabilities: () => this.#engine.capabilities(),
    createTab: (url, incognito) => this.#createTab(url, incognito),
    closeTab: (id) => this.#closeTab(id),
    showTab: (id) => this.#showTab(id),
    setAppVisible: (visible) => {
      this.#isAppVisible = visible;
      this.#updateVisible();
    },
    setBackgroundColor: (color) => {
      // Either ordinary or incognito tabs hear of the new colour, never both: sites could tell when the person changes
      // between them.
      this.#colors[this.#shownTab?.incognito ? "incognito" : "ordinary"] = color;
      for (const { tab } of this.#tabs.values()) tab.applySettings();
    },
    startDownload: (request, wifiOnly) => {
      // Nothing says on which page the person has found the download: most likely on the one in front.
      return this.#engine.downloads.start(request, wifiOnly, this.storageOf(this.#shownTab?.incognito ?? false));
    },
    cancelDownload: (request) => this.#engine.downloads.cancel(request),
    setIdentity: (document) => this.#engine.showIdentity(document),
    setAllowedSites: (hosts, incognito) => this.#engine.identity.allow(hosts, incognito),
    // Nobody but the app's own page can connect.
    isHostTrusted: () => true,
    watchFingerprints: () => {
      this.#engine.identity.watch((batch) => this.events.onFingerprintBatch(batch));
      return true;
    },
    createMediaUrl: (id, url, headers) => {
      const { incognito, page } = this.tab(id);
      return this.#media.create(url, headers, this.storageOf(incognito), page);
    },
    createMediaUrlForPartition: (partition, url, headers) => {
      return this.#media.create(url, headers, partition, null);
    },
    revokeMediaUrl: (url) => this.#media.revoke(url),
    setMediaRangeReports: (on) => {
      const report = (url: string, start: number) => void this.events.onMediaRangeRequested(url, start);
      this.#engine.media.onRange = on ? report : null;
      return this.#engine.media.reportRanges(on);
    },
    scanExtensions: () => this.#engine.extensions.scan(),
    installExtensionZip: (key, archive) => this.#engine.extensions.install(key, archive),
    removeExtension: (key) => this.#engine.extensions.remove(key),
    clearExtensionStorage: (id) => this.#engine.extensions.clearStorage(id),
    installLocalPages: (key, archive) => this.#engine.localPages.install(key, archive),
    isOnline: () => this.#engine.network.isOnline,
    isMeteredNetwork: () => this.#engine.network.isMetered(),
    captureThumbnail: (id, bound) => this.tab(id).page?.captureThumbnail(bound) ?? null,
  };

  get shownTab(): EngineTab | null {
    return this.#shownTab;
  }

  /** Settles when another tab is shown, or one has been closed. */
  get nextShown(): Promise<void> {
    return this.#nextShown.promise;
  }

  get shownPage(): TabPage | null {
    return this.#shownPage;
  }

  /**
   * Runs with the page that the app shows, at once and whenever it is another one: a tab that has just loaded
   * something, or null for an empty tab or none.
   */
  onShownPage(listener: (page: TabPage | null) => void): () => void {
    this.#shownListeners.add(listener);
    listener(this.#shownPage);
    return () => this.#shownListeners.delete(listener);
  }

  tab(id: bigint): EngineTab {
    const entry = this.#tabs.get(id);
    if (!entry) throw new PlatformCallError("noTab", `there is no tab ${id}`);
    return entry.tab;
  }

  isApp(url: string): boolean {
    return this.#engine.isApp(url);
  }

  /** Announces as a download what a person wants to keep of a page. */
  offerDownload(url: string, page: TabPage, place: PageFrame): Promise<void> {
    return this.#engine.downloads.offer(url, page, place);
  }

  /** The storage that ordinary or incognito tabs use: see `Storages`. */
  storageOf(incognito: boolean): string {
    return incognito ? "incognito" : this.#storage;
  }

  expectScreen(screen: Viewport): Promise<void> {
    return this.#engine.expectScreen(screen);
  }

  async openPage(storage: string): Promise<TabPage> {
    const page = await this.#engine.openPage(storage);
    coverUntilLoaded(page.target, this.#colorFor(storage === "incognito"));
    return page;
  }

  async openFile(path: string): Promise<{ readonly page: TabPage; readonly url: string } | null> {
    const opened = await this.#engine.openFile(path);
    if (opened) coverUntilLoaded(opened.page.target, this.#colorFor(true));
    return opened;
  }

  /** The colour scheme of pages for which the person has chosen none: that of the app around them. */
  colorSchemeFor(incognito: boolean): "dark" | "light" {
    return isDark(this.#colorFor(incognito)) ? "dark" : "light";
  }

  #colorFor(incognito: boolean): number {
    return this.#colors[incognito ? "incognito" : "ordinary"];
  }

  /** A tab has another page, or none any more. */
  pageChanged(tab: EngineTab): void {
    if (tab === this.#shownTab) this.#updateShown();
  }

  /**
   * A page has opened another one, which Chromium now shows in its place. The app decides what is seen, so this is
   * undone.
   */
  popUpOpened(): void {
    this.#updateVisible();
  }

  /**
   * A page has brought another one to the front. That is undone, since the app decides what is seen; but when the
   * person has just pressed something, the app is told, and shows the tab.
   */
  async pageAppeared(tab: EngineTab): Promise<void> {
    const shown = this.#shownPage;
    if (!tab.page || !(await this.#visiblePage.putBack(tab.page))) return;
    if (shown && (await shown.isPressed())) this.events.onTabCalledUp(tab.id);
  }

  /** Closes everything that the app has left open. */
  async end(): Promise<void> {
    this.#endNetworkNews();
    this.#engine.media.onRange = null;
    // Pages go on seeing the same device: they may look at it while they are closed.
    this.#engine.identity.watch(null);
    this.#shownTab = null;
    this.#updateShown();
    await Promise.all([
      this.#media.end(),
      this.#engine.media.reportRanges(false),
      this.#engine.downloads.endRun(),
      ...this.popUps.end().map((page) => page.target.close()),
      ...[...this.#tabs.keys()].map((id) => this.#closeTab(id)),
    ]);
    this.#moveTo("");
  }

  #createTab(url: string | null, incognito: boolean): bigint {
    const tab = new EngineTab(this, this.#engine.nextTabId(), incognito);
    const endCalls = serveEngineGroup(
      this.messenger,
      "TabHostApi",
      tabHostApiMethods,
      tabCalls(tab),
      tabSuffix(tab.id),
    );
    this.#tabs.set(tab.id, { tab, endCalls });
    // The app hears the tab's events only when it has its id.
    if (url !== null) {
      setImmediate(() =>
        logFailure(
          tab.inOrder(() => tab.load(url)),
          "a new tab stays empty: ",
        ),
      );
    }
    return tab.id;
  }

  async #closeTab(id: bigint): Promise<void> {
    const entry = this.#tabs.get(id);
    if (!entry) return;
    this.#tabs.delete(id);
    entry.endCalls();
    if (this.#shownTab === entry.tab) this.#showTab(null);
    const closed = entry.tab.close();
    this.#tellNextShown();
    await closed;
    if (entry.tab.incognito && ![...this.#tabs.values()].some(({ tab }) => tab.incognito)) {
      await this.#engine.downloads.endIncognito();
      await this.#engine.endIncognito();
    }
  }

  #showTab(id: bigint | null): void {
    this.#shownTab = id === null ? null : this.tab(id);
    this.#tellNextShown();
    this.#updateShown();
    this.#shownTab?.wake();
  }

  /** Ordinary tabs go on in another storage, as after a restart: each loads its address anew when it is shown. */
  #moveTo(storage: string): void {
    if (storage === this.#storage) return;
    const left = Promise.withResolvers<void>();
    this.#engine.settleIn(storage, left.promise);
    this.#leaveStorage();
    this.#leaveStorage = left.resolve;
    for (const page of this.popUps.end(this.#storage)) void page.target.close();
    this.#storage = storage;
    for (const { tab } of this.#tabs.values()) if (!tab.incognito) tab.leavePage();
    this.#shownTab?.wake();
  }

  async #hasDrafts(): Promise<boolean> {
    const tabs = [...this.#tabs.values()].filter(({ tab }) => !tab.incognito);
    return (await Promise.all(tabs.map(({ tab }) => tab.page?.surface.hasDraft()))).includes(true);
  }

  #tellNextShown(): void {
    this.#nextShown.resolve();
    this.#nextShown = Promise.withResolvers();
  }

  #updateShown(): void {
    const page = this.#shownTab?.page ?? null;
    if (page === this.#shownPage) return;
    this.#shownPage = page;
    this.#updateVisible();
    for (const listener of Array.from(this.#shownListeners)) listener(page);
  }

  #updateVisible(): void {
    const isVisible = this.#isAppVisible && !this.#isCovered;
    void this.#visiblePage.show(isVisible ? (this.#shownPage?.target ?? null) : null);
  }

  #cover(isCovered: boolean): void {
    this.#isCovered = isCovered;
    this.#updateVisible();
    if (isCovered) for (const { tab } of this.#tabs.values()) tab.page?.pausePlayers();
  }
}
