import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { resolveActivityPage } from "../addresses/internal-addresses.ts";
import { canonicalInternalPageId, InternalPageRegistry } from "../addresses/internal-pages.ts";
import { isInternalPageUrl, isOpenableFromOutside } from "../addresses/page-kinds.ts";
import { appLocalizationsOf } from "../base/localizations.ts";
import { recordMemberEvent } from "../base/member-events.ts";
import { pageOpener } from "../base/page-opener.ts";
import { reportingSuppression } from "../base/reporting-suppression.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { SearchEngine } from "../brand/search-engine.ts";
import type { AppDatabase } from "../data/app-database.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import type { HomeTask } from "../home/home-task.ts";
import type { HomeParts } from "../home/start-home.ts";
import {
  installAppShellHandler,
  moveToBackground,
  setLaunchDrainHook,
  share,
  takeLaunchUrl,
} from "../platform/app-shell.ts";
import { trackAction, trackNavigateToTabs, trackSearchEvent } from "../reporting/brand-events.ts";
import { resolveOmniboxInput } from "../search/omnibox-input.ts";
import type { HomeSearchMode } from "../search/recent-searches.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { BookmarkSyncScheduler } from "../sync/bookmark-sync-scheduler.ts";
import type {
  AppSection,
  BrowserPageLink,
  PageBarItem,
  PageCompanion,
  SectionRequest,
} from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { INTERNET_DISCONNECTED } from "../tabs/load-error-kind.ts";
import { applyEngineSettings } from "../tabs/page-settings.ts";
import { TabManager } from "../tabs/tab-manager.ts";
import type { TabThumbnails } from "../tabs/tab-thumbnails.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, within } from "../toolkit/clock.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { debugPrint, logFailure, reportError } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { BackPressController, type TabSituation, wayBack } from "./back-press-controller.ts";
import { searchQueryOf } from "./search-query.ts";
import { showPage } from "./show-page.ts";

export interface BrowserPageServices {
  readonly engine: EngineHost;
  readonly database: AppDatabase;
  readonly settings: SettingsStore;
  readonly thumbnails: TabThumbnails;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
  readonly sections: readonly AppSection[];
  readonly companions: readonly PageCompanion[];
  readonly barItems: readonly PageBarItem[];
  readonly sync: { readonly bookmarks: Pick<BookmarkSyncScheduler, "currentAccountId" | "scheduleSoon"> };
  readonly home: HomeParts;
  /** Lets a person sign in, and tells whether they have; null where nobody can. */
  readonly signIn: ((page: BrowserPageLink) => Promise<boolean>) | null;
  /** Ends the app, on a device where it can't be put into the background. */
  leaveApp(): void;
}

/** What the page asks of the component that shows it, and of the device through it. */
export interface BrowserScreen {
  /** That of the page itself: where its sheets, dialogs and screens open. */
  readonly context: UiContext;
  /** The returned function takes the text away before its time. */
  showToast(text: string, mood?: "proud"): () => void;
  /** Takes the focus from whatever has it, and the keyboard away with it. */
  dropFocus(): void;
  hasClipboardText(): Promise<boolean>;
  /** "" when there is no text. */
  readClipboardText(): Promise<string>;
  copyText(text: string): Promise<void>;
  /** Gives the page the device's whole screen, or takes it back. */
  setImmersive(on: boolean): void;
}

/** The address bar while somebody types in it. */
export interface AddressEditing {
  /** "" until something is typed: the address that stands in the field is no question. */
  readonly text: string;
  readonly clipboardHasText: boolean;
}

/** The places that the engine has found in the current page. */
export interface FindMatches {
  readonly active: number;
  readonly total: number;
}

/** How long the tab switcher waits for the current page's picture, which would else appear a moment later. */
const PICTURE_MS = 150;

/**
 * What the browser page is doing, and what its buttons, fields and keys make it do.
 *
 * Components draw from the notifiers and call the operations. Everything that happens to tabs goes through
 * `tabs`, where it can be followed.
 */
export class BrowserPageState implements BrowserPageLink {
  readonly services: BrowserPageServices;
  readonly tabs: TabManager;
  readonly switcherOpen = new ValueNotifier(false);
  readonly fullscreen = new ValueNotifier(false);
  /** Null while the find bar is closed. */
  readonly find = new ValueNotifier<FindMatches | null>(null);
  /** Null while the address bar hasn't the focus. */
  readonly editing = new ValueNotifier<AddressEditing | null>(null);
  /** What somebody is doing on the new-tab page, apart from looking at it. */
  readonly homeTask = new ValueNotifier<HomeTask | null>(null);
  /** The search engine for the next submission only. */
  readonly chosenEngine = new ValueNotifier<SearchEngine | null>(null);

  readonly #screen: BrowserScreen;
  readonly #backPress: BackPressController;
  readonly #releases: (() => void)[] = [];
  #lastTab: BrowserTab | null = null;
  #started: Promise<void> = Promise.resolve();
  #clearFullscreenNotice = () => {};
  #keyboardVisible = false;
  #clipboardHadText = false;
  #opening = false;
  #disposed = false;

  constructor(services: BrowserPageServices, screen: BrowserScreen) {
    this.services = services;
    this.#screen = screen;
    this.#backPress = new BackPressController(services.clock);
    const { engine, database, thumbnails, clock } = services;
    this.tabs = new TabManager({ host: engine, database, thumbnails, clock });
  }

  get context(): UiContext {
    return this.#screen.context;
  }

  get task(): unknown {
    const tasks = [this.fullscreen, this.switcherOpen, this.editing, this.homeTask, this.find];
    return tasks.find(({ value }) => Boolean(value)) ?? null;
  }

  get pageSource(): "new_tab" | "web" {
    const { current } = this.tabs;
    return current && this.tabs.isShowingNewTabPage(current) ? "new_tab" : "web";
  }

  get accountId(): bigint {
    return this.services.sync.bookmarks.currentAccountId.value;
  }

  /** Called when the page is first shown. */
  start(): void {
    const { engine, settings, lifecycle, companions, sections } = this.services;
    InternalPageRegistry.shared.addSections(sections.map(({ id }) => id));
    for (const join of companions) this.#releases.push(join(this));
    this.#releases.push(
      deviceFacts.subscribe(() => this.#onDeviceChanged()),
      reportingSuppression.install(() => this.tabs.current?.incognito ?? false),
      pageOpener.install((url, reuse, incognito) => this.openPageUrl(url, reuse, incognito)),
    );
    const restored = this.tabs.restoreSession().catch((error: unknown) => {
      reportError(error, "restoring the tabs");
      return false;
    });
    this.#started = restored.then(() => this.#onRestoreFinished());
    logFailure(this.#started, "first tab failed: ");
    this.#releases.push(
      lifecycle.onResume(() => engine.api.setAppVisible(true).catch(() => {})),
      lifecycle.onPause(async () => {
        // The session first: a page that closes gets little more out.
        const saved = this.tabs.saveSession();
        await Promise.all([saved, engine.api.setAppVisible(false).catch(() => {})]);
      }),
      engine.fullscreenChanges.listen(({ fullscreen, tab }) => {
        if (tab !== this.tabs.current) return;
        this.setFullscreen(fullscreen);
        if (fullscreen) this.#tellWhoFillsScreen(tab);
      }),
      engine.findResults.listen(({ activeMatch, matchCount, tab }) => {
        if (tab === this.tabs.current && this.find.value) this.find.value = { active: activeMatch, total: matchCount };
      }),
      engine.onlineNotifier.subscribe(() => this.#reloadIfOfflineError()),
      settings.subscribe(() => this.#applyEngineSettings()),
    );
    this.#applyEngineSettings();
  }

  dispose(): void {
    this.#disposed = true;
    for (const release of this.#releases.splice(0)) release();
    this.tabs.dispose();
  }

  /** Whether the system's back button would lead from the current tab to somewhere else in the browser. */
  get hasWayBack(): boolean {
    return wayBack(this.#tabSituation) !== null;
  }

  get #tabSituation(): TabSituation {
    const tab = this.tabs.current;
    return {
      hasTab: tab !== null,
      canGoBack: tab?.state.value.canGoBack ?? false,
      hasOpener: tab !== null && this.tabs.openerOf(tab) !== null,
      showsNewTabPage: tab !== null && this.tabs.isShowingNewTabPage(tab),
    };
  }

  /** Handles one press of the system's back button. */
  async onBackPressed(): Promise<void> {
    const tab = this.tabs.current;
    const action = this.#backPress.decide({
      fullscreen: this.fullscreen.value,
      editing: this.editing.value !== null || this.homeTask.value !== null,
      switcherOpen: this.switcherOpen.value,
      findOpen: this.find.value !== null,
      ...this.#tabSituation,
    });
    switch (action) {
      case "exitFullscreen":
        this.setFullscreen(false);
        await tab?.exitFullscreen();
        break;
      case "endEditing":
        if (this.homeTask.value) this.homeTask.value.end();
        else this.endAddressEditing();
        break;
      case "closeSwitcher":
        this.switcherOpen.value = false;
        break;
      case "closeFind":
        this.closeFindInPage();
        break;
      case "goBack":
        await tab?.goBack();
        break;
      case "closeToOpener":
        if (!(await tab!.closePage())) await this.tabs.closeTab(tab!);
        break;
      case "goHome":
        this.services.home.feeds?.expectReturn();
        await this.tabs.goHome();
        break;
      case "hintExit":
        this.#screen.showToast(this.#pick("再按一次退出", "Press back again to exit"));
        break;
      case "exit":
        if (!(await moveToBackground())) await this.#leaveApp();
    }
  }

  /** The Escape key ends what one is doing, but leads nowhere else: keyboards have other keys for that. */
  async onEscape(): Promise<void> {
    if (this.task !== null) await this.onBackPressed();
    else if (this.tabs.current?.state.value.loading) await this.tabs.current.stopLoading();
  }

  async #leaveApp(): Promise<void> {
    try {
      await this.tabs.saveSession();
    } finally {
      this.services.leaveApp();
    }
  }

  setFullscreen(on: boolean): void {
    // Otherwise the page keeps the focus: a film takes keys.
    if (on && this.editing.value) this.endAddressEditing();
    if (on === this.fullscreen.value) return;
    this.fullscreen.value = on;
    this.#screen.setImmersive(on);
    if (!on) this.#clearFullscreenNotice();
  }

  /** Names the site of a page that fills the screen: the page could draw a false address bar there. */
  #tellWhoFillsScreen(tab: BrowserTab): void {
    const host = hostOrSelf(this.tabs.urlOf(tab));
    const [key, chineseKey] = deviceFacts.value.hasMouse ? ["Esc", " Esc "] : ["Back", "返回键"];
    this.#clearFullscreenNotice = this.#screen.showToast(
      this.#pick(`${host} 正在全屏显示，按${chineseKey}退出`, `${host} is now full screen. Press ${key} to exit.`),
    );
  }

  openFindBar(): void {
    this.endAddressEditing();
    this.find.value = { active: 0, total: 0 };
  }

  closeFindInPage(tab = this.tabs.current): void {
    if (!this.find.value) return;
    this.find.value = null;
    if (tab && !tab.closed) logFailure(tab.clearFind(), "find not cleared: ");
  }

  async openTabSwitcher(): Promise<void> {
    this.closeFindInPage();
    // A page that takes longer gets its picture when the switcher is open already.
    await within(this.services.clock, PICTURE_MS, this.tabs.captureCurrentThumbnail(), () => {});
    // Another tap may have been quicker.
    if (this.#disposed || this.switcherOpen.value) return;
    trackNavigateToTabs(this.pageSource);
    this.switcherOpen.value = true;
  }

  onAddressFocusChanged(focused: boolean): void {
    // Begins with the last answer of the clipboard, which is most often still right: then nothing moves on the screen.
    this.editing.value = focused ? { text: "", clipboardHasText: this.#clipboardHadText } : null;
    if (!focused) return;
    this.chosenEngine.value = null;
    const lookForText = this.#screen.hasClipboardText().then((clipboardHasText) => {
      this.#clipboardHadText = clipboardHasText;
      if (this.editing.value) this.editing.value = { ...this.editing.value, clipboardHasText };
    });
    logFailure(lookForText, "clipboard not read: ");
  }

  onAddressTyped(text: string): void {
    if (this.editing.value) this.editing.value = { ...this.editing.value, text };
  }

  endAddressEditing(): void {
    this.#screen.dropFocus();
    this.editing.value = null;
  }

  /** Without a tab, as in the app's first moment, the address waits for one. */
  async submitAddress(
    given: BrowserTab | null,
    text: string,
    { reportTask = true }: { reportTask?: boolean } = {},
  ): Promise<void> {
    const engine = this.chosenEngine.value ?? this.services.settings.searchConfig.defaultEngine(BrandPack.current);
    this.chosenEngine.value = null;
    const internal = resolveActivityPage(InternalPageRegistry.shared, text.trim());
    if (internal) {
      const id = canonicalInternalPageId(internal.pageId);
      const target = internal.section ? `${id}/${internal.section}` : id;
      return id === "home" ? this.tabs.goHome() : this.openInternalRoute(target);
    }
    const url = resolveOmniboxInput(text, engine);
    if (url === null) return;
    const tab = given ?? (await this.#tabToCome());
    if (!tab) return;
    const terms = searchQueryOf(text);
    if (terms !== null) {
      const { incognito } = tab;
      trackSearchEvent(this.tabs.isShowingNewTabPage(tab) ? "new_tab" : "web", terms, { incognito });
      if (reportTask && !incognito) recordMemberEvent("search_submitted");
    }
    await this.tabs.load(tab, url);
  }

  /** Opens what the home page was asked for, which has recorded the search itself. */
  async searchFromHome(
    tab: BrowserTab,
    text: string,
    mode: HomeSearchMode,
    engine: SearchEngine | null,
  ): Promise<void> {
    if (mode === "ai" && aiSearchPageUrl.value !== null) {
      trackAction("new_tab", "ai_search", { itemType: "ai_search_entry" });
      await this.openInternalRoute("ai-search", { query: text, report: false });
      return;
    }
    if (engine) this.chosenEngine.value = engine;
    await this.submitAddress(tab, text, { reportTask: false });
  }

  async copyCurrentAddress(url: string): Promise<void> {
    await this.#screen.copyText(url);
    if (!this.#disposed) this.#screen.showToast(this.#pick("已复制网址", "Link copied"));
  }

  async pasteAndGo(tab: BrowserTab | null): Promise<void> {
    const text = (await this.#screen.readClipboardText()).trim();
    if (text === "" || this.#disposed) return;
    this.endAddressEditing();
    await this.submitAddress(tab, text);
  }

  async openInternalRoute(target: string, details: Partial<SectionRequest> = {}): Promise<void> {
    const end = `${target}/`.indexOf("/");
    const section = this.services.sections.find(({ id }) => id === target.slice(0, end));
    const request = { part: target.slice(end + 1), query: "", report: true, ...details };
    if (section) await this.openRouteResult(section.open(this, request));
    else this.#screen.showToast(this.#pick("这个页面还打不开", "This page isn't available yet"));
  }

  async ensureSignedIn(): Promise<boolean> {
    return (await this.services.signIn?.(this)) ?? false;
  }

  /** Opens the address that a person has chosen on a screen, once they have. */
  async openRouteResult(result: Promise<string | undefined>): Promise<void> {
    const url = await result;
    const { current } = this.tabs;
    if (!url || !current || this.#disposed) return;
    if (resolveActivityPage(InternalPageRegistry.shared, url.trim())) await this.submitAddress(current, url);
    else await this.tabs.load(current, url);
  }

  /** Bookmarks a page, or takes its bookmark away. */
  async toggleCurrentBookmark(url: string, title: string): Promise<void> {
    const { database, sync } = this.services;
    const result = await database.toggleBookmark(url, title, this.accountId);
    sync.bookmarks.scheduleSoon();
    if (this.#disposed) return;
    if (result === "added") this.#screen.showToast(this.#pick("收藏好了", "Bookmarked"), "proud");
    else if (result === "removed") this.#screen.showToast(this.#pick("已取消收藏", "Bookmark removed"));
  }

  /** Hands a tab's page to other apps. Where that can't be done, the person can still paste the link there. */
  async shareCurrentPage(tab: BrowserTab): Promise<void> {
    const url = this.tabs.urlOf(tab);
    if (await share(url, this.tabs.titleOf(tab))) {
      if (!tab.incognito) recordMemberEvent("content_shared", url);
      return;
    }
    await this.#screen.copyText(url);
    if (this.#disposed) return;
    this.#screen.showToast(this.#pick("没能打开分享, 已复制网址", "Couldn't open sharing. Link copied"));
  }

  /** See `showPage`. While an address is being opened, others are ignored: they come from impatient presses. */
  async openPageUrl(url: string, reuse = false, incognito = false): Promise<void> {
    if (this.#opening) return;
    if (!isInternalPageUrl(url) && !isOpenableFromOutside(url)) {
      debugPrint("an address was refused");
      return;
    }
    this.#opening = true;
    try {
      this.#closeRoutes();
      await showPage(this.tabs, url, reuse, incognito);
    } finally {
      this.#opening = false;
    }
  }

  /** Goes to the home page, and to its top when it is in front already. */
  async onHomePressed(): Promise<void> {
    const { current } = this.tabs;
    const isThere = current !== null && this.tabs.isShowingNewTabPage(current);
    await this.tabs.goHome();
    if (isThere && this.tabs.current === current) this.services.home.returnsToTop.add();
  }

  /** Leads away from a page that the engine refused to show as unsafe. */
  async backToSafety(tab: BrowserTab): Promise<void> {
    const { url, canGoBack } = tab.state.value;
    const error = tab.loadError.value;
    // The first of two quick taps has led away from the error already.
    if (!error) return;
    if (url !== "" && url !== error.url) tab.clearLoadError();
    else if (canGoBack) await tab.goBack();
    else logFailure(this.#leaveUnsafeTab(tab), "leave unsafe failed: ");
  }

  async #leaveUnsafeTab(tab: BrowserTab): Promise<void> {
    await this.tabs.goHome();
    if (this.tabs.current !== tab) await this.tabs.closeTab(tab);
  }

  /** Opens every address that other apps have handed over, each in a tab of its own. */
  async drainLaunchUrls(): Promise<void> {
    while (!this.#disposed) {
      const url = await takeLaunchUrl();
      if (url === null || this.#disposed) return;
      this.#closeRoutes();
      this.endAddressEditing();
      this.closeFindInPage();
      this.switcherOpen.value = false;
      await this.tabs.openLaunchUrl(url);
    }
  }

  async #onRestoreFinished(): Promise<void> {
    if (this.#disposed) return;
    try {
      const url = await takeLaunchUrl();
      if (url !== null) await this.tabs.openLaunchUrl(url);
    } finally {
      if (!this.#disposed) {
        this.#lastTab = this.tabs.current;
        this.#releases.push(this.tabs.subscribe(() => this.#onTabsChanged()));
        setLaunchDrainHook(() => logFailure(this.drainLaunchUrls(), "launch address not opened: "));
        this.#releases.push(() => setLaunchDrainHook(null));
        installAppShellHandler();
        await this.#keepATab();
        await this.drainLaunchUrls();
      }
    }
  }

  #onTabsChanged(): void {
    logFailure(this.#keepATab(), "new tab not opened: ");
    const { current } = this.tabs;
    if (current === this.#lastTab) return;
    // The bar belongs to the page that was searched.
    if (this.#lastTab) this.closeFindInPage(this.#lastTab);
    if (this.fullscreen.value) {
      this.setFullscreen(false);
      if (this.#lastTab && !this.#lastTab.closed) {
        logFailure(this.#lastTab.exitFullscreen(), "a hidden page stays in fullscreen: ");
      }
    }
    this.#lastTab = current;
    this.#reloadIfOfflineError();
  }

  async #tabToCome(): Promise<BrowserTab | null> {
    // A failed start has been logged already, and a tab may open all the same.
    await this.#started.catch(() => {});
    await this.#keepATab();
    return this.#disposed ? null : this.tabs.current;
  }

  async #keepATab(): Promise<void> {
    if (!this.#disposed && this.tabs.tabs.length === 0) await this.tabs.goHome();
  }

  #reloadIfOfflineError(): void {
    const { current } = this.tabs;
    const error = current?.loadError.value;
    if (!current || !error || !this.services.engine.onlineNotifier.value) return;
    if (error.offline || error.code === INTERNET_DISCONNECTED) logFailure(current.loadUrl(error.url), "not reloaded: ");
  }

  #onDeviceChanged(): void {
    this.#applyEngineSettings();
    this.onMetricsChanged();
  }

  onMetricsChanged(): void {
    const isVisible = deviceFacts.value.keyboardHeight > 0;
    // Whoever puts the keyboard away is done with typing.
    if (this.#keyboardVisible && !isVisible && this.editing.value) this.endAddressEditing();
    this.#keyboardVisible = isVisible;
  }

  #applyEngineSettings(): void {
    applyEngineSettings(this.services.engine, this.services.settings, deviceFacts.value.brightness);
  }

  /** Closes sheets, dialogs and screens that lie over the page. */
  #closeRoutes(): void {
    const { context } = this;
    if (context.mounted) context.navigator.popUntil((route) => route.isFirst);
  }

  #pick(chinese: string, english: string): string {
    return appLocalizationsOf(this.context).pick(chinese, english);
  }
}
