import type { Protocol } from "devtools-protocol";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrames } from "../page/page-frames.node.ts";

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

/** How large a page is laid out and drawn, and how far it is zoomed. */
export class PageSize {
  readonly #target: PageTarget;
  readonly #frames: PageFrames;
  #viewport = newestViewport;
  #isDesktop = false;
  #isPdf = false;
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
  /** Called when the page is laid out anew in a view that keeps its size. */
  onNewLayout: () => void = () => {};

  constructor(target: PageTarget, frames: PageFrames) {
    this.#target = target;
    this.#frames = frames;
    this.#applyViewport();
    // A Chromium that has just started doesn't know the person's screen yet.
    void this.#applyScreen();
  }

  /** The page shows another document; `isFirst` tells that it has had none so far. */
  startDocument({ mimeType }: Protocol.Page.Frame, isFirst: boolean): void {
    if (isFirst) this.#isZoomForeign = !this.#target.isOwn;
    this.#isSizeRight = false;
    const isPdf = mimeType === "application/pdf";
    if (isPdf === this.#isPdf) return;
    this.#isPdf = isPdf;
    this.#applyViewport();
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
    const frame = this.#frames.get(this.#target.id);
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
    this.onNewLayout();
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
    void this.showWhole();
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
  async showWhole(): Promise<void> {
    const { top } = this.#frames;
    if (!this.#isZoomForeign || !this.#isSizeRight || !top) return;
    this.#isZoomForeign = false;
    const isOld = await this.#frames.ask(top, `document.querySelector("meta[name=viewport i]") === null`);
    if (isOld) this.#target.session.post("Emulation.setPageScaleFactor", { pageScaleFactor: 0.1 });
  }

  #applyViewport(): void {
    clearTimeout(this.#repeatSize);
    this.#isSizeRepeated = false;
    this.#sendSize();
  }

  #sendSize(change = 0): void {
    const { width, height } = this.#viewport;
    const isUpright = height >= width;
    this.#target.session.post("Emulation.setDeviceMetricsOverride", {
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
    const { session } = this.#target;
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
}
