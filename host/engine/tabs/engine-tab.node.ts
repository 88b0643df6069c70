import { type EngineEventSender, engineEventSender, tabSuffix } from "../../../src/platform/engine/engine-channels.ts";
import { type EngineEvents, type TabEvents, tabEventMethods } from "../../../src/platform/engine/engine-events.ts";
import { NavigationState } from "../../../src/platform/engine/engine-messages.ts";
import { logFailure } from "../../../src/toolkit/error-reporter.ts";
import { JobLimit } from "../../../src/toolkit/job-limit.ts";
import { isForOtherApp } from "../page/app-links.ts";
import type { BridgeOrigins } from "../page/host-bridges.node.ts";
import { HUNG_MS } from "../page/hung-page.node.ts";
import { loadErrorCode } from "../page/load-errors.ts";
import type { PageTab } from "../page/page-tab.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { defaultTabSettings, type TabSettings } from "../page/tab-settings.node.ts";
import { ResourceReports } from "../reports/resource-reports.node.ts";
import type { EngineRun } from "./engine-run.node.ts";

/**
 * One tab of the app.
 *
 * It has no page until something is loaded: dozens of restored tabs cost nothing. The page can also be lost, in a
 * crash of the whole browser, and the tab then gets another one with its next load.
 */
export class EngineTab implements PageTab {
  readonly id: bigint;
  readonly incognito: boolean;
  readonly run: EngineRun;
  readonly events: EngineEventSender<TabEvents>;
  readonly reports = new ResourceReports(this);
  #page: TabPage | null = null;
  #state = NavigationState.empty;
  #settings = defaultTabSettings;
  #bridges: BridgeOrigins = new Map();
  /** The tab has left its page, and loads the address anew when it is shown. */
  #isAsleep = false;
  readonly #calls = new JobLimit(1);
  #closed = false;

  constructor(run: EngineRun, id: bigint, incognito: boolean) {
    this.run = run;
    this.id = id;
    this.incognito = incognito;
    this.events = engineEventSender(run.messenger, "TabEvents", tabEventMethods, tabSuffix(id));
  }

  get engineEvents(): EngineEventSender<EngineEvents> {
    return this.run.events;
  }

  get page(): TabPage | null {
    return this.#page;
  }

  get closed(): boolean {
    return this.#closed;
  }

  get state(): NavigationState {
    return this.#state;
  }

  /** Runs the calls to this tab one after the other: "no images", then "reload" must not overtake each other. */
  inOrder<T>(call: () => T | Promise<T>): Promise<T> {
    return this.#calls.run(async () => call());
  }

  async load(url: string): Promise<void> {
    if (isForeignToTabs(url)) return this.refuse(url, "ERR_DISALLOWED_URL_SCHEME");
    if (isForOtherApp(url)) return this.refuse(url, "ERR_UNKNOWN_URL_SCHEME");
    if (this.run.isApp(url)) return this.refuse(url, "ERR_BLOCKED_BY_CLIENT");
    await this.#page?.prepareToLeave();
    this.#isAsleep = false;
    if (this.#page) return this.#page.send((navigation) => navigation.load(url));
    const waiting = this.run.popUps.take(url, this.#storage);
    if (waiting) return this.#show(waiting);
    this.showState(new NavigationState({ ...NavigationState.empty, url, loading: true, progress: 0.05 }));
    const page = await this.#openPage().catch((error: unknown) => {
      this.refuse(url, "ERR_FAILED");
      throw error;
    });
    if (this.#closed) return page.target.close();
    this.#show(page);
    await page.navigation.load(url);
  }

  /** Shows a file of the downloads in a page that can do nothing else; false when it can't be shown. */
  async showFile(path: string): Promise<boolean> {
    const opened = await this.run.openFile(path);
    if (!opened) return false;
    const { page, url } = opened;
    if (this.#closed) await page.target.close();
    else {
      this.#page?.leave();
      this.#show(page);
      await page.navigation.load(url);
    }
    return true;
  }

  get #storage(): string {
    return this.run.storageOf(this.incognito);
  }

  async #openPage(): Promise<TabPage> {
    for (;;) {
      const storage = this.#storage;
      try {
        const page = await this.run.openPage(storage);
        if (storage === this.#storage) return page;
        void page.target.close();
      } catch (error) {
        // The Chromium of the old storage may have ended, since no tab needs it any more.
        if (storage === this.#storage) throw error;
      }
    }
  }

  /**
   * Closes the tab's page, because ordinary tabs now use another storage. The tab keeps its address and loads it when
   * it is shown.
   */
  leavePage(): void {
    const { url, title, loading } = this.#state;
    const page = this.#page;
    // The tab is empty, or will get its page in the new storage.
    if (!page && (url === "" || loading)) return;
    this.#page = null;
    page?.leave();
    this.#isAsleep = url !== "";
    this.run.pageChanged(this);
    this.showState(new NavigationState({ ...NavigationState.empty, url, title, progress: 1 }));
  }

  /** Loads the address of a tab that has left its page. To be called when the tab is shown. */
  wake(): void {
    if (!this.#isAsleep) return;
    const loading = this.inOrder(() => (this.#isAsleep ? this.load(this.#state.url) : undefined));
    logFailure(loading, "a tab stays empty: ");
  }

  async go(direction: "back" | "forward"): Promise<void> {
    await this.#page?.prepareToLeave();
    await this.#page?.send((navigation) => navigation.go(direction));
  }

  async closePage(): Promise<boolean> {
    await this.#page?.prepareToLeave();
    if (!this.#page) return false;
    this.#page.surface.isCloseAsked = true;
    void this.#page.target.askToClose(HUNG_MS);
    return true;
  }

  async reload(): Promise<void> {
    await this.#page?.prepareToLeave();
    if (this.#page) await this.#page.send((navigation) => navigation.reload());
    else if (this.#state.url) await this.load(this.#state.url);
  }

  /** Holds for the page that is there and for all later ones. */
  changeSettings(changes: Partial<TabSettings>): void {
    this.#settings = { ...this.#settings, ...changes };
    this.applySettings();
  }

  /** To be called, too, when the app has other colours. */
  applySettings(): void {
    const colorScheme = this.#settings.colorScheme ?? this.run.colorSchemeFor(this.incognito);
    this.#page?.settings.apply({ ...this.#settings, colorScheme });
  }

  /** Replaces the origins that may use a bridge, for the page that is there and for all later ones. */
  setBridge(name: string, origins: readonly string[]): boolean {
    if (this.incognito) return false;
    this.#bridges = new Map(this.#bridges).set(name, origins);
    this.#page?.bridges.offer(this.#bridges);
    return true;
  }

  async close(): Promise<void> {
    this.#closed = true;
    const page = this.#page;
    this.#page = null;
    await page?.target.close();
  }

  showState(state: NavigationState): void {
    if (state.equals(this.#state)) return;
    this.#state = state;
    this.events.onStateChanged(state);
  }

  refuse(url: string, errorName: string): void {
    if (!this.#state.url || this.#state.loading)
      this.showState(new NavigationState({ ...this.#state, url, loading: false, progress: 1 }));
    this.events.onLoadError(url, loadErrorCode(errorName));
  }

  async untilShown(): Promise<void> {
    while (!this.#closed && this.run.shownTab !== this) await this.run.nextShown;
  }

  pageAppeared(): void {
    void this.run.pageAppeared(this);
  }

  openPopUp(page: TabPage, link: string): void {
    void this.run.popUps.offer(page, link, this);
  }

  #show(page: TabPage): void {
    this.#page = page;
    this.applySettings();
    page.showIn(this);
    page.bridges.offer(this.#bridges);
    this.reports.showIn(page);
    page.target.session.onEnd(() => {
      if (this.#page === page) this.#lost(page);
    });
    this.run.pageChanged(this);
  }

  #lost(page: TabPage): void {
    this.#page = null;
    if (page.target.isBrowserGone) {
      this.run.pageChanged(this);
      this.showState(new NavigationState({ ...this.#state, loading: false, progress: 1 }));
      this.run.events.onTabCrashed(this.id);
    } else {
      // Most tabs go with their page: until then they show what they did.
      this.run.events.onTabClosed(this.id, page.surface.isCloseAsked);
      this.run.pageChanged(this);
      this.showState(NavigationState.empty);
    }
  }
}

/**
 * Whether an address runs a script or reads something on this machine. Tabs don't load such addresses, since they may
 * come from anybody.
 */
function isForeignToTabs(url: string): boolean {
  // Chromium leaves out the same characters before it reads an address.
  const address = url.replace(/[\t\n\r]/g, "").replace(/^[\0- ]+/, "");
  return /^(javascript|data|file|filesystem|view-source|devtools|chrome(?!-extension:)[a-z-]*|about(?!:blank\b)):/i.test(
    address,
  );
}
