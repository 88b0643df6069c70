import { PICTURE_HEAD, writePictureHead } from "../../../src/platform/engine/view/view-messages.ts";
import type { FrameSocket } from "../../../src/platform/frame-socket.ts";
import type { CdpEvent } from "../cdp-connection.node.ts";
import type { PageSurface, Viewport } from "./page-surface.node.ts";

/** So many pictures may be on their way to the app, and as many more inside Chromium. */
const PICTURES_UNDER_WAY = 3;
/** Text stays clean at this quality; more only costs time. */
const QUALITY = 85;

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
  #stop: (() => void) | null = null;
  #lastNumber = 0;
  /** The pictures that the app's page hasn't taken yet. */
  readonly #underWay = new Set<number>();
  /** Lets Chromium go on, once the app's page has taken more. */
  readonly #held: (() => void)[] = [];

  constructor(frames: FrameSocket) {
    this.#frames = frames;
  }

  setView(view: Viewport & { readonly visible: boolean }): void {
    this.#view = view;
    this.#update();
  }

  show(surface: PageSurface | null): void {
    this.#stop?.();
    this.#surface = surface;
    this.#update();
  }

  taken(picture: number): void {
    if (this.#underWay.delete(picture)) this.#held.shift()?.();
  }

  #update(): void {
    const surface = this.#surface;
    if (this.#view?.visible) surface?.setViewport(this.#view);
    const isWanted = surface !== null && this.#view?.visible === true;
    if (isWanted && !this.#stop) this.#start(surface);
    else if (!isWanted) this.#stop?.();
  }

  #start(surface: PageSurface): void {
    const { session } = surface.target;
    const { width, height, pixelRatio } = this.#view!;
    const { scale } = surface;
    // What is shown smaller than it is needs no more pixels than the view has.
    const limits = scale > 1 && { maxWidth: Math.ceil(width * pixelRatio), maxHeight: Math.ceil(height * pixelRatio) };
    // Whoever showed the last ones may be gone without a word.
    this.#underWay.clear();
    this.#held.length = 0;
    // The page needs a moment for its first new picture.
    if (surface.lastPicture) this.#send(surface.lastPicture, surface);
    const endListening = session.on("Page.screencastFrame", (frame) => {
      this.#take(frame, surface);
      if (surface.scale === scale) return;
      this.#stop?.();
      this.#start(surface);
    });
    session.post("Page.startScreencast", {
      format: "jpeg",
      quality: QUALITY,
      maxFramesInFlight: PICTURES_UNDER_WAY,
      sendLastFrame: true,
      ...limits,
    });
    this.#stop = () => {
      this.#stop = null;
      endListening();
      session.post("Page.stopScreencast");
    };
  }

  #take({ data, metadata, sessionId }: CdpEvent<"Page.screencastFrame">, surface: PageSurface): void {
    const goOn = () => surface.target.session.post("Page.screencastFrameAck", { sessionId });
    if (surface.isEmpty) {
      goOn();
      return;
    }
    const message = new Uint8Array(PICTURE_HEAD + Buffer.byteLength(data, "base64"));
    Buffer.from(message.buffer).write(data, PICTURE_HEAD, "base64");
    const scale = surface.scale;
    writePictureHead(message, {
      number: 0,
      width: metadata.deviceWidth / scale,
      height: metadata.deviceHeight / scale,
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
      else if (!this.#frames.send(message)) setTimeout(trySending, 20);
    };
    trySending();
  }
}
