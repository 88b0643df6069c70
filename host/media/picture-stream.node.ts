import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { PICTURE_HEAD } from "../../src/platform/media/media-calls.ts";
import { Surface } from "./libmpv.node.ts";

/** How many pictures may be on their way to the page. */
const UNDER_WAY = 3;
/** The pixels of a large screen. Larger pictures aren't drawn. */
const MOST_PIXELS = 3840 * 2160;

/** Sends a film's pictures to the page, in the size that it shows and no faster than it can show them. */
export class PictureStream {
  readonly #draw: (surface: Surface | null) => void;
  readonly #sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 64 });
  #page: WebSocket | null = null;
  #width = 0;
  #height = 0;
  #free: Surface[] = [];
  #underWay = 0;
  #lastNumber = 0;
  /** The page lacks the newest picture. */
  #isBehind = false;

  constructor(draw: (surface: Surface | null) => void) {
    this.#draw = draw;
  }

  /** Takes the page's socket; a newer one takes the place of an older one. */
  open(request: Pick<IncomingMessage, "headers">, socket: Duplex, head: Buffer): void {
    this.#sockets.handleUpgrade({ ...request, method: "GET" } as IncomingMessage, socket, head, (page) => {
      this.#page?.terminate();
      this.#page = page;
      this.#underWay = 0;
      page.on("message", (message: Buffer) => page === this.#page && this.#receive(message));
      page.on("error", () => page.terminate());
      page.on("close", () => {
        if (page === this.#page) this.#page = null;
      });
    });
  }

  /** To be called when there is a new picture. */
  show(): void {
    this.#send();
    // If nothing were drawn, mpv would wait for a fifth of a second at every picture.
    if (this.#isBehind) this.#draw(null);
  }

  /** Takes the page's messages: the number of a picture that it has got, or the size in which it wants them. */
  #receive(message: Buffer): void {
    if (message.length === 4) {
      this.#underWay--;
      if (this.#isBehind) this.#send();
      return;
    }
    if (message.length !== 8) return;
    this.#resize(message.readUInt32LE(0), message.readUInt32LE(4));
  }

  #resize(width: number, height: number): void {
    [this.#width, this.#height] = width * height <= MOST_PIXELS ? [width, height] : [0, 0];
    // mpv ends the process when it is to draw on nothing.
    const isVisible = this.#width > 0 && this.#height > 0;
    this.#free = isVisible
      ? Array.from({ length: UNDER_WAY + 1 }, () => new Surface(this.#width, this.#height, PICTURE_HEAD))
      : [];
    // A film that stands still has no other picture to come.
    this.#send();
  }

  #send(): void {
    const page = this.#page;
    const surface = page && this.#underWay < UNDER_WAY ? this.#free.pop() : undefined;
    this.#isBehind = !surface;
    if (!page || !surface) return;
    this.#draw(surface);
    const { bytes, width, height } = surface;
    const head = new DataView(bytes.buffer, bytes.byteOffset, PICTURE_HEAD);
    head.setUint32(0, ++this.#lastNumber, true);
    head.setUint16(4, width, true);
    head.setUint16(6, height, true);
    this.#underWay++;
    page.send(bytes, () => {
      if (width === this.#width && height === this.#height) this.#free.push(surface);
    });
  }
}
