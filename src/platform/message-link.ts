import { reportError } from "../toolkit/error-reporter.ts";
import type { MessageHandler, Messenger } from "./messenger.ts";
import { PlatformCallError } from "./platform-call-error.ts";

const CALL = 1;
const REPLY = 2;

/** Takes the messages of many channels; null stands for a reply without bytes. */
export type RelayHandler = (channel: string, message: Uint8Array | null) => Promise<Uint8Array | null>;

/**
 * Turns any two-way pipe for byte frames into a `Messenger`.
 *
 * A frame is: kind (1 byte), call id (4 bytes, little-endian), 1 when a payload follows or 0 for an empty
 * one, then for calls the length of the channel name (2 bytes) and the name, then the payload.
 */
export class MessageLink implements Messenger {
  readonly #post: (frame: Uint8Array) => void | Promise<void>;
  readonly #handlers = new Map<string, MessageHandler>();
  readonly #waiting = new Map<number, { resolve: (reply: Uint8Array | null) => void; reject: (e: Error) => void }>();
  readonly #relays = new Map<string, RelayHandler>();
  #lastId = 0;
  #closed: string | null = null;

  /** Where `post` answers with a promise, its failure fails the call that the frame carried. */
  constructor(post: (frame: Uint8Array) => void | Promise<void>) {
    this.#post = post;
  }

  send(channel: string, message: Uint8Array | null): Promise<Uint8Array | null> {
    return new Promise((resolve, reject) => {
      if (this.#closed !== null) return reject(new PlatformCallError("closed", this.#closed));
      this.#lastId = (this.#lastId + 1) >>> 0;
      const id = this.#lastId;
      this.#waiting.set(id, { resolve, reject });
      const fail = (error: unknown) => {
        this.#waiting.delete(id);
        reject(error as Error);
      };
      try {
        this.#post(frame(CALL, id, message, channel))?.catch(fail);
      } catch (error) {
        fail(error);
      }
    });
  }

  setHandler(channel: string, handler: MessageHandler | null): void {
    if (handler) this.#handlers.set(channel, handler);
    else this.#handlers.delete(channel);
  }

  /**
   * Hands on the messages of every channel that starts with `prefix` and has no handler of its own; `handler` gets the
   * channel's name without the prefix. So the other side can talk with a third one, such as a worker.
   */
  relay(prefix: string, handler: RelayHandler): void {
    this.#relays.set(prefix, handler);
  }

  /** Takes a frame from the other side. Throws when it is malformed: the caller then closes the pipe. */
  receive(bytes: Uint8Array): void {
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    const kind = view.getUint8(0);
    const id = view.getUint32(1, true);
    const hasPayload = view.getUint8(5) === 1;
    if (kind === REPLY) {
      const waiting = this.#waiting.get(id);
      this.#waiting.delete(id);
      waiting?.resolve(hasPayload ? bytes.subarray(6) : null);
    } else if (kind === CALL) {
      const end = 8 + view.getUint16(6, true);
      const channel = utf8Decoder.decode(bytes.subarray(8, end));
      void this.#answer(id, channel, hasPayload ? bytes.subarray(end) : null);
    } else throw new Error("unknown frame");
  }

  /** Fails every call that still waits, and all later ones. */
  close(reason: string): void {
    if (this.#closed !== null) return;
    this.#closed = reason;
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const { reject } of waiting) reject(new PlatformCallError("closed", reason));
  }

  async #answer(id: number, channel: string, message: Uint8Array | null): Promise<void> {
    let reply: Uint8Array | null = null;
    try {
      const handler = this.#handlers.get(channel);
      if (handler) reply = await handler(message);
      else reply = await this.#handOn(channel, message);
    } catch (error) {
      reportError(error, `channel ${channel}`);
    }
    if (this.#closed !== null) return;
    try {
      await this.#post(frame(REPLY, id, reply, null));
    } catch (error) {
      reportError(error, `reply on channel ${channel}`);
    }
  }

  async #handOn(channel: string, message: Uint8Array | null): Promise<Uint8Array | null> {
    for (const [prefix, relay] of this.#relays) {
      if (channel.startsWith(prefix)) return relay(channel.slice(prefix.length), message);
    }
    return null;
  }
}

/** Tells a call from a reply. */
export function isCallFrame(frame: Uint8Array): boolean {
  return frame[0] === CALL;
}

/** The channel of a call; null for a reply. */
export function calledChannel(frame: Uint8Array): string | null {
  if (!isCallFrame(frame)) return null;
  return utf8Decoder.decode(frame.subarray(8, 8 + frame[6]! + frame[7]! * 256));
}

const utf8Encoder = new TextEncoder();
const utf8Decoder = new TextDecoder();

function frame(kind: number, id: number, payload: Uint8Array | null, channel: string | null): Uint8Array {
  const name = channel === null ? null : utf8Encoder.encode(channel);
  const start = name ? 8 + name.length : 6;
  const bytes = new Uint8Array(start + (payload?.length ?? 0));
  const view = new DataView(bytes.buffer);
  view.setUint8(0, kind);
  view.setUint32(1, id, true);
  view.setUint8(5, payload ? 1 : 0);
  if (name) {
    view.setUint16(6, name.length, true);
    bytes.set(name, 8);
  }
  if (payload) bytes.set(payload, start);
  return bytes;
}

/** Two messengers that talk with each other inside one heap: tests serve the native side on the second. */
export function linkedMessengers(): [MessageLink, MessageLink] {
  const left: MessageLink = new MessageLink((bytes) => queueMicrotask(() => right.receive(bytes)));
  const right: MessageLink = new MessageLink((bytes) => queueMicrotask(() => left.receive(bytes)));
  return [left, right];
}
