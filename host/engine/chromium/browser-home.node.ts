import type { Browser } from "./browser.node.ts";

/**
 * How long Chromium runs on after its last use: a film asks for cookies every few seconds, and would start it each
 * time.
 */
const IDLE_MS = 5000;

/**
 * Runs Chromium on one folder for as long as it is needed: starts it for the first user, again after a crash, and ends
 * it some seconds after the last user. Two can't share the folder, so each waits for the end of the one before.
 */
export class BrowserHome {
  readonly #start: () => Promise<Browser>;
  #running: Promise<Browser> | null = null;
  #lastEnd: Promise<void> = Promise.resolve();
  #users = 0;
  #unused = Promise.withResolvers<void>();
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(start: () => Promise<Browser>) {
    this.#start = start;
  }

  /** The Chromium that runs, or a new one. Callers say with `keep` how long they need it. */
  browser(): Promise<Browser> {
    if (this.#running) return this.#running;
    const opening = this.#lastEnd.then(this.#start);
    this.#running = opening;
    const forget = () => {
      if (this.#running === opening) this.#running = null;
    };
    opening.then((browser) => {
      if (this.#running !== opening) return;
      this.#lastEnd = browser.ended;
      browser.session.onEnd(forget);
    }, forget);
    return opening;
  }

  /** Null when none runs, nor begins to. */
  get running(): Promise<Browser> | null {
    return this.#running;
  }

  use<T>(work: (browser: Browser) => Promise<T>): Promise<T> {
    const result = this.browser().then(work);
    this.keep(result);
    return result;
  }

  /** Keeps Chromium from ending before `work` has. */
  keep(work: Promise<unknown>): void {
    clearTimeout(this.#idleTimer);
    this.#users++;
    const done = () => {
      if (--this.#users > 0) return;
      this.#unused.resolve();
      this.#unused = Promise.withResolvers();
      this.#idleTimer = setTimeout(() => void this.stop(), IDLE_MS).unref();
    };
    work.then(done, done);
  }

  /** Lets Chromium write its data, and ends it. */
  stop(): Promise<void> {
    const running = this.#running;
    this.#running = null;
    if (running) {
      this.#lastEnd = running.then(
        (browser) => browser.stop(),
        () => {},
      );
    }
    return this.#lastEnd;
  }

  /** Ends Chromium when nobody needs it any more, and runs `work` before the next one may start. */
  async afterLast(work: () => Promise<void>): Promise<void> {
    while (this.#users > 0) await this.#unused.promise;
    await this.beforeNext(work);
  }

  /** Ends Chromium, and runs `work` before the next one may start. */
  async beforeNext(work: () => Promise<void>): Promise<void> {
    const done = this.stop().then(work);
    this.#lastEnd = done.catch(() => {});
    await done;
  }
}
