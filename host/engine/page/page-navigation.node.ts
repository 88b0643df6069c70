import type { Protocol } from "devtools-protocol";
import { NavigationState } from "../../../src/platform/engine/engine-messages.ts";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import { CdpError } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { loadErrorCode } from "./load-errors.ts";
import type { PageHistory } from "./page-history.node.ts";
import type { PageRequests } from "./page-requests.node.ts";
import type { PageTab } from "./page-tab.ts";

/** The progress of a load at each of its steps. Chromium tells nothing in between. */
const STARTED = 0.1;
const ANSWERED = 0.4;
const READ = 0.7;

/** A page that hangs can keep the next load from beginning. */
const LONGEST_START_MS = 1500;

/** Chromium doesn't always say that nothing comes of an answer. */
const LONGEST_ARRIVAL_MS = 3000;

/** The next document may be there by the time this runs. */
const EMPTY_WARNING = "if (location.protocol === 'chrome-error:') document.documentElement.replaceChildren()";

/**
 * A load that Chromium has begun. It is forgotten when its document is there.
 *
 * - begun: its document is yet to come.
 * - failed: Chromium is about to show its own document in the page's place.
 * - dropped: it was stopped, or has become a download. The old document stays.
 */
interface Load {
  readonly url: string;
  readonly loader: string;
  /** The person has asked for it. */
  readonly isWanted: boolean;
  step: "begun" | "failed" | "dropped";
  droppedAt: number;
}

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
  readonly #history: PageHistory;
  readonly #shownIn: Promise<PageTab>;
  #tab: PageTab | null = null;
  /** What the app has had Chromium load, until Chromium begins with it. The promise settles then, or when it is refused. */
  #asked: (PromiseWithResolvers<void> & { readonly url: string }) | null = null;
  /** The load that Chromium has begun last. */
  #load: Load | null = null;
  /**
   * The last failure. The app hears of it when Chromium shows its own document: that may need a new process, and until
   * then "back" would lead from the document before. Meanwhile the next load may begin.
   */
  #failure: Failure | null = null;
  /** What is there. `isNew`: the app is yet to hear that it has loaded. `failure`: it is Chromium's own document. */
  #document = { loader: "", url: "", title: "", givenTitle: "", isNew: false, failure: null as Failure | null };
  /** A server has answered with a document, which isn't there yet. Settles when it is, or when it won't come. */
  #arriving: PromiseWithResolvers<void> | null = null;
  #place = { canGoBack: false, canGoForward: false };
  #progress = 1;
  /** Hears where the app sends the page. No server is asked before it settles. */
  beforeLoad: (url: string) => Promise<void> = async () => {};

  constructor(target: PageTarget, requests: PageRequests, history: PageHistory, tab: Promise<PageTab>) {
    this.#target = target;
    this.#requests = requests;
    this.#history = history;
    this.#shownIn = tab;
    const { session, id: mainFrame } = target;
    session.post("Page.enable");
    session.post("Page.setLifecycleEventsEnabled", { enabled: true });

    session.on("Page.frameStartedNavigating", ({ frameId, url, loaderId, navigationType }) => {
      if (frameId !== mainFrame || /sameDocument/i.test(navigationType)) return;
      this.#asked?.resolve();
      const asked = this.#asked?.url ?? "";
      // Chromium writes addresses in its own way. Nobody but the app can have sent an empty page anywhere.
      const isWanted = [asked, URL.parse(asked)?.href].includes(url) || (target.isOwn && this.#document.url === "");
      if (isWanted) this.#asked = null;
      this.#load = { url, loader: loaderId, isWanted, step: "begun", droppedAt: 0 };
      this.#progress = STARTED;
      this.#tell();
    });
    session.on("Network.responseReceived", ({ requestId }) => {
      if (requestId === this.#awaited?.loader) this.#arriving ??= Promise.withResolvers();
    });
    session.on("Network.loadingFailed", ({ requestId, errorText, canceled }) => {
      this.#failed(requestId, canceled ? "net::ERR_ABORTED" : errorText);
    });
    session.on("Page.frameNavigated", ({ frame, type }) => {
      if (frame.id !== mainFrame) return;
      this.#arrived(frame);
      if (type !== "BackForwardCacheRestore") return;
      // A page from the page cache was loaded before, and Chromium reports the end of that before the page is shown.
      this.#load = null;
      void this.#ended();
    });
    session.on("Page.lifecycleEvent", async ({ frameId, loaderId, name }) => {
      if (frameId !== mainFrame || name !== "DOMContentLoaded") return;
      if (this.#awaited?.loader === loaderId) {
        // The first document of a page isn't always announced.
        const tree = await session.send("Page.getFrameTree").catch(() => null);
        if (tree && this.#load?.loader === loaderId) this.#arrived(tree.frameTree.frame);
      }
      // Chromium's own document would be seen while the next one is awaited, and lets people go on to unsafe sites.
      if (this.#document.failure) session.send("Runtime.evaluate", { expression: EMPTY_WARNING }).catch(() => {});
      if (!this.isWaiting) this.#progress = Math.max(this.#progress, READ);
      void this.look();
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      // The old document may still end while the next one is awaited, and so does the empty one of a new process.
      if (frameId === mainFrame && !this.isWaiting) void this.#ended();
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== mainFrame) return;
      this.#history.hasMoved();
      this.#document.url = url;
      void this.look();
    });
    session.on("Inspector.targetCrashed", () => {
      const load = this.#load;
      // Chromium drops the load first, and tells of the crash a little later. What only the page wanted isn't loaded again
      // after it: the server would take that for the person's wish.
      if (load?.isWanted && (this.isWaiting || performance.now() - load.droppedAt < 1000))
        this.#document = { ...this.#document, loader: "", url: load.url, title: "", failure: null };
      this.#load = null;
      this.#endArrival();
      this.#progress = 1;
      this.#tell();
    });
    target.onInfoChanged(() => void this.look());

    void tab.then((shownIn) => {
      this.#tab = shownIn;
      if (this.isWaiting || this.#document.url) this.#tell();
      this.#tellFailure();
    });
  }

  /**
   * Settles when Chromium has begun with the last load. A moment before, it already passes no question on to the page,
   * which would seem to hang.
   */
  async untilBegun(): Promise<void> {
    if (this.#asked) await within(systemClock, LONGEST_START_MS, this.#asked.promise, () => {});
  }

  /**
   * Settles when no document is about to take the place of the one that is there. Chromium would already give what is
   * written to the next one's process, and that takes no input any more when text comes before the document.
   */
  async untilArrived(): Promise<void> {
    if (this.#arriving) await within(systemClock, LONGEST_ARRIVAL_MS, this.#arriving.promise, () => this.#endArrival());
  }

  /** Whether the person has asked for the load that is awaited, or has ended without a document. */
  get isWanted(): boolean {
    return this.#load?.isWanted ?? false;
  }

  /** Whether no document has come yet. */
  get isEmpty(): boolean {
    return ["", "about:blank"].includes(this.#document.url);
  }

  /** While a load isn't answered, Chromium passes no question on to the document that is still there. */
  get isWaiting(): boolean {
    return this.#awaited !== null;
  }

  /** The load after which another document comes, be it Chromium's own. */
  get #awaited(): Load | null {
    return this.#load?.step === "dropped" ? null : this.#load;
  }

  /** The answer of a slow server isn't awaited: the tab's state tells how it goes. */
  async load(url: string): Promise<void> {
    await this.beforeLoad(url);
    const asked = this.#ask(url);
    this.#target.session
      .send("Page.navigate", { url, transitionType: "typed" })
      .then(
        ({ errorText, loaderId }) => {
          if (this.#asked === asked) this.#asked = null;
          this.#failed(loaderId, errorText);
        },
        (error: unknown) => {
          // Refused before it began: this is no address.
          if (error instanceof CdpError && error.kind === "refused") this.#tab?.refuse(url, "ERR_INVALID_URL");
        },
      )
      .finally(asked.resolve);
  }

  async reload(): Promise<void> {
    const { loader, url } = this.#document;
    // Without a document, Chromium would load the one before again, or the empty one in which the page begins.
    const address = url || this.#asked?.url || (this.#load?.isWanted && this.#load.url);
    // To send a form again could order something again.
    if (address && (loader === "" || this.#requests.isAnswerToForm(loader))) await this.load(address);
    else {
      this.#ask("");
      this.#target.session.post("Page.reload");
    }
  }

  stop(): void {
    void this.#stop();
  }

  /**
   * Ends the load that isn't answered yet: the page behind it may hang, and can then be asked again. An answered one is
   * awaited, since Chromium takes nobody elsewhere until its document is there.
   */
  async drop(): Promise<void> {
    // The page can keep the person where they are without a word: then "back" begins from there again.
    if (!this.isWaiting) this.#history.stay();
    const load = this.#load;
    if (load?.step !== "begun") return;
    // Chromium's own documents never hang, and loads behind them can't always be stopped.
    const isOwn = this.#document.failure || this.#document.url === "";
    if (isOwn || !(await this.#stop())) await this.untilArrived();
    else if (load === this.#load) this.#giveUp();
  }

  /** The person has stayed with the page that is there: Chromium says nothing more of the load. */
  abandon(): void {
    if (this.isWaiting) this.#giveUp();
  }

  /** Gives the document that is there a title, for which Chromium knows none. */
  entitle(title: string): void {
    this.#document.title = this.#document.givenTitle = title;
    this.#tell();
  }

  /** From now on the tab hears nothing of this page. */
  leaveTab(): void {
    this.#tab = null;
  }

  /** Goes back or forward in the history; beyond its ends nothing happens. */
  async go(direction: "back" | "forward"): Promise<void> {
    this.#target.browser.heldRequests.end();
    // The app has hidden its message about the failed load for the page that was to come: it shows it again.
    if (!(await this.#history.go(direction))) this.#tellFailure();
  }

  #ask(url: string): PromiseWithResolvers<void> {
    this.#target.browser.heldRequests.end();
    this.#history.stay();
    this.#asked = { url, ...Promise.withResolvers<void>() };
    return this.#asked;
  }

  /** False when the next document is about to come: then Chromium stops nothing any more. */
  async #stop(): Promise<boolean> {
    try {
      await this.#target.session.send("Page.stopLoading");
    } catch {
      return false;
    }
    // Chromium's own document, which would say that the load has failed, doesn't come any more.
    if (this.#load?.step === "failed") this.#giveUp();
    return true;
  }

  #endArrival(): void {
    this.#arriving?.resolve();
    this.#arriving = null;
  }

  #arrived({ loaderId, url, urlFragment, unreachableUrl }: Protocol.Page.Frame): void {
    this.#endArrival();
    this.#history.hasMoved();
    // The page may soon go on by itself.
    void this.#history.look();
    if (this.#load?.loader === loaderId) this.#load = null;
    // Chromium is yet to tell. If there seemed to be nothing before the document, "back" would lead out of the tab.
    this.#place = { ...this.#place, canGoBack: this.#document.url !== "" };
    // Chromium shows a document of its own where a page couldn't be loaded.
    const failure = unreachableUrl ? this.#failure : null;
    const address = unreachableUrl ?? url + (urlFragment ?? "");
    this.#document = { loader: loaderId, url: address, title: "", givenTitle: "", isNew: !failure, failure };
    if (!this.isWaiting) this.#progress = failure ? 1 : ANSWERED;
    this.#tell();
    this.#tellFailure();
  }

  #failed(loader: string | undefined, errorText: string | undefined): void {
    const load = this.#awaited;
    if (!errorText || !load || load.loader !== loader) return;
    // It was stopped, or became a download.
    if (errorText === "net::ERR_ABORTED") this.#giveUp();
    else {
      load.step = "failed";
      this.#failure = { url: load.url, code: loadErrorCode(errorText) };
    }
  }

  /** The old document stays. */
  #giveUp(): void {
    Object.assign(this.#load!, { step: "dropped", droppedAt: performance.now() });
    this.#endArrival();
    this.#progress = 1;
    this.#tell();
    this.#tellFailure();
  }

  async #ended(): Promise<void> {
    const document = this.#document;
    const { isNew } = document;
    document.isNew = false;
    this.#progress = 1;
    await this.look();
    if (!isNew || this.isWaiting) return;
    // A page that another page has opened may have loaded before it has a tab.
    await this.#shownIn;
    if (document === this.#document) this.#tab?.events.onPageLoaded(document.url);
  }

  /** Asks Chromium for the title and the place in the history; its answers come in the order of the questions. */
  async look(): Promise<void> {
    const history = await this.#history.look();
    if (!history) return;
    const { url, title } = history.entries[history.currentIndex]!;
    const document = this.#document;
    document.url ||= url;
    // The answer may still be about the document before.
    if (url !== document.url && (this.#progress < 1 || document.loader === "")) return;
    this.#place = { canGoBack: history.canGoBack, canGoForward: history.canGoForward };
    document.title = title || document.givenTitle;
    this.#tell();
  }

  #tell(): void {
    const { url, title, failure } = this.#document;
    const shown = (this.#awaited?.isWanted ? this.#awaited.url : failure?.url) ?? url;
    this.#tab?.showState(
      new NavigationState({
        ...this.#place,
        url: shown,
        title: shown === url && !failure ? title : "",
        loading: this.#progress < 1,
        progress: this.#progress,
      }),
    );
  }

  #tellFailure(): void {
    const { failure } = this.#document;
    if (failure && !this.isWaiting) this.#tab?.events.onLoadError(failure.url, failure.code);
  }
}
