import { isHung } from "../chromium/endless-scripts.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { FindInPage } from "../find/find-in-page.node.ts";
import { followPdfTitle } from "../pdf/pdf-title.node.ts";
import { PageSurface } from "../view/page-surface.node.ts";
import { holdAppLinks } from "./app-links.ts";
import { HostBridges } from "./host-bridges.node.ts";
import { HUNG_MS, HungPage } from "./hung-page.node.ts";
import { askForInsecureForms } from "./insecure-forms.node.ts";
import { followAppearing } from "./page-appearing.ts";
import { answerDialogs } from "./page-dialogs.node.ts";
import { PageFrames } from "./page-frames.node.ts";
import { PageFullscreen } from "./page-fullscreen.node.ts";
import { followHead } from "./page-head.node.ts";
import { PageHistory } from "./page-history.node.ts";
import { PageNavigation } from "./page-navigation.node.ts";
import { askForPermissions } from "./page-permissions.node.ts";
import { refusePrinting } from "./page-printing.ts";
import { PageQuestions } from "./page-questions.ts";
import { PageRequests } from "./page-requests.node.ts";
import type { PageTab } from "./page-tab.ts";
import { captureThumbnail } from "./page-thumbnail.node.ts";
import { AppliedSettings } from "./tab-settings.node.ts";
import { takeTurnsWithOthers } from "./take-turns.node.ts";

/**
 * A living page with everything that the engine does for it; each concern has a module of its own and is set up
 * here with the pieces that it needs, before the page's first script.
 */
export class TabPage {
  readonly target: PageTarget;
  /**
   * The tab that shows the page. A page that was opened by another one runs at once, but gets its tab only when
   * the app has made one: what has to be told or asked waits for it.
   */
  readonly tab: Promise<PageTab<TabPage>>;
  /** The page that has opened this one; null when the engine did. */
  readonly opener: TabPage | null;
  readonly requests: PageRequests;
  readonly frames: PageFrames;
  readonly navigation: PageNavigation;
  readonly #hang: HungPage;
  readonly find: FindInPage;
  readonly fullscreen: PageFullscreen;
  readonly surface: PageSurface;
  readonly questions: PageQuestions;
  readonly settings: AppliedSettings;
  readonly bridges: HostBridges;
  /** The window that was last opened from the page: its address, and when that was. */
  lastWindow = { url: "", at: 0 };
  readonly #tab = Promise.withResolvers<PageTab<TabPage>>();
  #isLeft = false;
  #isResting = false;

  constructor(target: PageTarget, opener: TabPage | null) {
    this.target = target;
    this.opener = opener;
    const tab = this.#tab.promise;
    const requests = new PageRequests(target);
    const frames = new PageFrames(target);
    const history = new PageHistory(target, () => surface.touchedAt);
    const navigation = new PageNavigation(target, requests, history, tab);
    const surface = new PageSurface(target, frames);
    const questions = new PageQuestions(() => surface.touchedAt);
    // The press that has opened a window counts for it, too.
    if (opener) surface.touchedAt = opener.surface.touchedAt;
    holdAppLinks(
      target,
      frames,
      () => void this.isPressed().then((isPressed) => isPressed && surface.refuse("otherApp")),
    );
    refusePrinting(frames, surface);
    followAppearing(frames, tab);
    followHead(target, frames, navigation, tab);
    takeTurnsWithOthers(target, frames);
    followPdfTitle(target, frames, navigation);
    answerDialogs(target, navigation, tab);
    askForPermissions(target, frames, questions, tab);
    askForInsecureForms(target, frames, navigation, questions, tab);
    this.tab = tab;
    this.requests = requests;
    this.frames = frames;
    this.navigation = navigation;
    this.surface = surface;
    this.questions = questions;
    this.#hang = new HungPage(target);
    this.find = new FindInPage(target, frames, tab);
    this.fullscreen = new PageFullscreen(target, frames, tab);
    this.settings = new AppliedSettings(target, frames, surface.size);
    this.bridges = new HostBridges(target, frames, tab);
    target.onSession((session) => {
      const opens = (url: string) => {
        this.lastWindow = { url, at: performance.now() };
      };
      session.on("Page.windowOpen", ({ url }) => opens(url));
      session.on("Page.frameRequestedNavigation", ({ url, disposition }) => {
        if (disposition === "newTab" || disposition === "newWindow") opens(url);
      });
      session.on("Inspector.targetCrashed", () => {
        if (session === target.session && !this.#hang.isEnding)
          void tab.then(({ id, engineEvents }) => engineEvents.onTabCrashed(id));
      });
    });
  }

  /** Whether a frame is the page's own, or was before it has gone elsewhere. */
  hasFrame(frameId: string): boolean {
    return frameId === this.target.id || this.frames.get(frameId) !== null || this.requests.lastOf(frameId) !== null;
  }

  /** Whether the person has just pressed something on the page: to scroll it doesn't count. */
  async isPressed(): Promise<boolean> {
    const { top } = this.frames;
    return top !== null && (await this.frames.ask(top, "navigator.userActivation.isActive")) === true;
  }

  /** Pauses whatever the page plays. */
  pausePlayers(): void {
    this.target.pausePlayers();
    // Of frames that share a process with the page Chromium doesn't tell which elements play.
    const pause = 'for (const player of document.querySelectorAll("audio, video")) player.pause()';
    for (const frame of this.frames.all) void this.frames.ask(frame, pause);
  }

  /** Has the page stand still until `resume`, once it is hidden. False when something of it would go on. */
  async rest(hidden: Promise<void>): Promise<boolean> {
    const { frames, navigation, target } = this;
    const { top } = frames;
    // Chromium would let the next document run, and go on to record what it was allowed to.
    if (!top || navigation.isWaiting || target.browser.allowedOrigins.has(top.origin)) return false;
    this.#isResting = true;
    // An endless script would go on, too.
    if (await isHung(target.session, HUNG_MS)) return false;
    // Chromium lets no page stand still that can be seen.
    await Promise.all([target.drawn, hidden]);
    if (navigation.isWaiting) return false;
    if (this.#isResting) target.session.post("Page.setWebLifecycleState", { state: "frozen" });
    return true;
  }

  resume(): void {
    this.#isResting = false;
    this.target.session.post("Page.setWebLifecycleState", { state: "active" });
  }

  /** To be awaited before the person's wish sends the page elsewhere. */
  async prepareToLeave(): Promise<void> {
    this.questions.startAnew();
    await this.navigation.untilBegun();
    await this.navigation.drop();
    // If a load still waits, the page behind it is empty or Chromium's own, and can't hang.
    if (!this.navigation.isWaiting) await this.#hang.free();
  }

  /** Takes the page elsewhere, as its person wishes. */
  send(go: (navigation: PageNavigation) => Promise<void>): Promise<void> {
    return this.#hang.send(() => go(this.navigation));
  }

  async captureThumbnail(bound: number): Promise<Uint8Array | null> {
    // The tab may have a picture from the last time, and that is better than an empty one.
    return this.surface.isEmpty ? null : captureThumbnail(this.target, bound);
  }

  showIn(tab: PageTab<TabPage>): void {
    this.#tab.resolve(tab);
  }

  /** Whether the page has left its tab, and is being closed. */
  get isLeft(): boolean {
    return this.#isLeft;
  }

  /** Closes the page while its tab goes on with another one. */
  leave(): void {
    this.#isLeft = true;
    this.navigation.leaveTab();
    void this.target.close();
  }
}
