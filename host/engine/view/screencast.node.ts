import { encodeViewMessage, PICTURE_HEAD, writePictureHead } from "../../../src/platform/engine/view/view-messages.ts";
import type { FrameSocket } from "../../../src/platform/frame-socket.ts";
import { CdpError, type CdpEvent } from "../chromium/cdp-connection.node.ts";
import type { Viewport } from "./page-size.node.ts";
import type { PageSurface } from "./page-surface.node.ts";

/** How many pictures may be on their way to the app, and as many more inside Chromium. */
const PICTURES_UNDER_WAY = 3;
/** Pictures that follow each other within this time belong to one movement; after it the page rests. */
const MOVEMENT_MS = 200;
/** How many pictures tell how fast a movement is; slower ones than this make it jerk. */
const PICTURES_MEASURED = 5;
const SLOW_MS = 40;
/** Pictures may become coarser only this soon after the person has moved the page, or a film has played. */
const MOVED_MS = 300;
/** After this time without either they are sharp again, even if something still moves. */
const STILL_MS = 1000;
/** How long a document has for its first picture before Chromium is asked again. Most are drawn by then. */
const FIRST_PICTURE_MS = 200;
const LAST_TRY_MS = 10_000;
/** How much room the last pictures of all pages may take: enough for dozens of photos, or hundreds of texts. */
const KEPT_BYTES = 32 * 1024 * 1024;
/** Text stays clean at this quality; more only costs time. */
const QUALITY = 85;

interface PictureLimits {
  readonly maxWidth?: number;
  readonly maxHeight?: number;
}

/**
 * Sends the pictures of the shown page.
 *
 * While the app's page hasn't taken the last few, Chromium gets no word to go on, and then it sends only the newest:
 * nothing piles up, whoever is slow. A page that doesn't change sends nothing.
 */
export class Screencast {
  readonly #frames: FrameSocket;
  #view: (Viewport & { readonly visible: boolean }) | null = null;
  #surface: PageSurface | null = null;
  /** The other pages that have a picture, in the order in which they were left. */
  readonly #left = new Set<PageSurface>();
  #stop: (() => void) | null = null;
  #running: PictureLimits = {};
  /** Stands for the last time that Chromium was told to begin. Whatever belongs to an earlier time gives up. */
  #beginning: object | null = null;
  /** The earliest time at which a picture can have been taken since then, by the machine's steady clock, in seconds. */
  #begunAt = 0;
  /** When the newest picture that was shown had been taken, by the same clock: Chromium hands some over too late. */
  #shownAt = 0;
  #isCoarse = false;
  #lastPictureAt = 0;
  /** Where the page was scrolled to, and how large it was, in its last picture; "" before the first one. */
  #place = "";
  readonly #gaps: number[] = [];
  #rest: ReturnType<typeof setTimeout> | undefined;
  /** Runs while the first picture of a document is awaited. */
  #missing: ReturnType<typeof setTimeout> | undefined;
  #lastNumber = 0;
  /** The pictures that the app's page hasn't taken yet. */
  readonly #underWay = new Set<number>();
  /** Lets Chromium go on, once the app's page has taken more. */
  readonly #held: (() => void)[] = [];

  constructor(frames: FrameSocket) {
    this.#frames = frames;
  }

  setView(view: Viewport & { readonly visible: boolean }): void {
    const before = this.#view;
    this.#view = view;
    this.#update();
    const isSame = before?.width === view.width && before.height === view.height;
    if (this.#stop && this.#surface && !isSame) this.#awaitPicture(this.#surface);
  }

  show(surface: PageSurface | null): void {
    this.#stop?.();
    if (this.#surface) this.#left.add(this.#surface);
    if (surface) this.#left.delete(surface);
    this.#forgetPictures();
    this.#surface = surface;
    this.#place = "";
    this.#update();
  }

  taken(picture: number): void {
    if (this.#underWay.delete(picture)) this.#held.shift()?.();
  }

  /** Without its last picture a page that nobody has looked at for long is there a moment later. */
  #forgetPictures(): void {
    let room = KEPT_BYTES;
    for (const surface of [...this.#left].reverse()) {
      room -= surface.lastPicture?.length ?? 0;
      if (room < 0) surface.lastPicture = null;
      if (!surface.lastPicture || surface.target.session.ended) this.#left.delete(surface);
    }
  }

  #update(): void {
    const surface = this.#surface;
    if (this.#view?.visible) surface?.size.setViewport(this.#view);
    const isWanted = surface !== null && this.#view?.visible === true;
    if (isWanted && !this.#stop) this.#start(surface);
    else if (!isWanted) this.#stop?.();
  }

  #start(surface: PageSurface): void {
    const { session } = surface.target;
    // The view that got the last pictures may have gone without saying that it has taken them.
    this.#underWay.clear();
    this.#held.length = 0;
    // The page needs a moment for its first new picture.
    if (surface.lastPicture) this.#send(surface.lastPicture, surface);
    const endListening = [
      session.on("Page.screencastFrame", (frame) => {
        this.#take(frame, surface);
        this.#followScroll(frame, surface);
        this.#followPace(surface);
      }),
      session.on("Page.frameNavigated", ({ frame }) => {
        if (frame.id !== surface.target.id) return;
        // Else a late picture of the last site would stand for this one.
        if (!surface.lastPicture) void this.#begin(surface);
        this.#awaitPicture(surface);
      }),
    ];
    this.#running = this.#limits(surface);
    surface.size.onNewLayout = () => this.#awaitPicture(surface);
    const stop = () => {
      surface.size.onNewLayout = () => {};
      this.#stop = null;
      this.#beginning = null;
      clearTimeout(this.#rest);
      clearTimeout(this.#missing);
      for (const end of endListening) end();
      session.post("Page.stopScreencast");
    };
    this.#stop = stop;
    void this.#begin(surface);
    this.#awaitPicture(surface);
  }

  /**
   * Has Chromium begin anew. It may still be busy with a picture of the last document, so only those count that it
   * takes after it has stopped.
   */
  async #begin(surface: PageSurface): Promise<void> {
    const { session } = surface.target;
    const beginning = {};
    this.#beginning = beginning;
    this.#begunAt = Number.POSITIVE_INFINITY;
    try {
      await session.send("Page.stopScreencast");
      if (this.#beginning !== beginning) return;
      this.#begunAt = Number(process.hrtime.bigint()) / 1e9;
      const options = { format: "jpeg", quality: QUALITY, maxFramesInFlight: PICTURES_UNDER_WAY } as const;
      await session.send("Page.startScreencast", { ...options, ...this.#running, sendLastFrame: true });
    } catch (error) {
      // A page can't be drawn for a moment while it moves to another process.
      const isTooEarly = error instanceof CdpError && error.kind === "refused";
      if (isTooEarly) setTimeout(() => this.#beginning === beginning && this.#begin(surface), 50);
    }
  }

  /**
   * Chromium may forget to send pictures of a page that has moved to another process meanwhile, or has another size: it
   * is told again. And what another site has drawn isn't left under the address of a page that takes its time.
   */
  #awaitPicture(surface: PageSurface, patience = FIRST_PICTURE_MS): void {
    clearTimeout(this.#missing);
    this.#missing = setTimeout(() => {
      if (surface.isEmpty || patience > LAST_TRY_MS) return;
      const isFirst = patience === FIRST_PICTURE_MS;
      if (isFirst && !surface.lastPicture) this.#frames.send(encodeViewMessage({ type: "blank" }));
      void this.#begin(surface);
      this.#awaitPicture(surface, patience * 2);
    }, patience);
  }

  /**
   * The largest size of a picture. A page that is shown smaller than it is needs no more pixels than the view has, and
   * coarse pictures need fewer.
   */
  #limits(surface: PageSurface): PictureLimits {
    const { width, height, pixelRatio } = this.#view!;
    const ratio = this.#isCoarse ? 1 : pixelRatio;
    if (surface.size.scale <= 1 && ratio === pixelRatio) return {};
    return { maxWidth: Math.ceil(width * ratio), maxHeight: Math.ceil(height * ratio) };
  }

  /** Notes that the page still moves: it may go on for a while after the finger has left it. */
  #followScroll({ metadata }: CdpEvent<"Page.screencastFrame">, surface: PageSurface): void {
    const place = `${metadata.scrollOffsetX} ${metadata.scrollOffsetY} ${metadata.pageScaleFactor}`;
    if (this.#place && place !== this.#place) surface.movedAt = performance.now();
    this.#place = place;
  }

  /** On a fine screen a slow machine draws movements coarser, so that they don't jerk, and sharpens what rests. */
  #followPace(surface: PageSurface): void {
    const now = performance.now();
    const gap = now - this.#lastPictureAt;
    this.#lastPictureAt = now;
    clearTimeout(this.#rest);
    if (gap > MOVEMENT_MS) this.#gaps.length = 0;
    else this.#gaps.push(gap);
    const stillMs = now - surface.watchedAt;
    if (this.#isCoarse && stillMs < STILL_MS) {
      this.#rest = setTimeout(() => {
        this.#isCoarse = false;
        this.#restart(surface);
      }, MOVEMENT_MS);
    } else if (this.#isCoarse) {
      // Something in the page moves by itself, and the text beside it must stay legible.
      this.#isCoarse = false;
    } else if (this.#gaps.length === PICTURES_MEASURED) {
      const total = this.#gaps.splice(0).reduce((sum, measured) => sum + measured, 0);
      this.#isCoarse = stillMs < MOVED_MS && this.#view!.pixelRatio > 1 && total / PICTURES_MEASURED > SLOW_MS;
    }
    this.#restart(surface);
  }

  #restart(surface: PageSurface): void {
    const { maxWidth, maxHeight } = this.#limits(surface);
    if (!this.#stop || (maxWidth === this.#running.maxWidth && maxHeight === this.#running.maxHeight)) return;
    this.#stop();
    this.#start(surface);
  }

  #take({ data, metadata, sessionId }: CdpEvent<"Page.screencastFrame">, surface: PageSurface): void {
    const goOn = () => surface.target.session.post("Page.screencastFrameAck", { sessionId });
    const takenAt = metadata.monotonicTimestamp;
    // The picture may still show the document before, or come after a newer one.
    if (surface.isEmpty || (takenAt !== undefined && takenAt < Math.max(this.#begunAt, this.#shownAt))) {
      goOn();
      return;
    }
    if (takenAt !== undefined) this.#shownAt = takenAt;
    const message = new Uint8Array(PICTURE_HEAD + Buffer.byteLength(data, "base64"));
    Buffer.from(message.buffer).write(data, PICTURE_HEAD, "base64");
    const { deviceWidth, deviceHeight, pageScaleFactor } = metadata;
    if (surface.size.pictureCame(deviceWidth, deviceHeight, pageScaleFactor)) clearTimeout(this.#missing);
    const scale = surface.size.scale;
    writePictureHead(message, {
      number: 0,
      width: deviceWidth / scale,
      height: deviceHeight / scale,
      format: "jpeg",
    });
    surface.lastPicture = message;
    this.#send(message, surface);
    if (this.#underWay.size <= PICTURES_UNDER_WAY) goOn();
    else this.#held.push(goOn);
  }

  #send(message: Uint8Array, surface: PageSurface): void {
    const number = ++this.#lastNumber;
    new DataView(message.buffer).setUint32(4, number, true);
    this.#underWay.add(number);
    const trySending = () => {
      // A newer picture may have taken its place, or another page.
      if (!this.#underWay.has(number)) return;
      if (this.#surface !== surface || surface.lastPicture !== message) this.taken(number);
      else if (this.#frames.isBehind) setTimeout(trySending, 20);
      else this.#frames.send(message);
    };
    trySending();
  }
}
