import type { Clock } from "../../../src/toolkit/clock.ts";
import { cookieHeader } from "../headers/browser-cookies.ts";
import type { BrowserCookies } from "./gateway-calls.ts";

/**
 * How long cookies are used before they are read anew: a stream asks for pieces many times a second, but people sign in
 * only now and then.
 */
const FRESH_MS = 3000;

/** The browser's cookies, read anew every few seconds while somebody needs them. */
export class GatewayCookies {
  readonly #read: () => Promise<BrowserCookies>;
  readonly #clock: Pick<Clock, "elapsed">;
  #current: Promise<BrowserCookies> | null = null;
  #readAt = 0;

  constructor(read: () => Promise<BrowserCookies>, clock: Pick<Clock, "elapsed">) {
    this.#read = read;
    this.#clock = clock;
  }

  /** `from` are the page and the playlist that name the address; null for what a person has chosen. */
  async headerFor(url: string, from: readonly string[] | null = null, via: readonly string[] = []): Promise<string> {
    const now = this.#clock.elapsed();
    if (!this.#current || now - this.#readAt >= FRESH_MS) {
      this.#readAt = now;
      const reading = this.#read();
      this.#current = reading;
      reading.catch(() => {
        if (this.#current === reading) this.#current = null;
      });
    }
    return cookieHeader(await this.#current, url, from, via);
  }
}

/**
 * Answers the last cookies when their storage has been deleted, as with the last incognito tab or an identity: media
 * that have begun go on with them.
 */
export function untilGone(read: () => Promise<BrowserCookies>): () => Promise<BrowserCookies> {
  let last: BrowserCookies = [];
  let areGone = false;
  return async () => {
    const cookies = areGone ? last : await read();
    areGone ||= cookies.length === 0 && last.length > 0;
    if (!areGone) last = cookies;
    return last;
  };
}
