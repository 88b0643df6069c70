import { calledChannel } from "../src/platform/message-link.ts";

/**
 * A call in the order of its channel. A large one comes as a request with this number; its `frame` is null until then.
 */
interface Place {
  readonly number: number | null;
  frame: Uint8Array | null;
}

/**
 * Keeps the order of a page's calls on each channel, although large ones come as requests and not through the socket.
 */
export class CallsInOrder {
  readonly #deliver: (frame: Uint8Array) => void;
  /** By channel: the first large call that hasn't come yet, and everything behind it. */
  readonly #lines = new Map<string, Place[]>();
  /** Large calls that came before the page's notice that announces them. */
  readonly #early = new Map<number, Uint8Array>();
  #emptied = Promise.withResolvers<void>();

  constructor(deliver: (frame: Uint8Array) => void) {
    this.#deliver = deliver;
  }

  /** Takes a call that comes through the socket. */
  receive(frame: Uint8Array): void {
    const channel = this.#lines.size > 0 ? calledChannel(frame) : null;
    const line = channel === null ? null : this.#lines.get(channel);
    if (line) line.push({ number: null, frame });
    else this.#deliver(frame);
  }

  /** Takes the page's notice that a large call is on its way. */
  expect(number: number, channel: string): void {
    const line = this.#lines.get(channel) ?? [];
    this.#lines.set(channel, line);
    line.push({ number, frame: this.#early.get(number) ?? null });
    this.#early.delete(number);
    this.#advance();
  }

  receiveLarge(number: number, frame: Uint8Array): void {
    const place = [...this.#lines.values()].flat().find((one) => one.number === number);
    if (place) place.frame = frame;
    else if (calledChannel(frame) === null) this.#deliver(frame);
    else this.#early.set(number, frame);
    this.#advance();
  }

  /** Stops waiting for a large call that won't come: the page has failed to send it, or has gone before the end. */
  giveUp(number: number | "all"): void {
    for (const [channel, line] of this.#lines) {
      const rest = line.filter((one) => one.frame !== null || (number !== "all" && one.number !== number));
      this.#lines.set(channel, rest);
    }
    this.#advance();
  }

  /** Settles when all announced calls have come. */
  async arrived(): Promise<void> {
    if (this.#lines.size > 0) await this.#emptied.promise;
  }

  #advance(): void {
    for (const [channel, line] of this.#lines) {
      while (line[0]?.frame) this.#deliver(line.shift()!.frame!);
      if (line.length === 0) this.#lines.delete(channel);
    }
    if (this.#lines.size > 0) return;
    this.#emptied.resolve();
    this.#emptied = Promise.withResolvers();
  }
}
