import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { reportError } from "../../../src/toolkit/error-reporter.ts";

export type CdpCommands = ProtocolMapping.Commands;
export type CdpEvents = ProtocolMapping.Events;
export type CdpEvent<E extends keyof CdpEvents> = CdpEvents[E] extends [infer Payload] ? Payload : undefined;

/**
 * Longer messages are left out: pages can have Chromium send more than a string can hold, and that would end the
 * connection.
 */
const LONGEST_MESSAGE = 100 * 1024 * 1024;
/**
 * Of what pages load, that much less: they have "data:" addresses as long as films, and everybody else would wait while
 * the host reads them.
 */
const LONGEST_NETWORK_EVENT = 8 * 1024 * 1024;
const NETWORK_EVENT = Buffer.from('{"method":"Network.');
/** The beginning of an answer, which names its command, is shorter than this. */
const KEPT_BYTES = 100;

/** Chromium refused a command, or the target that it was meant for is gone. */
export class CdpError extends Error {
  override readonly name = "CdpError";
  /** "closed" when the target or the browser has gone, "refused" when Chromium refused the command. */
  readonly kind: "closed" | "refused";

  constructor(kind: CdpError["kind"], message: string) {
    super(message);
    this.kind = kind;
  }
}

/**
 * The debugging protocol over Chromium's pipe: JSON messages that end with a NUL.
 *
 * One connection carries many sessions: `browser` talks with the browser itself, every attached page, frame or
 * worker has a session of its own. Commands of one session are carried out in the order in which they are sent,
 * so a caller seldom has to wait for an answer before it sends the next one.
 */
export class CdpConnection {
  readonly browser: CdpSession;
  readonly #input: Writable;
  readonly #sessions = new Map<string, CdpSession>();
  /** By the id of a session: the one that has brought it, and takes it along when it ends. */
  readonly #outer = new Map<string, CdpSession>();
  readonly #waiting = new Map<number, { session: CdpSession; settle: (answer: Answer) => void }>();
  #lastId = 0;
  /** The pieces of the next message that have come, and how long it is so far. */
  #rest: Buffer[] = [];
  #length = 0;
  #longest = LONGEST_MESSAGE;
  #closed = false;

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    this.browser = new CdpSession(null, (method, params, settle) => this.#send(this.browser, method, params, settle));
    this.#sessions.set("", this.browser);
    output.on("data", (chunk: Buffer) => this.#read(chunk));
    output.on("close", () => this.close());
    // The other end may vanish at any moment: `close` then fails whatever waits.
    output.on("error", () => this.close());
    input.on("error", () => this.close());
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** The session that a "Target.attachedToTarget" event or an answer names. */
  session(id: string): CdpSession {
    let session = this.#sessions.get(id);
    if (!session) {
      const created = new CdpSession(id, (method, params, settle) => this.#send(created, method, params, settle));
      session = created;
      this.#sessions.set(id, session);
      if (this.#closed) session.end();
    }
    return session;
  }

  /** Fails every command that waits, and all later ones. */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#input.end();
    for (const session of [...this.#sessions.values()].reverse()) this.#end(session);
  }

  #send(session: CdpSession, method: string, params: object | undefined, settle: (answer: Answer) => void): void {
    const id = ++this.#lastId;
    this.#waiting.set(id, { session, settle });
    const sessionId = session.id ?? undefined;
    this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#keep(chunk.subarray(start, end));
      start = end + 1;
      const pieces = this.#rest.splice(0);
      const text = (pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces)).toString();
      const isWhole = this.#length <= this.#longest;
      this.#length = 0;
      if (isWhole) this.#receive(JSON.parse(text) as Message);
      else this.#skip(text);
    }
    if (start < chunk.length) this.#keep(chunk.subarray(start));
  }

  /** Keeps a piece of the next message. Of a message that is too long only the beginning is kept. */
  #keep(piece: Buffer): void {
    if (this.#length === 0) {
      const isNetworkEvent = piece.subarray(0, NETWORK_EVENT.length).equals(NETWORK_EVENT);
      this.#longest = isNetworkEvent ? LONGEST_NETWORK_EVENT : LONGEST_MESSAGE;
    }
    this.#length += piece.length;
    this.#rest.push(piece);
    if (this.#length > this.#longest) this.#rest = [Buffer.concat(this.#rest, KEPT_BYTES)];
  }

  /** Fails the command whose answer is too long, so that nobody waits for it for ever. Nor may a large upload wait. */
  #skip(beginning: string): void {
    const requestId = /^\{"method":"Fetch\.requestPaused","params":\{"requestId":"([^"]+)"/.exec(beginning)?.[1];
    if (requestId) this.browser.send("Fetch.continueRequest", { requestId }).catch(() => {});
    const id = Number(/^\{"id":(\d+)/.exec(beginning)?.[1]);
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    waiting?.settle({ error: { message: "the answer is too long" } });
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      waiting?.settle(message);
      return;
    }
    const sender = this.#sessions.get(message.sessionId ?? "");
    // A crashed process never answers, or only after its next load.
    if (sender && message.method === "Inspector.targetCrashed") this.#failWaiting(sender);
    sender?.dispatch(message.method!, message.params);
    if (message.method === "Target.attachedToTarget" && sender && sender !== this.browser)
      this.#outer.set((message.params as CdpEvent<"Target.attachedToTarget">).sessionId, sender);
    if (message.method === "Target.detachedFromTarget") {
      const session = this.#sessions.get((message.params as CdpEvent<"Target.detachedFromTarget">).sessionId);
      if (session) this.#end(session);
    }
  }

  #end(session: CdpSession): void {
    // Chromium doesn't tell that these end, too.
    for (const [id, outer] of this.#outer) if (outer === session) this.#end(this.session(id));
    if (session.id !== null) {
      this.#sessions.delete(session.id);
      this.#outer.delete(session.id);
    }
    this.#failWaiting(session);
    session.end();
  }

  #failWaiting(session: CdpSession): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.session !== session) continue;
      this.#waiting.delete(id);
      waiting.settle({ error: null });
    }
  }
}

/** Talks with one target: the browser, a page, a frame of another site, or a worker. */
export class CdpSession {
  /** Null for the browser itself. */
  readonly id: string | null;
  readonly #transmit: (method: string, params: object | undefined, settle: (answer: Answer) => void) => void;
  readonly #listeners = new Map<string, Set<(payload: never) => void>>();
  readonly #endListeners = new Set<() => void>();
  #ended = false;
  #isCrashed = false;
  /**
   * Settings that were sent while the target had no process, or that it has lost with its process. Chromium would
   * refuse them, so they wait for the next one.
   */
  readonly #settings: (() => void)[] = [];

  /** Sessions come from `CdpConnection.session`. */
  constructor(id: string | null, transmit: (method: string, params: object | undefined, settle: Settle) => void) {
    this.id = id;
    this.#transmit = transmit;
  }

  get ended(): boolean {
    return this.#ended;
  }

  /** The target has lost its process. It gets another one with its next load. */
  get isCrashed(): boolean {
    return this.#isCrashed;
  }

  send<M extends keyof CdpCommands>(
    method: M,
    ...[params]: CdpCommands[M]["paramsType"]
  ): Promise<CdpCommands[M]["returnType"]> {
    return new Promise((resolve, reject) => {
      const isLost = this.#ended || (this.#isCrashed && /^(Runtime|Input)\./.test(method));
      if (isLost) return reject(new CdpError("closed", `${method}: the target has gone`));
      this.#transmit(method, params, (answer) => {
        if (answer.error === undefined) resolve(answer.result as CdpCommands[M]["returnType"]);
        else if (answer.error === null) reject(new CdpError("closed", `${method}: the target has gone`));
        else reject(new CdpError("refused", `${method}: ${answer.error.message}`));
      });
    });
  }

  /** Sends a command whose answer nobody needs. That its target has gone is no failure; a refusal is reported. */
  post<M extends keyof CdpCommands>(method: M, ...params: CdpCommands[M]["paramsType"]): void {
    const isLost = () => this.#isCrashed && /^(Emulation|Network)\./.test(method);
    const postLater = () => this.#settings.push(() => this.post(method, ...params));
    if (isLost()) return void postLater();
    this.send(method, ...params).catch((error: unknown) => {
      if (isLost()) postLater();
      else if (!(error instanceof CdpError && error.kind === "closed")) reportError(error, "page engine");
    });
  }

  /** The returned function ends the listening. */
  on<E extends keyof CdpEvents>(event: E, listener: (payload: CdpEvent<E>) => void): () => void {
    let listeners = this.#listeners.get(event);
    if (!listeners) {
      listeners = new Set();
      this.#listeners.set(event, listeners);
    }
    const added = listeners;
    added.add(listener);
    return () => added.delete(listener);
  }

  /** Runs when the target has gone, at once when it already has. */
  onEnd(listener: () => void): () => void {
    if (this.#ended) listener();
    else this.#endListeners.add(listener);
    return () => this.#endListeners.delete(listener);
  }

  /** For the connection only. */
  dispatch(event: string, payload: unknown): void {
    if (event === "Inspector.targetCrashed") this.#isCrashed = true;
    else if (event === "Inspector.targetReloadedAfterCrash") {
      this.#isCrashed = false;
      for (const set of this.#settings.splice(0)) set();
    }
    for (const listener of Array.from(this.#listeners.get(event) ?? [])) {
      try {
        listener(payload as never);
      } catch (error) {
        reportError(error, `page engine, ${event}`);
      }
    }
  }

  /** For the connection only. */
  end(): void {
    if (this.#ended) return;
    this.#ended = true;
    for (const listener of this.#endListeners) listener();
    this.#endListeners.clear();
    this.#listeners.clear();
  }
}

interface Answer {
  result?: unknown;
  /** Null when no answer can come any more. */
  error?: { message: string } | null;
}

type Settle = (answer: Answer) => void;

interface Message extends Answer {
  id?: number;
  method?: string;
  params?: unknown;
  sessionId?: string;
}
