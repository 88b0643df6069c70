import type { Protocol } from "devtools-protocol";
import { NavigationState } from "../../../src/platform/engine/engine-messages.ts";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import { CdpError } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { loadErrorCode } from "./load-errors.ts";
import type { PageRequests } from "./page-requests.node.ts";
import type { PageTab } from "./page-tab.ts";
import type { WayBack } from "./way-back.ts";

/** The progress of a load at each of its steps. Chromium tells nothing in between. */
const STARTED = 0.1;
const ANSWERED = 0.4;
const READ = 0.7;

/** A page that hangs can keep the next load from beginning. */
const LONGEST_START_MS = 1500;

/** Where a page's addresses are longer, taken together, nobody can go back to them. */
const LONGEST_HISTORY = 5_000_000;

/** The next document may be there by the time this runs. */
const EMPTY_WARNING = "if (location.protocol === 'chrome-error:') document.documentElement.replaceChildren()";

interface Failure {
  readonly url: string;
  readonly code: number;
}

/**
 * Follows where a page is, and takes it elsewhere.
 *
 * The shown address is that of the document that is there, also while the next one is awaited: else a page could lead
 * to a site that never answers, and pass for that site. Only an address that the person wants to open is shown early.
 */
export class PageNavigation {
  readonly #target: PageTarget;
  readonly #requests: PageRequests;
  readonly #shownIn: Promise<PageTab>;
  #tab: PageTab | null = null;
  /** Where the document that is there came from, and its place in the history. */
  #document = { loader: "", url: "", title: "", givenTitle: "", canGoBack: false, canGoForward: false };
  /** The load that has begun and that no server has answered yet. `isWanted`: the person has asked for it. */
  #awaited: { readonly url: string; readonly loader: string; readonly isWanted: boolean } | null = null;
  /** The address that the app has loaded last. */
  #asked: string | null = null;
  /** The address that the app is loading, until Chromium has begun with it. */
  #wanted: string | null = null;
  /** Settled when Chromium has begun with what the app has last had it load, or has refused that. */
  #begun: PromiseWithResolvers<void> | null = null;
  /**
   * The address that the person was waiting for when the page crashed: Chromium forgets it, and would load the document
   * before again. An address that only the page wanted isn't loaded: the server would take that for the person's wish.
   */
  #lost: string | null = null;
  /** The load that has ended without a document, and when: a crash is told a little later. */
  #dropped = { url: "", isWanted: false, at: 0 };
  /**
   * The load that has failed last. The app hears of it when Chromium shows its own document in the page's place: that
   * may need a new process, and until then "back" would lead from the document before.
   */
  #broken: (Failure & { readonly loader: string }) | null = null;
  /** Set while Chromium shows its own document, which says why a page couldn't be loaded. */
  #failure: Failure | null = null;
  #progress = 1;
  /** A document has come since the last load ended. */
  #hasArrived = false;
  /** The page still begins with the empty document in which the engine opened it. */
  #beginsEmpty: boolean;
  readonly #wayBack: WayBack;
  /** When the page has last gone somewhere. */
  #movedAt = 0;
  /** The entry of the history to which the person has gone back or forward, until there is another document. */
  #heading: number | null = null;
  /** Hears where the app sends the page. No server is asked before it settles. */
  beforeLoad: (url: string) => Promise<void> = async () => {};

  constructor(target: PageTarget, requests: PageRequests, tab: Promise<PageTab>, wayBack: WayBack) {
    this.#target = target;
    this.#requests = requests;
    this.#shownIn = tab;
    this.#wayBack = wayBack;
    this.#beginsEmpty = target.isOwn;
    const { session, id: mainFrame } = target;
    session.post("Page.enable");
    session.post("Page.setLifecycleEventsEnabled", { enabled: true });

    session.on("Page.frameStartedNavigating", ({ frameId, url, loaderId, navigationType }) => {
      if (frameId !== mainFrame || /sameDocument/i.test(navigationType)) return;
      this.#begun?.resolve();
      // Nobody but the app can have sent an empty page anywhere.
      const isWanted = isSameAddress(url, this.#wanted) || (this.#beginsEmpty && this.#document.url === "");
      if (isWanted) this.#wanted = null;
      this.#awaited = { url, loader: loaderId, isWanted };
      this.#lost = null;
      this.#progress = STARTED;
      this.#tell();
    });
    session.on("Network.loadingFailed", ({ requestId, errorText, canceled }) => {
      if (this.#awaited?.loader === requestId) this.#failed(canceled ? "net::ERR_ABORTED" : errorText);
    });
    session.on("Page.frameNavigated", ({ frame, type }) => {
      if (frame.id !== mainFrame) return;
      this.#arrived(frame);
      if (type !== "BackForwardCacheRestore") return;
      // A page from the page cache was loaded before, and Chromium reports the end of that before the page is shown.
      this.#awaited = null;
      void this.#ended();
    });
    session.on("Page.lifecycleEvent", async ({ frameId, loaderId, name }) => {
      if (frameId !== mainFrame || name !== "DOMContentLoaded") return;
      if (this.#awaited?.loader === loaderId) {
        // The first document of a page isn't always announced.
        const tree = await session.send("Page.getFrameTree").catch(() => null);
        if (tree && this.#awaited?.loader === loaderId) this.#arrived(tree.frameTree.frame);
      }
      // Chromium's own document would be seen while the next one is awaited, and lets people go on to unsafe sites.
      if (this.#failure) session.send("Runtime.evaluate", { expression: EMPTY_WARNING }).catch(() => {});
      if (!this.#awaited) this.#progress = Math.max(this.#progress, READ);
      void this.look();
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      // The old document may still end while the next one is awaited, and so does the empty one of a new process.
      if (frameId === mainFrame && !this.#awaited) void this.#ended();
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== mainFrame) return;
      this.#hasMoved();
      this.#document = { ...this.#document, url };
      void this.look();
    });
    session.on("Inspector.targetCrashed", () => {
      const dropped = performance.now() - this.#dropped.at < 1000 ? this.#dropped : null;
      const { url, isWanted } = this.#awaited ?? dropped ?? { url: "", isWanted: false };
      if (isWanted) {
        this.#lost = url;
        this.#document = { ...this.#document, url, title: "" };
      }
      this.#awaited = null;
      this.#progress = 1;
      this.#tell();
    });
    target.onInfoChanged(() => void this.look());

    void tab.then((shownIn) => {
      this.#tab = shownIn;
      if (this.#awaited || this.#document.url) this.#tell();
      if (!this.#awaited) this.#tellFailure();
    });
  }

  /**
   * Settles when Chromium has begun with the last load. A moment before, it already passes no question on to the page,
   * which would seem to hang.
   */
  async untilBegun(): Promise<void> {
    if (this.#begun) await within(systemClock, LONGEST_START_MS, this.#begun.promise, () => {});
  }

  /** Whether the person has asked for the load that is awaited, or has ended without a document. */
  get isWanted(): boolean {
    return (this.#awaited ?? this.#dropped).isWanted;
  }

  /** Whether no document has come yet. */
  get isEmpty(): boolean {
    return ["", "about:blank"].includes(this.#document.url);
  }

  /** While a load isn't answered, Chromium passes no question on to the document that is still there. */
  get isWaiting(): boolean {
    return this.#awaited !== null;
  }

  /** The answer of a slow server isn't awaited: the tab's state tells how it goes. */
  async load(url: string): Promise<void> {
    this.#heading = null;
    this.#asked = this.#wanted = url;
    this.#target.browser.heldDocuments.end();
    await this.beforeLoad(url);
    const begun = Promise.withResolvers<void>();
    this.#begun = begun;
    this.#target.session
      .send("Page.navigate", { url, transitionType: "typed" })
      .then(
        ({ errorText, loaderId }) => {
          if (this.#wanted === url) this.#wanted = null;
          if (errorText && this.#awaited?.loader === loaderId) this.#failed(errorText);
        },
        (error: unknown) => {
          // Refused before it began: this is no address.
          if (error instanceof CdpError && error.kind === "refused") this.#tab?.refuse(url, "ERR_INVALID_URL");
        },
      )
      .finally(begun.resolve);
  }

  async reload(): Promise<void> {
    this.#heading = null;
    const { loader, url } = this.#document;
    // As long as there is no other document, Chromium would load the empty one in which the page begins.
    const missing = this.#lost ?? (url === "" ? this.#asked : null);
    if (missing) await this.load(missing);
    // To send a form again could order something again.
    else if (this.#requests.isAnswerToForm(loader)) await this.load(url);
    else {
      this.#begun = Promise.withResolvers();
      this.#target.session.post("Page.reload");
    }
  }

  stop(): void {
    this.#target.session.send("Page.stopLoading").then(
      // Chromium's own document, which would say that the load has failed, doesn't come any more.
      () => this.#isBroken && this.#giveUp(),
      // Refused when the next document is about to come.
      () => {},
    );
  }

  /** Ends the load that isn't answered yet: the page behind it may hang, and can then be asked again. */
  drop(): void {
    // The page can keep the person where they are without a word: then "back" begins from there again.
    if (!this.#awaited) this.#heading = null;
    // Chromium's own documents never hang, and loads behind them can't always be stopped.
    if (!this.#awaited || this.#isBroken || this.#failure || this.#document.url === "") return;
    const heading = this.#heading;
    this.stop();
    this.#giveUp();
    this.#heading = heading;
  }

  /** The person has stayed with the page that is there: Chromium says nothing more of the load. */
  abandon(): void {
    if (this.#awaited) this.#giveUp();
  }

  /** Gives the document that is there a title, for which Chromium knows none. */
  entitle(title: string): void {
    this.#document = { ...this.#document, title, givenTitle: title };
    this.#tell();
  }

  /** From now on the tab hears nothing of this page. */
  leaveTab(): void {
    this.#tab = null;
  }

  /** Goes back or forward in the history; beyond its ends nothing happens. */
  async go(direction: "back" | "forward"): Promise<void> {
    // Refused while the next document is about to come: nobody could say from where it would go.
    const history = await this.#lookAtHistory();
    if (!history) return this.#tellFailure();
    const { entries, currentIndex } = history;
    // Pressed again while a slow page is awaited, it leads on from there, or waits for that page anew.
    const awaited = entries.findIndex(({ id }) => id === this.#heading);
    const from = awaited < 0 ? currentIndex : awaited;
    const next =
      direction === "back"
        ? this.#wayBack.before({ entries, currentIndex: from }, this.#firstOf(history))
        : entries[from + 1];
    const entry = next ?? entries[awaited];
    // The app has hidden its message about the failed load for the page that was to come: it shows it again.
    if (!entry) return this.#tellFailure();
    this.#heading = entry.id;
    this.#wayBack.enter(entry.id);
    await this.#target.session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  async #lookAtHistory(): Promise<Protocol.Page.GetNavigationHistoryResponse | null> {
    const since = this.#movedAt;
    const history = await this.#target.session.send("Page.getNavigationHistory").catch(() => null);
    if (!history?.entries[history.currentIndex]) return null;
    this.#wayBack.follow(history, since);
    // Each further answer would hold up Chromium and the host.
    if (history.entries.reduce((length, { url }) => length + url.length, 0) > LONGEST_HISTORY)
      this.#target.session.send("Page.resetNavigationHistory").catch(() => {});
    return history;
  }

  #hasMoved(): void {
    this.#movedAt = performance.now();
    this.#heading = null;
  }

  /** Nobody wants to go back to the empty document in which a page begins. */
  #firstOf({ entries }: Protocol.Page.GetNavigationHistoryResponse): 0 | 1 {
    return this.#beginsEmpty && entries[0]!.url === "about:blank" ? 1 : 0;
  }

  #arrived({ loaderId, url, urlFragment, unreachableUrl }: Protocol.Page.Frame): void {
    this.#hasMoved();
    // The page may soon go on by itself.
    void this.#lookAtHistory();
    if (this.#awaited?.loader === loaderId) this.#awaited = null;
    // Chromium shows a document of its own where a page couldn't be loaded.
    this.#failure = unreachableUrl ? this.#broken : null;
    this.#document = {
      ...this.#document,
      loader: loaderId,
      url: unreachableUrl ?? url + (urlFragment ?? ""),
      title: "",
      givenTitle: "",
      // Chromium is yet to tell. If it seemed to have nothing before it, "back" would lead out of the tab.
      canGoBack: this.#document.url !== "",
    };
    if (!this.#awaited) this.#progress = this.#failure ? 1 : ANSWERED;
    this.#hasArrived = true;
    this.#tell();
    if (!this.#awaited) this.#tellFailure();
  }

  #failed(errorText: string): void {
    // It was stopped, or became a download.
    if (errorText === "net::ERR_ABORTED") this.#giveUp();
    else this.#broken = { ...this.#awaited!, code: loadErrorCode(errorText) };
  }

  get #isBroken(): boolean {
    return this.#awaited !== null && this.#awaited.loader === this.#broken?.loader;
  }

  /** The old document stays. */
  #giveUp(): void {
    this.#dropped = { ...this.#awaited!, at: performance.now() };
    this.#awaited = this.#heading = null;
    this.#progress = 1;
    this.#tell();
    this.#tellFailure();
  }

  async #ended(): Promise<void> {
    const isLoaded = this.#hasArrived && !this.#failure;
    this.#hasArrived = false;
    this.#progress = 1;
    await this.look();
    if (!isLoaded || this.#awaited) return;
    const { loader } = this.#document;
    // A page that another page has opened may have loaded before it has a tab.
    const { events } = await this.#shownIn;
    if (loader === this.#document.loader && this.#tab) events.onPageLoaded(this.#document.url);
  }

  /** Asks Chromium for the title and the place in the history; its answers come in the order of the questions. */
  async look(): Promise<void> {
    const history = await this.#lookAtHistory();
    if (!history) return;
    const entry = history.entries[history.currentIndex]!;
    const first = this.#firstOf(history);
    // Nothing was loaded yet.
    if (first === 1 && history.currentIndex === 0 && this.#document.url !== entry.url) return;
    if (first === 0) this.#beginsEmpty = false;
    else if (history.currentIndex === 1) this.#target.session.send("Page.resetNavigationHistory").catch(() => {});
    // The answer may still be about the document before.
    const isOld = entry.url !== this.#document.url && (this.#progress < 1 || this.#lost !== null);
    this.#document = {
      ...this.#document,
      url: this.#document.url || entry.url,
      title: isOld ? "" : entry.title || this.#document.givenTitle,
      ...(!isOld && {
        canGoBack: this.#wayBack.before(history, first) !== undefined,
        canGoForward: history.currentIndex < history.entries.length - 1,
      }),
    };
    this.#tell();
  }

  #tell(): void {
    const { url, title, canGoBack, canGoForward } = this.#document;
    const shown = (this.#awaited?.isWanted ? this.#awaited.url : this.#failure?.url) ?? url;
    this.#tab?.showState(
      new NavigationState({
        url: shown,
        title: shown === url && !this.#failure ? title : "",
        canGoBack,
        canGoForward,
        loading: this.#progress < 1,
        progress: this.#progress,
      }),
    );
  }

  #tellFailure(): void {
    if (this.#failure) this.#tab?.events.onLoadError(this.#failure.url, this.#failure.code);
  }
}

/** Chromium writes addresses in its own way. */
function isSameAddress(url: string, wanted: string | null): boolean {
  return wanted !== null && (url === wanted || url === URL.parse(wanted)?.href);
}
