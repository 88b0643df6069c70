import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import type { FrameSocket } from "../src/platform/frame-socket.ts";
import {
  type ConnectionEnd,
  type HostNotice,
  LARGEST_SOCKET_FRAME,
  type PageNotice,
} from "../src/platform/host-protocol.ts";
import { isCallFrame, MessageLink } from "../src/platform/message-link.ts";
import type { AppDirectories } from "../src/platform/platform.ts";
import { systemClock, within } from "../src/toolkit/clock.ts";
import { debugPrint, reportError } from "../src/toolkit/error-reporter.ts";
import { CallsInOrder } from "./calls-in-order.ts";
import type { HostPart, PageSession } from "./page-session.node.ts";

/** How long a page that is taken over may save, and how long its parts may take to end. */
const SAVE_LIMIT_MS = 3_000;
/** How long large calls of a closed page may still take to come. */
const LAST_CALLS_MS = 500;
const END_LIMIT_MS = 10_000;
/** With more bytes than this on their way to the page, the next pictures wait. */
const FRAME_BACKLOG = 1 << 19;

/** Holds the one page that the app runs in: a newer one begins when the older one has ended in good order. */
export class PageSessions {
  readonly #parts: readonly HostPart[];
  readonly #directories: AppDirectories;
  readonly #connections = new Map<string, PageConnection>();
  #current: PageConnection | null = null;
  #turn: Promise<void> = Promise.resolve();

  constructor(parts: readonly HostPart[], directories: AppDirectories) {
    this.#parts = parts;
    this.#directories = directories;
  }

  /** Whether a page has the app open, or has just begun to open it. */
  get hasPage(): boolean {
    return this.#connections.size > 0;
  }

  find(id: string): PageConnection | null {
    return this.#connections.get(id) ?? null;
  }

  /**
   * Takes a page's socket for calls; the page then opens its second one, for pictures, with the session's id that it is
   * told here.
   */
  addPage(calls: WebSocket, languages: readonly string[]): void {
    const connection = new PageConnection(calls, languages);
    this.#connections.set(connection.id, connection);
    void connection.closed.then(() => this.#connections.delete(connection.id));
    connection.tell({ type: "session", session: connection.id });
  }

  addFrames(connection: PageConnection, frames: WebSocket): void {
    connection.openFrames(frames);
    this.#turn = this.#turn.then(() => this.#begin(connection));
  }

  /** Ends the current page and takes no other. */
  async stop(): Promise<void> {
    const last = this.#turn;
    this.#turn = new Promise(() => {});
    await last;
    await this.#endCurrent("gone");
  }

  async #begin(connection: PageConnection): Promise<void> {
    await this.#endCurrent("replaced");
    if (connection.isClosed) return;
    this.#current = connection;
    void connection.closed.then(() => {
      // Ends a closed page at once; a page that comes meanwhile waits for it.
      this.#turn = this.#turn.then(() => (this.#current === connection ? this.#endCurrent("gone") : undefined));
    });
    for (const part of this.#parts) {
      try {
        await part.attach(connection);
      } catch (error) {
        reportError(error, "a part of the host can't serve this page");
      }
    }
    connection.tell({ type: "ready", directories: this.#directories });
  }

  async #endCurrent(reason: ConnectionEnd): Promise<void> {
    const connection = this.#current;
    this.#current = null;
    await connection?.end(reason);
  }
}

/** The host's side of a page's two sockets; large messages come and go as requests. */
export class PageConnection implements PageSession {
  readonly id = randomUUID();
  readonly messenger: MessageLink;
  readonly languages: readonly string[];
  readonly frames = new PictureFrames();
  readonly closed: Promise<void>;
  readonly #calls: WebSocket;
  readonly #outgoing = new Map<number, Uint8Array>();
  #lastOutgoing = 0;
  readonly #received = new Set<number>();
  readonly #callsInOrder = new CallsInOrder((frame) => this.#deliver(frame));
  readonly #finishers: (() => void | Promise<void>)[] = [];

  constructor(calls: WebSocket, languages: readonly string[]) {
    this.#calls = calls;
    this.languages = languages;
    this.messenger = new MessageLink((frame) => this.#post(frame));
    this.closed = new Promise((resolve) => {
      calls.once("close", () => {
        this.messenger.close("the page has ended");
        resolve();
      });
    });
    calls.on("message", (data: Buffer, isBinary) => {
      if (isBinary) this.#callsInOrder.receive(bytesOf(data));
      else this.#hear(JSON.parse(data.toString()) as PageNotice);
    });
    calls.on("error", (error) => debugPrint(`page socket: ${error.message}`));
  }

  get isClosed(): boolean {
    return this.#calls.readyState !== this.#calls.OPEN;
  }

  onEnd(finish: () => void | Promise<void>): void {
    this.#finishers.push(finish);
  }

  tell(notice: HostNotice): void {
    this.#calls.send(JSON.stringify(notice));
  }

  openFrames(socket: WebSocket): void {
    this.frames.open(socket);
    socket.on("error", (error) => debugPrint(`page socket: ${error.message}`));
    socket.once("close", () => this.#calls.close());
    void this.closed.then(() => socket.close());
  }

  /** Takes a large message; the page may send it twice when it is unsure whether the first one came. */
  receiveLarge(number: number, frame: Uint8Array): void {
    if (this.#received.has(number)) return;
    this.#received.add(number);
    this.#callsInOrder.receiveLarge(number, frame);
  }

  /** A large message that the page was told of; it is kept until the page has it. */
  largeMessage(number: number): Uint8Array | null {
    return this.#outgoing.get(number) ?? null;
  }

  /** Lets a page that is still there save its state, then ends everything that it left running. */
  async end(reason: ConnectionEnd): Promise<void> {
    if (!this.isClosed) {
      this.tell({ type: "end", reason });
      await within(systemClock, SAVE_LIMIT_MS, this.closed, () => {});
      // A page that was frozen must not write over a newer one's files when it wakes.
      this.#calls.terminate();
    }
    await within(systemClock, LAST_CALLS_MS, this.#callsInOrder.arrived(), () => {});
    this.#callsInOrder.giveUp("all");
    const work = this.#finishers.map(async (finish) => {
      try {
        await finish();
      } catch (error) {
        reportError(error, "end of a page");
      }
    });
    await within(systemClock, END_LIMIT_MS, Promise.all(work), () => {
      debugPrint("A closed page left something that doesn't end");
    });
    this.#outgoing.clear();
  }

  #hear(notice: PageNotice): void {
    if (notice.type === "fetched") this.#outgoing.delete(notice.number);
    else if (notice.type === "sent") this.#callsInOrder.expect(notice.number, notice.channel);
    else this.#callsInOrder.giveUp(notice.number);
  }

  #deliver(frame: Uint8Array): void {
    try {
      this.messenger.receive(frame);
    } catch (error) {
      reportError(error, "the page sent something malformed");
      this.#calls.close();
    }
  }

  #post(frame: Uint8Array): void {
    if (this.isClosed) return;
    if (frame.length <= LARGEST_SOCKET_FRAME) {
      this.#calls.send(frame);
      return;
    }
    const number = ++this.#lastOutgoing;
    this.#outgoing.set(number, frame);
    this.tell({ type: "fetch", number, isCall: isCallFrame(frame) });
  }
}

class PictureFrames implements FrameSocket {
  #socket: WebSocket | null = null;

  open(socket: WebSocket): void {
    this.#socket = socket;
  }

  get isBehind(): boolean {
    return (this.#socket?.bufferedAmount ?? 0) > FRAME_BACKLOG;
  }

  send(message: Uint8Array): void {
    this.#socket?.send(message);
  }

  listen(listener: (message: Uint8Array) => void): () => void {
    const receive = (data: Buffer) => listener(bytesOf(data));
    this.#socket?.on("message", receive);
    return () => this.#socket?.off("message", receive);
  }
}

/** Without the special ways of a `Buffer`, whose `slice` doesn't copy. */
function bytesOf(data: Buffer): Uint8Array {
  return new Uint8Array(data.buffer, data.byteOffset, data.length);
}
