import { calledChannel } from "../src/platform/message-link.ts";

/** A call that has come, or that will as a request with this number. */
interface Place {
  readonly number: number | null;
  frame: Uint8Array | null;
}

/** Keeps the order of a page's calls on each channel, although the large ones come beside the socket. */
export class CallsInOrder {
  readonly #deliver: (frame: Uint8Array) => void;
  /** By channel: the first large call that hasn't come yet, and everything behind it. */
  readonly #lines = new Map<string, Place[]>();
  /** Large calls that were faster than the word that they come. */
  readonly #early = new Map<number, Uint8Array>();
  #emptied = Promise.withResolvers<void>();

  constructor(deliver: (frame: Uint8Array) => void) {
    this.#deliver = deliver;
  }

  /** Takes what comes through the socket. */
  receive(frame: Uint8Array): void {
    const channel = this.#lines.size > 0 ? calledChannel(frame) : null;
    const line = channel === null ? null : this.#lines.get(channel);
    if (line) line.push({ number: null, frame });
    else this.#deliver(frame);
  }

  /** The page has sent a large call on its way. */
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

  /** A large call doesn't come: the page knows, or has gone in the middle of it. */
  giveUp(number: number | "all"): void {
    for (const [channel, line] of this.#lines) {
      const rest = line.filter((one) => one.frame !== null || (number !== "all" && one.number !== number));
      this.#lines.set(channel, rest);
    }
    this.#advance();
  }

  /** Settles when everything that was announced has come. */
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
