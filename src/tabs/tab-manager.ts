import { internalPageIdOf } from "../addresses/internal-pages.ts";
import {
  isInternalPageUrl,
  isOpenableFromOutside,
  isWebPageUrl,
  sameOriginOrExtension,
} from "../addresses/page-kinds.ts";
import { HookList, HookSlot } from "../base/hook-slot.ts";
import type { AppDatabase } from "../data/app-database.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, within } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import { Autosave } from "./autosave.ts";
import type { BrowserTab } from "./browser-tab.ts";
import type { EngineHost } from "./engine-host.ts";
import { FAILED } from "./load-error-kind.ts";
import { decodeSession, encodeSession, type SavedPage } from "./saved-session.ts";
import type { TabThumbnails, Thumbnail } from "./tab-thumbnails.ts";
import { VisitRecorder } from "./visit-recorder.ts";

/** A closed web page that can be opened again. */
export interface ClosedTab extends SavedPage {
  /** Where it stood among the tabs. */
  readonly index: number;
  readonly thumbnail: Thumbnail | null;
}

export type TabStorage = Pick<
  AppDatabase,
  "recordVisit" | "updateHistoryTitle" | "getSetting" | "setSetting" | "holdSetting"
>;

/** An open tab with what only the manager knows of it. */
interface TabEntry {
  readonly tab: BrowserTab;
  readonly opener: BrowserTab | null;
  thumbnail: Thumbnail | null;
  /** The page that the thumbnail shows. */
  thumbnailUrl: string;
  /** The page of a restored tab, which loads only when the tab is shown. */
  pendingPage: SavedPage | null;
  /** What the tab was told to load: it stands for the page until the engine reports an address. */
  placeholder: SavedPage | null;
  /**
   * Whether another page has opened the tab. Until the first document comes, that page may write into the tab what it
   * likes, so no address is shown: people would take the text for that site's own.
   */
  isOpenedByPage: boolean;
  /** Makes a restored tab ready for its first page, once: to do it for hundreds would hold up the one that is shown. */
  prepare: (() => Promise<void>) | null;
  crashTimes: number[];
}

/** Saved tabs that couldn't be opened again: they wait for the next run. */
interface UnrestoredTab {
  readonly page: SavedPage;
  readonly thumbnail: Thumbnail | null;
}

const nothingYet: SavedPage = { title: "", url: "" };

const MAX_CLOSED_TABS = 20;
const THUMBNAIL_LIMIT_MS = 2_000;
const CRASH_WINDOW_MS = 60_000;
const MAX_CRASHES = 2;

/**
 * The open tabs in the order in which they are shown, and which of them is in front.
 *
 * It notifies when the list, the current tab or a picture changes; what a page shows is told by its own tab.
 */
export class TabManager extends ChangeNotifier {
  /** Hooks that prepare a tab before its first page loads. Without any, tabs load at once. */
  readonly prepareTab = new HookList<(tab: BrowserTab) => Promise<void>>();
  /** Hooks that settle when the address of an internal page can be served, or after some seconds. */
  readonly awaitPageHostReady = new HookList<(url: string) => Promise<void>>();
  /** Hooks that answer what `awaitPageHostReady` gave up waiting for; null when the address can be served. */
  readonly pendingPageHostReady = new HookList<(url: string) => Promise<void> | null>();
  /** Answers the address to open for one that a tab has kept. */
  readonly addressToday = new HookSlot<(url: string) => string>();
  readonly onLastIncognitoClosed = new HookList<() => void>();

  readonly #host: EngineHost;
  readonly #database: TabStorage;
  readonly #thumbnails: TabThumbnails;
  readonly #clock: Clock;
  readonly #autosave: Autosave;
  #entries: readonly TabEntry[] = [];
  #tabs: readonly BrowserTab[] = [];
  #current: TabEntry | null = null;
  #recentlyClosed: readonly ClosedTab[] = [];
  /** Closed tabs whose pages are kept, and stand still, for as long as the person is offered to have them back. */
  readonly #resting = new Map<ClosedTab, TabEntry>();
  #unrestored: readonly UnrestoredTab[] = [];
  /** Tabs whose pages have closed themselves before the tabs were in the list. */
  readonly #closedEarly = new WeakSet<BrowserTab>();
  #restoring = false;
  /** The encoded session that the database was given last. */
  #knownSession = "";
  #homeRun: Promise<void> | null = null;

  constructor(services: {
    host: EngineHost;
    database: TabStorage;
    thumbnails: TabThumbnails;
    clock: Clock;
  }) {
    super();
    this.#host = services.host;
    this.#database = services.database;
    this.#thumbnails = services.thumbnails;
    this.#clock = services.clock;
    this.#autosave = new Autosave(services.clock, () => logFailure(this.#saveTabs(), "session autosave failed: "));
    this.onDispose(() => {
      this.#autosave.cancel();
      this.#letAllGo();
      for (const { tab } of this.#entries) logFailure(tab.close(), "tab not closed: ");
    });
    this.onDispose(this.#host.newTabRequests.listen((request) => this.#onNewTabRequested(request)));
    this.onDispose(this.#host.tabCalls.listen((tab) => logFailure(this.activate(tab), "called-up tab not shown: ")));
    this.onDispose(this.#host.tabCrashes.listen((tab) => this.#onTabCrashed(tab)));
    this.onDispose(this.#host.tabClosures.listen((closure) => this.#onTabClosed(closure)));
    this.subscribe(() => this.scheduleSave());
  }

  /** The same array until a tab comes or goes. */
  get tabs(): readonly BrowserTab[] {
    return this.#tabs;
  }

  get current(): BrowserTab | null {
    return this.#current?.tab ?? null;
  }

  /** The newest first. */
  get recentlyClosed(): readonly ClosedTab[] {
    return this.#recentlyClosed;
  }

  /** What the tab shows or is going to show; "" for the new-tab page. */
  urlOf(tab: BrowserTab): string {
    return tab.state.value.url || (this.#expectedPage(tab)?.url ?? "");
  }

  /** The page's title, else its address; "" for the app's own pages, which have names. */
  titleOf(tab: BrowserTab): string {
    const state = tab.state.value;
    const { title, url } = (state.title || state.url ? null : this.#expectedPage(tab)) ?? state;
    return title || (isInternalPageUrl(url) ? "" : url);
  }

  isShowingNewTabPage(tab: BrowserTab): boolean {
    return tab.state.value.url === "" && !this.#expectedPage(tab);
  }

  /** Whether the engine has a page for the tab, so that it can be reloaded. */
  hasPage(tab: BrowserTab): boolean {
    return tab.state.value.url !== "" && !this.#expectedPage(tab);
  }

  /** The tab that shows the same internal page as `url`; null for a page of the web. */
  findTabShowingInternalPage(url: string, incognito: boolean): BrowserTab | null {
    const id = internalPageIdOf(url);
    if (id === null) return null;
    const shows = (tab: BrowserTab) => internalPageIdOf(this.urlOf(tab)) === id;
    return this.#tabs.find((tab) => tab.incognito === incognito && !tab.closed && shows(tab)) ?? null;
  }

  /** The tab whose page opened this one, while it is still there. */
  openerOf(tab: BrowserTab): BrowserTab | null {
    const opener = this.#entryOf(tab)?.opener ?? null;
    return opener && this.#entryOf(opener) ? opener : null;
  }

  thumbnailOf(tab: BrowserTab): Thumbnail | null {
    return this.#entryOf(tab)?.thumbnail ?? null;
  }

  /** Opens a tab behind the current one and shows it; without an address it shows the new-tab page. */
  newTab(options: { url?: string | null; incognito?: boolean; opener?: BrowserTab | null } = {}): Promise<BrowserTab> {
    const { url = null, incognito = false, opener = null } = options;
    return this.#open(url, incognito, { opener });
  }

  async #open(url: string | null, incognito: boolean, known: Partial<TabEntry>): Promise<BrowserTab> {
    void this.captureCurrentThumbnail();
    const firstUrl = url || null;
    const tab = await this.#host.createTab({ url: this.#mustPrepare ? null : firstUrl, incognito });
    if (this.disposed || this.#closedEarly.has(tab)) {
      await tab.close();
      return tab;
    }
    const entry = this.#newEntry(tab, known);
    if (this.#mustPrepare) {
      await this.#prepare(tab);
      if (firstUrl) logFailure(tab.loadUrl(firstUrl), "page not loaded: ");
    }
    if (firstUrl) entry.placeholder = { title: "", url: firstUrl };
    const position = this.#current ? this.#entries.indexOf(this.#current) + 1 : this.#entries.length;
    this.#insert(entry, position);
    this.#current = entry;
    this.notify();
    return tab;
  }

  /** Loads an address that the person has asked for. The tab counts as showing it before the engine says so. */
  async load(tab: BrowserTab, url: string): Promise<void> {
    const entry = this.#entryOf(tab);
    const expected = { title: "", url };
    if (entry) entry.pendingPage = null;
    if (entry && tab.state.value.url === "") {
      const prepared = entry.prepare?.();
      entry.placeholder = expected;
      entry.isOpenedByPage = false;
      this.notify();
      // Pages of the web do without, and wait for nothing.
      if (isInternalPageUrl(url)) await prepared;
      if (tab.closed || entry.placeholder !== expected) return;
    }
    try {
      await tab.loadUrl(url);
    } catch (error) {
      if (entry?.placeholder === expected) {
        entry.placeholder = null;
        this.notify();
      }
      throw error;
    }
  }

  /**
   * Closes a tab. Answers what `reopenClosed` takes: null for incognito tabs and for all but web pages. With `canReturn`,
   * that brings back the page as it was, with what was written in it, until `letGo` is called.
   */
  async closeTab(tab: BrowserTab, { canReturn = false } = {}): Promise<ClosedTab | null> {
    const entry = this.#entryOf(tab);
    if (!entry) return null;
    const closed = this.#remember(entry);
    this.#remove(entry);
    if (closed && canReturn) {
      this.#resting.set(closed, entry);
      logFailure(this.#rest(tab), "closed page not kept: ");
    } else await tab.close();
    return closed;
  }

  async #rest(tab: BrowserTab): Promise<void> {
    let isResting = false;
    try {
      isResting = await this.#host.restTab(tab);
    } finally {
      if (!isResting) this.#letGoOf(tab);
    }
  }

  /** Ends the page of a closed tab that `closeTab` has kept. */
  letGo(closed: ClosedTab): void {
    const entry = this.#resting.get(closed);
    this.#resting.delete(closed);
    if (entry) logFailure(entry.tab.close(), "tab not closed: ");
  }

  #letGoOf(tab: BrowserTab): void {
    for (const [closed, entry] of this.#resting) if (entry.tab === tab) this.letGo(closed);
  }

  #letAllGo(): void {
    for (const closed of this.#resting.keys()) this.letGo(closed);
  }

  /** Takes a tab out of the list. When it was the current one, its opener comes to the front, else a neighbour. */
  #remove(entry: TabEntry): void {
    const { tab } = entry;
    const index = this.#entries.indexOf(entry);
    const opener = this.openerOf(tab);
    this.#setEntries(this.#entries.toSpliced(index, 1));
    if (entry === this.#current) {
      const next = opener && this.#entryOf(opener);
      this.#makeCurrent(next ?? this.#entries[index] ?? this.#entries.at(-1) ?? null);
    }
    this.notify();
    if (tab.incognito && !this.#tabs.some((other) => other.incognito)) {
      for (const hook of this.onLastIncognitoClosed.all) hook();
    }
  }

  /** Closes all incognito tabs, or all others. */
  closeAll(incognito: boolean): Promise<(ClosedTab | null)[]> {
    const tabs = this.#tabs.filter((tab) => tab.incognito === incognito && tab !== this.current);
    // Were the current tab not the last to go, others would come to the front on the way and load their pages.
    if (this.current?.incognito === incognito) tabs.push(this.current);
    return Promise.all(tabs.map((tab) => this.closeTab(tab)));
  }

  /** Brings a tab to the front. */
  async activate(tab: BrowserTab): Promise<void> {
    const entry = this.#entryOf(tab);
    if (!entry || entry === this.#current) return;
    void this.captureCurrentThumbnail();
    this.#makeCurrent(entry);
    this.notify();
  }

  /** Opens a closed tab where it was; null when that has been done already. */
  async reopenClosed(closed: ClosedTab): Promise<BrowserTab | null> {
    const place = this.#recentlyClosed.indexOf(closed);
    if (place < 0) return null;
    // Taken out at once, or a second tap would open it twice.
    this.#recentlyClosed = this.#recentlyClosed.toSpliced(place, 1);
    let entry = this.#resting.get(closed);
    this.#resting.delete(closed);
    if (entry) logFailure(this.#host.resumeTab(entry.tab), "closed page stands still: ");
    try {
      entry ??= await this.#openAgain(closed);
    } catch (error) {
      this.#recentlyClosed = this.#recentlyClosed.toSpliced(place, 0, closed);
      throw error;
    }
    this.#insert(entry, closed.index);
    const before = this.current;
    const replaces = before && !before.incognito && this.isShowingNewTabPage(before);
    if (!before || replaces) this.#makeCurrent(entry);
    this.notify();
    if (replaces) await this.closeTab(before);
    return entry.tab;
  }

  async #openAgain({ url, title, thumbnail }: ClosedTab): Promise<TabEntry> {
    const tab = await this.#host.createTab();
    const entry = this.#newEntry(tab, { pendingPage: { url, title }, thumbnail });
    await this.#prepare(tab);
    return entry;
  }

  /** Forgets the closed tabs, so that they can't be opened again. */
  forgetClosed(): void {
    this.#letAllGo();
    for (const { thumbnail } of this.#recentlyClosed) if (thumbnail) this.#thumbnails.release(thumbnail);
    this.#recentlyClosed = [];
    this.notify();
  }

  /** Shows the new-tab page, in a tab that does so already if there is one. */
  goHome(): Promise<void> {
    this.#homeRun ??= this.#showNewTabPage().finally(() => {
      this.#homeRun = null;
    });
    return this.#homeRun;
  }

  /** Opens an address that another app has handed over; null when it is none that a tab may open from outside. */
  async openLaunchUrl(url: string): Promise<BrowserTab | null> {
    if (!isOpenableFromOutside(url)) {
      debugPrint("a launch address was refused");
      return null;
    }
    const before = this.current;
    const tab = await this.newTab({ url });
    // The app starts with an empty tab, which is of no use when it was started with a link.
    const isLeftOver = before && !before.incognito && !before.state.value.canGoBack && this.isShowingNewTabPage(before);
    if (isLeftOver) await this.closeTab(before);
    return tab;
  }

  /**
   * Takes a new picture of the current tab; a page that gives none in time keeps its old one. Nobody has to wait
   * for it: the engine draws the page also when another one has taken its place. It never fails.
   */
  async captureCurrentThumbnail(): Promise<void> {
    const tab = this.current;
    // Where a page has failed, the engine shows an error page of its own that nobody has seen.
    if (!tab || tab.closed || tab.loadError.value) return;
    try {
      const picture = await within(this.#clock, THUMBNAIL_LIMIT_MS, tab.captureThumbnail(), () => null);
      const url = tab.state.value.url;
      if (!picture || !this.#entryOf(tab)) return;
      const thumbnail = await this.#thumbnails.keep(picture, tab.incognito);
      const entry = this.#entryOf(tab);
      if (!entry) return this.#thumbnails.release(thumbnail);
      if (entry.thumbnail) this.#thumbnails.release(entry.thumbnail);
      entry.thumbnail = thumbnail;
      entry.thumbnailUrl = url;
      this.notify();
    } catch (error) {
      // A crashed page gives no picture, and must not keep anybody from leaving it.
      debugPrint(`thumbnail not captured: ${errorText(error)}`);
    }
  }

  /**
   * Saves soon: 2 s after the last change, but 10 s after the first one at the latest. The database worker gets the
   * tabs at once, and writes them when the app ends before that. It writes their pictures in its own time.
   */
  scheduleSave(): void {
    if (this.disposed || this.#restoring) return;
    this.#autosave.schedule();
    const saved = this.#savedTabs();
    logFailure(this.#thumbnails.holdSessionThumbs(saved.pictures), "pictures not held: ");
    const session = encodeSession(saved.session);
    if (session === this.#knownSession) return;
    this.#knownSession = session;
    logFailure(this.#database.holdSetting("session", session), "session not held: ");
  }

  /** Stores the tabs that aren't incognito, with their pictures, for the next run. */
  async saveSession(): Promise<void> {
    await this.#saveTabs();
    await this.#thumbnails.saveSessionThumbs();
  }

  async #saveTabs(): Promise<void> {
    if (this.disposed || this.#restoring) return;
    this.#autosave.cancel();
    this.#knownSession = encodeSession(this.#savedTabs().session);
    await this.#database.setSetting("session", this.#knownSession);
  }

  #savedTabs() {
    const saved = this.#entries
      .filter(({ tab }) => !tab.incognito && !tab.closed)
      .map((entry) => ({ entry, page: savedPageOf(entry) }))
      .filter(({ page }) => page.url !== "");
    const active = Math.max(
      saved.findIndex(({ entry }) => entry === this.#current),
      0,
    );
    const tabs = [...saved, ...this.#unrestored].map(({ page }) => page);
    const pictures = [
      ...saved.map(({ entry }) => [entry.thumbnail, entry.thumbnailUrl] as const),
      ...this.#unrestored.map(({ page, thumbnail }) => [thumbnail, page.url] as const),
    ];
    return { session: { active, tabs }, pictures };
  }

  /** Opens the tabs of the last run; false when there were none. Each loads its page when it is first shown. */
  async restoreSession(): Promise<boolean> {
    if (this.disposed) return false;
    this.#restoring = true;
    try {
      return await this.#restore();
    } finally {
      this.#restoring = false;
    }
  }

  async #restore(): Promise<boolean> {
    const session = decodeSession((await this.#database.getSetting("session")) ?? "");
    if (!session || session.tabs.length === 0 || this.disposed) return false;
    const thumbnails = await this.#loadThumbnails(session.tabs);
    // All at once: hundreds of tabs, one after the other, would hold up the page that is shown.
    const created = await Promise.allSettled(session.tabs.map(() => this.#host.createTab()));
    const entries: TabEntry[] = [];
    const unrestored: UnrestoredTab[] = [];
    let inFront: TabEntry | null = null;
    for (const [index, page] of session.tabs.entries()) {
      const result = created[index]!;
      const thumbnail = thumbnails[index] ?? null;
      if (result.status === "rejected") unrestored.push({ page, thumbnail });
      else if (this.disposed) logFailure(result.value.close(), "tab not closed: ");
      else {
        const entry = this.#newEntry(result.value, { pendingPage: page, thumbnail });
        let prepared: Promise<void> | null = null;
        if (this.#mustPrepare) entry.prepare = () => (prepared ??= this.#prepareRestored(entry.tab, page.url));
        entries.push(entry);
        // Where the tab in front is missing, the next one takes its place, as if it had been closed.
        if (index >= session.active) inFront ??= entry;
      }
    }
    if (this.disposed) return false;
    this.#unrestored = unrestored;
    this.#setEntries([...this.#entries, ...entries]);
    this.#makeCurrent(inFront ?? entries.at(-1) ?? this.#current);
    this.notify();
    for (const result of created) if (result.status === "rejected") throw result.reason;
    return true;
  }

  async #loadThumbnails(pages: readonly SavedPage[]): Promise<readonly (Thumbnail | null)[]> {
    try {
      return await this.#thumbnails.loadSessionThumbs(pages.map(({ url }) => url));
    } catch (error) {
      debugPrint(`thumbnails not restored: ${errorText(error)}`);
      return [];
    }
  }

  /** Waits until the page can be served, as long as `awaitPageHostReady` does, and prepares the tab for it. */
  async #prepareRestored(tab: BrowserTab, url: string): Promise<void> {
    const isInternal = isInternalPageUrl(url);
    if (isInternal) {
      const ready = this.awaitPageHostReady.all.map((hook) => hook(url));
      await Promise.all(ready).catch((error: unknown) => debugPrint(`page host not ready: ${errorText(error)}`));
    }
    await this.#prepare(tab);
    const late = isInternal ? this.pendingPageHostReady.all.map((hook) => hook(url)).filter(Boolean) : [];
    if (late.length === 0) return;
    logFailure(
      Promise.all(late).then(() => this.#prepareLate(tab, url)),
      "late prepare tab failed: ",
    );
  }

  /**
   * For a page whose host took too long: prepares the tab again, and loads the page anew if it has loaded without that.
   */
  async #prepareLate(tab: BrowserTab, url: string): Promise<void> {
    const isOpen = () => !this.disposed && !tab.closed && this.#entryOf(tab) !== null;
    if (!this.#mustPrepare || !isOpen()) return;
    await this.#prepare(tab);
    if (!isOpen() || this.#entryOf(tab)?.pendingPage || !sameOriginOrExtension(this.urlOf(tab), url)) return;
    debugPrint(`restored tab ${tab.id}: preload finished late, bridges attached, reloading once`);
    const shown = this.urlOf(tab);
    const today = this.#addressToday(shown);
    await (today === shown ? tab.reload() : tab.loadUrl(today));
  }

  #addressToday(url: string): string {
    return this.addressToday.current?.(url) ?? url;
  }

  get #mustPrepare(): boolean {
    return this.prepareTab.all.length > 0;
  }

  async #prepare(tab: BrowserTab): Promise<void> {
    const prepared = this.prepareTab.all.map(async (prepare) => {
      try {
        await prepare(tab);
      } catch (error) {
        debugPrint(`prepare tab failed: ${errorText(error)}`);
      }
    });
    await Promise.all(prepared);
  }

  async #showNewTabPage(): Promise<void> {
    const { current } = this;
    if (current && this.isShowingNewTabPage(current)) return;
    const incognito = current?.incognito ?? false;
    const blank = this.#tabs.find((tab) => tab.incognito === incognito && !tab.closed && this.isShowingNewTabPage(tab));
    if (blank) await this.activate(blank);
    else await this.newTab({ incognito });
  }

  #onNewTabRequested({ opener, url }: { opener: BrowserTab; url: string }): void {
    if (!this.#entryOf(opener)) return;
    if (url !== "" && !isOpenableFromOutside(url, this.urlOf(opener))) {
      debugPrint("a page's new tab was refused");
      return;
    }
    const opening = this.#open(url || "about:blank", opener.incognito, { opener, isOpenedByPage: url !== "" });
    logFailure(opening, "new tab not opened: ");
  }

  #onTabCrashed(tab: BrowserTab): void {
    const entry = this.#entryOf(tab);
    if (!entry) {
      this.#letGoOf(tab);
      return;
    }
    const now = this.#clock.elapsed();
    entry.crashTimes = [...entry.crashTimes.filter((time) => now - time <= CRASH_WINDOW_MS), now];
    const { url, title } = tab.state.value;
    if (entry !== this.#current) {
      if (url !== "") entry.pendingPage = { url, title };
    } else if (entry.crashTimes.length <= MAX_CRASHES) logFailure(tab.reload(), "crashed page not reloaded: ");
    // The last picture of the crashed page would look like a page that doesn't respond.
    else tab.loadError.value = { url, code: FAILED, offline: false };
  }

  /** A page that has closed itself, such as a sign-in window, is done: its tab can't be opened again. */
  #onTabClosed({ tab, byPerson }: { tab: BrowserTab; byPerson: boolean }): void {
    const entry = this.#entryOf(tab);
    if (!entry) {
      this.#closedEarly.add(tab);
      this.#letGoOf(tab);
      return;
    }
    if (byPerson) this.#remember(entry);
    else if (entry.thumbnail) this.#thumbnails.release(entry.thumbnail);
    this.#remove(entry);
    logFailure(tab.close(), "tab not closed: ");
  }

  #newEntry(tab: BrowserTab, known: Partial<TabEntry>): TabEntry {
    const entry: TabEntry = {
      tab,
      opener: null,
      thumbnail: null,
      thumbnailUrl: known.thumbnail ? (known.pendingPage?.url ?? "") : "",
      pendingPage: null,
      placeholder: null,
      isOpenedByPage: false,
      prepare: null,
      crashTimes: [],
      ...known,
    };
    tab.state.subscribe(() => {
      if (tab.state.value.url === "") return;
      entry.placeholder = null;
      entry.isOpenedByPage = false;
    });
    if (!tab.incognito) {
      const recorder = new VisitRecorder(tab, this.#database);
      tab.state.subscribe(() => {
        recorder.recordTitle();
        this.scheduleSave();
      });
      tab.pageLoads.listen(() => recorder.recordVisit());
    }
    return entry;
  }

  #makeCurrent(entry: TabEntry | null): void {
    this.#current = entry;
    if (entry?.pendingPage) logFailure(this.#loadPendingPage(entry, entry.pendingPage), "page not loaded: ");
  }

  async #loadPendingPage(entry: TabEntry, page: SavedPage): Promise<void> {
    const { tab, prepare } = entry;
    entry.pendingPage = null;
    entry.placeholder = page;
    if (prepare) await prepare();
    // The person may have opened another address in the tab meanwhile.
    if (!tab.closed && !this.disposed && entry.placeholder === page) await tab.loadUrl(this.#addressToday(page.url));
  }

  /** Keeps a closed web page for `reopenClosed`. */
  #remember(entry: TabEntry): ClosedTab | null {
    const { tab, thumbnail } = entry;
    const url = this.urlOf(tab);
    if (tab.incognito || !isWebPageUrl(url)) {
      if (thumbnail) this.#thumbnails.release(thumbnail);
      return null;
    }
    const closed: ClosedTab = { index: this.#entries.indexOf(entry), thumbnail, title: this.titleOf(tab), url };
    const all = [closed, ...this.#recentlyClosed];
    this.#recentlyClosed = all.slice(0, MAX_CLOSED_TABS);
    for (const dropped of all.slice(MAX_CLOSED_TABS))
      if (dropped.thumbnail) this.#thumbnails.release(dropped.thumbnail);
    return closed;
  }

  #entryOf(tab: BrowserTab): TabEntry | null {
    return this.#entries.find((entry) => entry.tab === tab) ?? null;
  }

  #expectedPage(tab: BrowserTab): SavedPage | null {
    const entry = this.#entryOf(tab);
    if (entry?.isOpenedByPage) return nothingYet;
    return entry?.pendingPage ?? entry?.placeholder ?? null;
  }

  #insert(entry: TabEntry, position: number): void {
    this.#setEntries(this.#entries.toSpliced(position, 0, entry));
  }

  #setEntries(entries: readonly TabEntry[]): void {
    this.#entries = entries;
    this.#tabs = entries.map(({ tab }) => tab);
  }
}

/** What the session keeps of a tab. One that hasn't been shown yet keeps the page that it was restored with. */
function savedPageOf({ tab, pendingPage, placeholder }: TabEntry): SavedPage {
  const { url, title } = tab.state.value;
  return pendingPage ?? { url: url || (placeholder?.url ?? ""), title: title || (placeholder?.title ?? "") };
}
