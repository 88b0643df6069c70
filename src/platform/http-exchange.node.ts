import type { Dispatcher } from "undici";
import { type HttpHeaders, type HttpRequest, type HttpResponse, readToEnd } from "./http.ts";
import { PlatformCallError } from "./platform-call-error.ts";
import { giveBack, lend } from "./read-blocks.node.ts";

/** When so much of a body waits for its reader, the server must wait too. */
const LARGEST_BACKLOG = 1024 * 1024;

type Limits = Pick<HttpRequest, "headTimeoutMs" | "bodyTimeoutMs" | "idleTimeoutMs">;

export interface NodeHttpResponse extends HttpResponse {
  /**
   * Hands the rest of the body to `use`, one piece after the other: the fast way for large bodies. A piece is only
   * lent until the promise of `use` has settled. When `use` fails, the request ends.
   */
  forEachPiece(use: (piece: Uint8Array) => Promise<unknown>): Promise<void>;
}

/** One request on its way, with its limits, and then the body of its answer. */
export class HttpExchange implements Dispatcher.DispatchHandler {
  readonly response: Promise<NodeHttpResponse>;
  readonly #head = Promise.withResolvers<NodeHttpResponse>();
  readonly #limits: Limits;
  readonly #stopListening: () => void;
  #timers: NodeJS.Timeout[] = [];
  #idleTimer: NodeJS.Timeout | null = null;
  #controller: Dispatcher.DispatchController | null = null;
  readonly #pieces: Uint8Array[] = [];
  #backlog = 0;
  #isComplete = false;
  #failure: Error | null = null;
  /** Settles when the body goes on or ends; then a new promise takes its place. */
  #news = Promise.withResolvers<void>();

  constructor(limits: Limits, signal: AbortSignal | undefined) {
    this.response = this.#head.promise;
    this.#limits = limits;
    const abort = () => this.#giveUp(new PlatformCallError("aborted"));
    signal?.addEventListener("abort", abort);
    this.#stopListening = () => signal?.removeEventListener("abort", abort);
    this.#startTimer(limits.headTimeoutMs, "no answer in time");
  }

  onRequestStart(controller: Dispatcher.DispatchController): void {
    this.#controller = controller;
    // The request was given up before there was a connection.
    if (this.#failure) controller.abort(this.#failure);
  }

  onResponseStart(controller: Dispatcher.DispatchController, status: number, _: unknown, reason = ""): void {
    // Early hints and the like: the answer is still to come.
    if (status < 200) return;
    this.#stopTimers();
    this.#startTimer(this.#limits.bodyTimeoutMs, "the body took too long");
    this.#idleTimer = this.#startTimer(this.#limits.idleTimeoutMs, "the body stands still");
    const read = () => this.#read();
    const close = () => this.#giveUp(new PlatformCallError("aborted"));
    const bytes = (limit?: number) => readToEnd({ read, close }, limit);
    this.#head.resolve({
      status,
      reason,
      headers: headerPairs(controller.rawHeaders as Buffer[]),
      read,
      bytes,
      text: async (limit) => new TextDecoder().decode(await bytes(limit)),
      close,
      async forEachPiece(use) {
        try {
          for (let piece = await read(); piece !== null; piece = await read()) {
            await use(piece);
            giveBack(piece);
          }
        } finally {
          close();
        }
      },
    });
  }

  onResponseData(controller: Dispatcher.DispatchController, piece: Buffer): void {
    const { buffer, byteOffset, length } = piece;
    lend(piece);
    // Encrypted bodies come in small pieces that lie side by side in memory: the reader gets all that wait as one
    // piece.
    const last = this.#pieces.at(-1);
    if (last?.buffer === buffer && last.byteOffset + last.length === byteOffset) {
      this.#pieces[this.#pieces.length - 1] = new Uint8Array(buffer, last.byteOffset, last.length + length);
    } else this.#pieces.push(new Uint8Array(buffer, byteOffset, length));
    this.#backlog += length;
    if (this.#backlog >= LARGEST_BACKLOG) controller.pause();
    this.#idleTimer?.refresh();
    this.#tellReaders();
  }

  onResponseEnd(): void {
    this.#isComplete = true;
    this.#finish();
  }

  onResponseError(_: unknown, error: Error): void {
    this.#failure ??= error instanceof PlatformCallError ? error : new PlatformCallError("failed", error.message);
    this.#finish();
  }

  async #read(): Promise<Uint8Array | null> {
    for (;;) {
      const piece = this.#pieces.shift();
      if (piece) {
        this.#backlog -= piece.length;
        // A resumed connection reads a lot before it can be paused again: resumed after each small piece, the backlog
        // would only grow.
        if (this.#controller?.paused && this.#backlog === 0) {
          this.#idleTimer?.refresh();
          this.#controller.resume();
        }
        return piece;
      }
      if (this.#failure) throw this.#failure;
      if (this.#isComplete) return null;
      await this.#news.promise;
    }
  }

  /** Ends the request from this side: what has arrived of the body is dropped. */
  #giveUp(error: PlatformCallError): void {
    const isOver = this.#isComplete && this.#pieces.length === 0;
    if (this.#failure || isOver) return;
    this.#failure = error;
    this.#pieces.length = 0;
    this.#finish();
    if (!this.#isComplete) this.#controller?.abort(error);
  }

  #finish(): void {
    this.#stopListening();
    this.#stopTimers();
    // Has no effect when the head of the answer has come already.
    if (this.#failure) this.#head.reject(this.#failure);
    this.#tellReaders();
  }

  #tellReaders(): void {
    this.#news.resolve();
    this.#news = Promise.withResolvers();
  }

  #startTimer(ms: number | undefined, message: string): NodeJS.Timeout | null {
    if (ms === undefined) return null;
    const timer = setTimeout(() => {
      // While the connection is paused, the reader is slow and not the server.
      if (timer === this.#idleTimer && this.#controller?.paused) timer.refresh();
      else this.#giveUp(new PlatformCallError("timeout", message));
    }, ms);
    this.#timers.push(timer);
    return timer;
  }

  #stopTimers(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers = [];
  }
}

function headerPairs(raw: readonly Buffer[]): HttpHeaders {
  const pairs: [string, string][] = [];
  for (let i = 0; i + 1 < raw.length; i += 2) pairs.push([raw[i]!.toString("latin1"), raw[i + 1]!.toString("latin1")]);
  return pairs;
}
