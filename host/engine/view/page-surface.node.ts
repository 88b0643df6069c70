import type { Refusal } from "../../../src/platform/engine/view/view-messages.ts";
import { systemClock, within } from "../../../src/toolkit/clock.ts";
import type { CdpEvent, CdpSession } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "../page/page-frames.node.ts";
import { type AgentNews, readAgentNews } from "./agent-news.ts";
import { startClipboardAgent } from "./agents/clipboard-agent.injected.ts";
import { startDomAgent } from "./agents/dom-agent.injected.ts";
import { startDraftAgent } from "./agents/draft-agent.injected.ts";
import { type FieldAgent, startFieldAgent } from "./agents/field-agent.injected.ts";
import { startFilmAgent } from "./agents/film-agent.injected.ts";
import { startMouseAgent } from "./agents/mouse-agent.injected.ts";
import { type PickerAgent, startPickerAgent } from "./agents/picker-agent.injected.ts";
import { type SuggestionAgent, startSuggestionAgent } from "./agents/suggestion-agent.injected.ts";
import { startTouchAgent, type TouchAgent } from "./agents/touch-agent.injected.ts";

/** The size in CSS pixels and the pixel ratio in which pages are shown. */
export interface Viewport {
  readonly width: number;
  readonly height: number;
  readonly pixelRatio: number;
}

/** New pages, which no view shows yet, are laid out for the newest one. */
let newestViewport: Viewport = { width: 412, height: 780, pixelRatio: 1 };

/** The finest pixel ratio that is drawn: nobody sees more, and every picture would take longer. */
const FINEST_PIXELS = 3;
/** The least width at which sites show what they made for large screens. */
const DESKTOP_WIDTH = 980;

/** For how long a page that changes its size may still send pictures of the old one. */
const RESIZE_MS = 100;
/** The same for one whose zoom two fingers change. */
const PINCH_MS = 100;

/** What can be asked of the agents in each document. */
export interface PageAgents {
  readonly field: FieldAgent;
  readonly picker: PickerAgent;
  readonly touch: TouchAgent;
  readonly suggestion: SuggestionAgent;
}

/** The first one is used by the others. */
const agents = [
  ["dom", startDomAgent],
  ["field", startFieldAgent],
  ["picker", startPickerAgent],
  ["touch", startTouchAgent],
  ["suggestion", startSuggestionAgent],
  ["mouse", startMouseAgent],
  ["clipboard", startClipboardAgent],
  ["film", startFilmAgent],
  ["draft", startDraftAgent],
] as const;

/** A document that doesn't say for so long whether it holds a draft is taken to hold one. */
const DRAFT_MS = 500;

/** A refusal concerns the press before it, if that isn't longer ago. */
const PRESSED_MS = 5000;

export interface SurfaceListener {
  news(news: AgentNews, frame: PageFrame): void;
  fileChooser(event: CdpEvent<"Page.fileChooserOpened">, session: CdpSession): void;
  refused(refusal: Refusal): void;
  /** Documents of the page have gone. */
  gone(): void;
}

/**
 * What a person does with a page, seen from the page's side: an agent in each of its documents tells what the
 * pictures don't show, and does what Chromium's own input can't.
 */
export class PageSurface {
  readonly target: PageTarget;
  /** The newest picture, ready to be sent: it stands in until the page has drawn itself again. */
  lastPicture: Uint8Array | null = null;
  /** When the person has last touched the page, by its host's clock. */
  touchedAt = Number.NEGATIVE_INFINITY;
  /** When the person has last done anything with the page, and when a film was last seen playing there. */
  movedAt = Number.NEGATIVE_INFINITY;
  #filmAt = Number.NEGATIVE_INFINITY;
  /** The last thing that the person wanted of the page is that it closes. */
  isCloseAsked = false;
  /**
   * The time of the press after which the page was last refused something, and a refusal that no view could show yet.
   */
  #refusedAt = Number.NEGATIVE_INFINITY;
  #refusal: Refusal | null = null;
  readonly #frames: PageFrames;
  /** The documents in which the person has written something. */
  readonly #written = new WeakSet<PageFrame>();
  #listener: SurfaceListener | null = null;
  #viewport = newestViewport;
  #isDesktop = false;
  #isPdf = false;
  #hasDocument = false;
  /** A page that another one has opened begins with the zoom that would fit it into Chromium's own window. */
  #isZoomForeign = false;
  /** The document that is there has been drawn in the wanted size. */
  #isSizeRight = false;
  /** Whether this size has been sent twice, and the wait for that. */
  #isSizeRepeated = false;
  #repeatSize: ReturnType<typeof setTimeout> | undefined;
  /** How far the page is zoomed in, or out to fit. */
  #zoom = 1;
  #pinchedAt = Number.NEGATIVE_INFINITY;

  constructor(target: PageTarget, frames: PageFrames) {
    this.target = target;
    this.#frames = frames;
    for (const [name, start] of agents) {
      frames.addAgent(name, start, (text, frame) => {
        const news = readAgentNews(text);
        if (news?.type === "begin" && frame.parentId === null) void this.#showWhole();
        if (news?.type === "film") this.#filmAt = performance.now();
        else if (news?.type === "written") this.#written.add(frame);
        else if (news) this.#listener?.news(news, frame);
      });
    }
    frames.onGone = () => this.#listener?.gone();
    this.#applyViewport();
    // A Chromium that has just started doesn't know the person's screen yet.
    void this.#applyScreen();
    let origin = "";
    target.session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== target.id) return;
      if (!this.#hasDocument) this.#isZoomForeign = !target.isOwn;
      this.#isSizeRight = false;
      // A page that empties itself is no new one.
      this.#hasDocument ||= frame.url !== "about:blank";
      if (frame.securityOrigin !== origin) {
        // The last picture of another site must not stand in for this one.
        this.lastPicture = null;
        origin = frame.securityOrigin;
      }
      const isPdf = frame.mimeType === "application/pdf";
      if (isPdf === this.#isPdf) return;
      this.#isPdf = isPdf;
      this.#applyViewport();
    });
    target.onSession((session) => {
      session.post("Emulation.setTouchEmulationEnabled", { enabled: true, maxTouchPoints: 5 });
      session.post("Page.setInterceptFileChooserDialog", { enabled: true });
      session.on("Page.fileChooserOpened", (event) => this.#listener?.fileChooser(event, session));
    });
  }

  /** Whether the page is still the white one with which the engine opens it: nobody wants to see that. */
  get isEmpty(): boolean {
    const isBlank = () => this.#frames.get(this.target.id)?.url === "about:blank";
    return this.target.openerId === null && !this.#hasDocument && isBlank();
  }

  /** To be called before a press or a key reaches the page. */
  touch(): void {
    this.touchedAt = performance.now();
    const { heldDocuments } = this.target.browser;
    // Chromium would hand over whole uploads, and whatever a page without encryption sends needs no question.
    if (this.#frames.top?.origin.startsWith("http:")) heldDocuments.end(this.target.id);
    else heldDocuments.begin(this.target.id);
  }

  /** When the person has last moved the page, or could last see a film there. */
  get watchedAt(): number {
    return Math.max(this.movedAt, this.#filmAt);
  }

  /** Whether the page holds something that the person has written there and that would be lost with it. */
  async hasDraft(): Promise<boolean> {
    const written = [...this.#frames.all].filter((frame) => this.#written.has(frame));
    const answers = written.map((frame) =>
      within(systemClock, DRAFT_MS, this.#frames.ask(frame, "draft.hasDraft()"), () => true),
    );
    return (await Promise.all(answers)).includes(true);
  }

  /** Says once after each press what the page can't have here: a button for it would seem to do nothing. */
  refuse(refusal: Refusal): void {
    if (this.touchedAt === this.#refusedAt || performance.now() - this.touchedAt > PRESSED_MS) return;
    this.#refusedAt = this.touchedAt;
    if (this.#listener) this.#listener.refused(refusal);
    else this.#refusal = refusal;
  }

  /** How many of the page's pixels one of the view's is. */
  get scale(): number {
    return this.#isDesktop ? Math.max(DESKTOP_WIDTH / this.#viewport.width, 1) : 1;
  }

  /** Chromium counts the places of touches in the pixels of the page as it is zoomed now. */
  get inputScale(): number {
    return this.scale / this.#zoom;
  }

  /** Asks the page for its zoom while two fingers change it: the pictures would tell it too late. */
  async lookAtZoom(): Promise<void> {
    const frame = this.#frames.get(this.target.id);
    const zoom = frame && (await this.#frames.ask(frame, "visualViewport.scale"));
    if (typeof zoom === "number" && zoom > 0) this.#zoom = zoom;
    this.#pinchedAt = performance.now();
  }

  get pixelRatio(): number {
    return this.#viewport.pixelRatio;
  }

  /** Shows the page in this size. Settles when Chromium's screen has the size, too. */
  async setViewport({ width, height, pixelRatio }: Viewport): Promise<void> {
    const isSame = this.#viewport.width === width && this.#viewport.height === height;
    this.#viewport = newestViewport = { width, height, pixelRatio };
    if (!isSame) this.#applyViewport();
    await this.#applyScreen();
  }

  /** Lays the page out for a large screen and shows it smaller. */
  setDesktop(on: boolean): void {
    if (on === this.#isDesktop) return;
    this.#isDesktop = on;
    this.#applyViewport();
    void this.#applyScreen();
  }

  /**
   * Checks the size of each picture: a page that has begun unseen may be drawn in the size of Chromium's own window,
   * and is then told its size again. The zoom comes with the picture, since a busy page answers no questions. Answers
   * whether the size is right.
   */
  pictureCame(width: number, height: number, zoom: number): boolean {
    if (performance.now() - this.#pinchedAt > PINCH_MS) this.#zoom = zoom;
    clearTimeout(this.#repeatSize);
    const { width: wanted, height: wantedHeight } = this.#viewport;
    const isRight = Math.abs(width - wanted * this.scale) < 2 && Math.abs(height - wantedHeight * this.scale) < 2;
    this.#isSizeRight = isRight;
    void this.#showWhole();
    if (isRight || this.#isSizeRepeated) return isRight;
    this.#repeatSize = setTimeout(() => {
      // Chromium ignores values that it knows already.
      this.#sendSize(-1);
      this.#sendSize();
      this.#isSizeRepeated = true;
    }, RESIZE_MS);
    return false;
  }

  /**
   * Zooms a page out as far as it goes, unless it says itself how large it wants to be. Its first picture may come before
   * its agents, or after them.
   */
  async #showWhole(): Promise<void> {
    const { top } = this.#frames;
    if (!this.#isZoomForeign || !this.#isSizeRight || !top) return;
    this.#isZoomForeign = false;
    const isOld = await this.#frames.ask(top, `document.querySelector("meta[name=viewport i]") === null`);
    if (isOld) this.target.session.post("Emulation.setPageScaleFactor", { pageScaleFactor: 0.1 });
  }

  #applyViewport(): void {
    clearTimeout(this.#repeatSize);
    this.#isSizeRepeated = false;
    this.#sendSize();
  }

  #sendSize(change = 0): void {
    const { width, height } = this.#viewport;
    const isUpright = height >= width;
    this.target.session.post("Emulation.setDeviceMetricsOverride", {
      width: Math.round(width * this.scale) + change,
      height: Math.round(height * this.scale),
      deviceScaleFactor: 0,
      // Desktop sites are zoomed with two fingers, too. Chromium's own reader of PDF documents doesn't know phones.
      mobile: !this.#isPdf,
      ...(!this.#isDesktop && {
        screenOrientation: { type: isUpright ? "portraitPrimary" : "landscapePrimary", angle: isUpright ? 0 : 90 },
      }),
    });
  }

  /**
   * Gives Chromium's screen, which all pages share, the size and pixel ratio of the page in front. Only the screen's
   * pixel ratio makes pictures finer, and frames of other sites see the screen's size.
   */
  async #applyScreen(): Promise<void> {
    try {
      await this.#changeScreen();
    } catch {
      // The page has gone, and the next one does it.
    }
  }

  async #changeScreen(): Promise<void> {
    const { session } = this.target;
    const devicePixelRatio = Math.min(Math.max(this.#viewport.pixelRatio, 1), FINEST_PIXELS);
    const width = Math.round(this.#viewport.width * this.scale);
    const height = Math.round(this.#viewport.height * this.scale);
    const { screenInfos } = await session.send("Emulation.getScreenInfos");
    for (const { id: screenId, devicePixelRatio: current, ...size } of screenInfos) {
      const isSame = Math.abs(current - devicePixelRatio) < 0.01 && size.width === width && size.height === height;
      if (isSame) continue;
      await session.send("Emulation.updateScreen", {
        screenId,
        devicePixelRatio,
        // Chromium rounds up: a part of a pixel would become a whole one.
        width: Math.floor(width * devicePixelRatio),
        height: Math.floor(height * devicePixelRatio),
      });
    }
  }

  /** Only one listens at a time: the view that shows the page. */
  listen(listener: SurfaceListener): () => void {
    this.#listener = listener;
    if (this.#refusal) listener.refused(this.#refusal);
    this.#refusal = null;
    return () => {
      if (this.#listener === listener) this.#listener = null;
    };
  }

  /** Asks an agent of a document; the page takes it for something that the person does. Null when it has gone. */
  ask: AskAgent = (frame, agent, method, ...args) => {
    const expression = `${agent}.${String(method)}(...${JSON.stringify(args)})`;
    return this.#frames.ask(frame, expression, true) as Promise<never>;
  };
}

export type AskAgent = <A extends keyof PageAgents, M extends keyof PageAgents[A]>(
  frame: PageFrame,
  agent: A,
  method: M,
  ...args: PageAgents[A][M] extends (...args: infer Args) => unknown ? Args : never
) => Promise<(PageAgents[A][M] extends (...args: never[]) => infer Result ? Result : never) | null>;
