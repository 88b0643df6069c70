import path from "node:path";
import { EngineCapabilities } from "../../src/platform/engine/engine-messages.ts";
import type { RegionSpec } from "../../src/platform/engine/regions.ts";
import { NodeHttpClient, type NodeHttpOptions } from "../../src/platform/http.node.ts";
import { logFailure } from "../../src/toolkit/error-reporter.ts";
import type { HostPart, PageSession } from "../page-session.node.ts";
import { Browser } from "./chromium/browser.node.ts";
import { finishForgetting, forgetVisits, removeVisits } from "./chromium/forget-visits.node.ts";
import type { PageTarget } from "./chromium/page-target.node.ts";
import { Downloads } from "./downloads/downloads.node.ts";
import { prepareForFile } from "./files/prepare-for-file.ts";
import { ShownFiles } from "./files/shown-files.node.ts";
import { correctFirstHints } from "./headers/first-hints.ts";
import { EngineIdentity } from "./identity/engine-identity.node.ts";
import { rememberRegion } from "./identity/last-region.node.ts";
import { applyIdentity, type PageIdentity } from "./identity/page-identity.node.ts";
import { siteOf } from "./identity/site-of.injected.ts";
import { GatewayThread } from "./media/gateway-thread.node.ts";
import { NetworkState } from "./network-state.node.ts";
import { CloudPages } from "./packages/cloud-pages.node.ts";
import { Extensions } from "./packages/extensions.node.ts";
import { LocalPages } from "./packages/local-pages.node.ts";
import { noBodies } from "./page/page-requests.node.ts";
import { TabPage } from "./page/tab-page.node.ts";
import { BODIES, REPORTS } from "./reports/resource-reports.node.ts";
import { Storages } from "./storages.node.ts";
import { EngineRun } from "./tabs/engine-run.node.ts";
import type { Viewport } from "./view/page-size.node.ts";
import { PageView } from "./view/page-view.node.ts";

export interface PageEngineOptions {
  /** The folder of cookies, caches and site data. */
  readonly profile: string;
  /** The folder for temporary files. */
  readonly temporary: string;
  /** The folder of finished downloads. */
  readonly downloads: string;
  /** The folder of the extensions, each in a folder of its own. */
  readonly extensions: string;
  /** For the engine's own requests, beside those of Chromium. */
  readonly http?: NodeHttpOptions;
  /** The Chromium program; without one the setting NIMBREL_CHROMIUM, then "chromium" on the PATH. */
  readonly chromium?: string;
  /** Whether an address opens the app itself: a second one in a tab would take the place of the first. */
  isApp?(url: string): boolean;
  /** More of Chromium's flags. */
  readonly flags?: readonly string[];
}

const SPARE_DELAY_MS = 1000;

/** Draws web pages with Chromium, for one run of the app after the other. */
export class PageEngine implements HostPart {
  readonly network = new NetworkState();
  readonly identity = new EngineIdentity();
  readonly downloads: Downloads;
  readonly media: GatewayThread;
  readonly localPages: LocalPages;
  readonly #files: ShownFiles;
  readonly extensions: Extensions;
  readonly storages: Storages;
  readonly #cloudPages: CloudPages;
  readonly #options: PageEngineOptions;
  readonly #http: NodeHttpClient;
  readonly #pages = new Map<PageTarget, TabPage>();
  readonly #identities = new WeakMap<TabPage, PageIdentity>();
  /** The storage that ordinary tabs use now: see `Storages`. */
  #ordinary = "";
  /** An empty page that was opened in advance, see `#keepSpare`. */
  #spare: { readonly storage: string; readonly page: Promise<TabPage | null> } | null = null;
  #lastTabId = 0n;
  #isStopped = false;

  private constructor(
    options: PageEngineOptions,
    parts: { http: NodeHttpClient; localPages: LocalPages; cloudPages: CloudPages; files: ShownFiles },
  ) {
    this.#options = options;
    this.#http = parts.http;
    this.localPages = parts.localPages;
    this.#cloudPages = parts.cloudPages;
    this.#files = parts.files;
    this.storages = new Storages(options.profile, (...place) => this.#startBrowser(...place));
    this.extensions = new Extensions(options.extensions, this.storages);
    this.media = new GatewayThread(options.http ?? {}, (storage) => this.storages.cookies(storage));
    this.downloads = new Downloads({
      folder: options.downloads,
      http: this.#http,
      network: this.network,
      cookies: (storage) => this.storages.cookies(storage),
      keepRunning: (storage, download) => this.storages.home(storage).keep(download),
      pageWith: (frameId) => this.#pageWith(frameId),
    });
  }

  static async start(options: PageEngineOptions): Promise<PageEngine> {
    const http = new NodeHttpClient(options.http);
    const [localPages, cloudPages, files] = await Promise.all([
      LocalPages.start(),
      CloudPages.start(http),
      ShownFiles.start(options.downloads),
    ]);
    const engine = new PageEngine(options, { http, localPages, cloudPages, files });
    await engine.storages.finishRemovals();
    for (const storage of await engine.storages.all()) await finishForgetting(engine.storages.folderOf(storage));
    await engine.downloads.resume();
    await engine.browser();
    engine.#keepSpare();
    return engine;
  }

  attach(session: PageSession): void {
    this.identity.begin(session.languages);
    const run = new EngineRun(this, session.messenger);
    const view = new PageView(run, session.frames, path.join(this.#options.temporary, "uploads"));
    session.onEnd(() => view.end());
    session.onEnd(() => run.end());
  }

  /** Shows pages the device that `document` describes; null for the real one. */
  showIdentity(document: string | null): void {
    this.identity.show(document);
    rememberRegion(this.#options.profile, this.identity);
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    await this.downloads.stop();
    await this.media.stop();
    this.localPages.stop();
    this.#cloudPages.stop();
    this.#files.stop();
    await this.storages.stop();
    await this.#http.close();
  }

  /** What the app may offer. Each feature is named here once the engine has it. */
  async capabilities(): Promise<EngineCapabilities> {
    const { version } = await this.browser();
    return new EngineCapabilities({
      engineName: "Chromium",
      engineVersion: version,
      extensions: await this.extensions.areSupported(),
      resourceSniffing: true,
      forceDark: true,
      blockImages: true,
      desktopMode: true,
      textZoom: true,
      wifiOnlyDownload: await this.network.canTellMetered(),
      siteIconBitmaps: true,
      sniffBits: REPORTS | BODIES,
    });
  }

  isApp(url: string): boolean {
    return this.#options.isApp?.(url) ?? false;
  }

  nextTabId(): bigint {
    return ++this.#lastTabId;
  }

  /** Has ordinary tabs use this storage until `left` settles. */
  settleIn(storage: string, left: Promise<void>): void {
    this.#ordinary = storage;
    this.storages.home(storage).keep(left);
    if (this.#spare?.storage === storage) return;
    void this.#spare?.page.then((page) => page?.target.close());
    this.#spare = null;
    this.#keepSpare();
  }

  /** Opens an empty page whose sites use that storage. */
  async openPage(storage: string): Promise<TabPage> {
    const taken = this.#spare;
    if (taken?.storage !== storage) return this.#openPage(storage);
    this.#spare = null;
    const spare = await taken.page;
    // The page that was asked for loads first.
    setTimeout(() => this.#keepSpare(), SPARE_DELAY_MS).unref();
    if (spare && !spare.target.session.ended && !spare.target.session.isCrashed) return spare;
    void spare?.target.close();
    return this.#openPage(storage);
  }

  /** Opens a page for a file of the downloads alone; null when it can't be shown. The page is yet to load it. */
  async openFile(path: string): Promise<{ readonly page: TabPage; readonly url: string } | null> {
    const file = await this.#files.open(path);
    if (!file) return null;
    try {
      const browser = await this.browser();
      const page = this.#pages.get(await browser.openLonePage(this.#files.proxy))!;
      page.target.session.onEnd(file.close);
      prepareForFile(page, file.url);
      return { page, url: file.url };
    } catch (error) {
      file.close();
      throw error;
    }
  }

  /**
   * Replaces the spare page when it doesn't fit the app's screen: pages draw their letters for the pixel ratio that was
   * set when their process began.
   */
  async expectScreen(screen: Viewport): Promise<void> {
    const spare = this.#spare;
    const page = await spare?.page;
    if (!page || page.surface.size.pixelRatio === screen.pixelRatio) return;
    await page.surface.size.setViewport(screen);
    if (this.#spare !== spare) return;
    this.#spare = null;
    void page.target.close();
    this.#keepSpare();
  }

  #openPage(storage: string): Promise<TabPage> {
    return this.storages.home(storage).use(async (browser) => {
      return this.#pages.get(await browser.openPage(storage === "incognito"))!;
    });
  }

  /** Starting a page takes longer than loading most: one is always ready. */
  #keepSpare(): void {
    if (this.#isStopped) return;
    const storage = this.#ordinary;
    this.#spare ??= { storage, page: this.#openPage(storage).catch(() => null) };
  }

  /** Empties Chromium's history in all storages, also in those of identities that aren't in use. */
  async forgetVisits(): Promise<void> {
    const forgetting = (await this.storages.all()).map((storage) => {
      const home = this.storages.home(storage);
      const profile = this.storages.folderOf(storage);
      return home.running
        ? home.use((browser) => forgetVisits(browser, profile, this.#options.temporary))
        : home.beforeNext(() => removeVisits(profile));
    });
    // One that fails must not keep the others from it.
    await Promise.allSettled(forgetting);
    await Promise.all(forgetting);
  }

  async endIncognito(): Promise<void> {
    this.identity.endIncognito();
    await (await this.storages.main.running)?.endIncognito();
  }

  /** The Chromium that always runs. */
  browser(): Promise<Browser> {
    return this.storages.main.browser();
  }

  async #startBrowser(storage: string, profile: string, region: RegionSpec | null): Promise<Browser> {
    const { chromium: program, flags = [] } = this.#options;
    const rules = [this.localPages.rule, ...this.#cloudPages.rules].join(", ");
    const own = [`--host-resolver-rules=${rules}`, this.#cloudPages.flag];
    const options = { profile, program, flags: [...own, ...flags], region, hidesAddresses: storage !== "" };
    const browser = await Browser.start(storage, options, {
      page: (target) => this.#prepare(target),
      ownerOf: (worker) => this.#ownerOf(worker),
    });
    try {
      await this.downloads.receiveFrom(browser);
      if (storage === "") logFailure(this.extensions.loadAgain(), "extensions not loaded: ");
      else await this.extensions.join(browser);
    } catch (error) {
      // If it went on running, no other Chromium could use the folder.
      await browser.stop();
      throw error;
    }
    return browser;
  }

  #prepare(target: PageTarget): void {
    const opener = target.isOwn ? null : this.#openerOf(target);
    const page = new TabPage(target, opener);
    this.#pages.set(target, page);
    target.session.onEnd(() => this.#pages.delete(target));
    target.onSession((session) => this.network.applyTo(session));
    target.onWorker((worker, kind) => {
      // Workers of other kinds share the network of their page.
      if (kind !== "service_worker") return;
      worker.post("Network.enable", noBodies);
      this.network.applyTo(worker);
    });
    this.#identities.set(page, applyIdentity(page, this.identity, opener && this.#identities.get(opener)!));
    if (!opener) return;
    // New tabs are never in desktop mode. The page learns that before its first script, so that it sees one device
    // only.
    page.settings.apply({ ...opener.settings.current, desktopMode: false });
    page.bridges.offer(opener.bridges.current);
    correctFirstHints(target.session, opener.lastWindow.url, page.settings.userAgent);
    void opener.tab.then((tab) => tab.openPopUp(page, opener.lastWindow.url));
  }

  #pageWith(frameId: string): TabPage | null {
    return [...this.#pages.values()].find((page) => page.hasFrame(frameId)) ?? null;
  }

  /**
   * The page that a shared worker belongs to. Chromium doesn't name it: it is one that shows the worker's site, or has
   * a frame that does.
   */
  #ownerOf({ url, browserContextId }: { url: string; browserContextId?: string }): PageTarget | null {
    // Workers of extensions see the real device.
    if (siteOf(url) === null) return null;
    const pages = [...this.#pages.values()].filter(({ target }) => target.contextId === browserContextId);
    const origin = URL.parse(url)?.origin;
    const hosts = pages.filter(({ frames }) => [...frames.all].some((frame) => frame.origin === origin));
    const isAllowed = ({ look, origin }: PageIdentity) => look.isAllowed(origin);
    const owner =
      pages.find((page) => this.#identities.get(page)?.origin === origin) ??
      // The worker may belong to any of these pages. A page that may see the real device comes last: its worker would
      // tell the others.
      hosts.find((page) => !isAllowed(this.#identities.get(page)!)) ??
      hosts[0];
    return (owner ?? pages.at(-1))?.target ?? null;
  }

  #openerOf({ openerId, contextId }: PageTarget): TabPage | null {
    const pages = [...this.#pages.values()];
    if (openerId) return pages.find(({ target }) => target.id === openerId) ?? null;
    // Chromium names no opener when a person opens a link in a new tab: it is the page that has opened a window last.
    const others = pages.filter(({ target, lastWindow }) => target.contextId === contextId && lastWindow.at > 0);
    return others.sort((a, b) => b.lastWindow.at - a.lastWindow.at)[0] ?? null;
  }
}
