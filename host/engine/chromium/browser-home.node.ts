import type { Browser } from "./browser.node.ts";

/** Who needs it once more soon finds it running: a stream asks for its cookies every few seconds. */
const REST_MS = 5000;

/**
 * Chromium on one folder. It starts when somebody needs it, anew after a crash, and ends when nobody does any more. Two
 * can't share the folder, so each waits for the end of the one before.
 */
export class BrowserHome {
  readonly #start: () => Promise<Browser>;
  #running: Promise<Browser> | null = null;
  #lastEnd: Promise<void> = Promise.resolve();
  #users = 0;
  #unused = Promise.withResolvers<void>();
  #rest: NodeJS.Timeout | undefined;

  constructor(start: () => Promise<Browser>) {
    this.#start = start;
  }

  /** For those who have said with `keep` how long they need it. */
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

  /** Chromium doesn't end of itself before `work` has. */
  keep(work: Promise<unknown>): void {
    clearTimeout(this.#rest);
    this.#users++;
    const done = () => {
      if (--this.#users > 0) return;
      this.#unused.resolve();
      this.#unused = Promise.withResolvers();
      this.#rest = setTimeout(() => void this.stop(), REST_MS).unref();
    };
    work.then(done, done);
  }

  /** Lets it write what it has, and ends it. */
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

  /** Ends it when nobody needs it any more, and runs `work` before there may be another one. */
  async afterLast(work: () => Promise<void>): Promise<void> {
    while (this.#users > 0) await this.#unused.promise;
    const done = this.stop().then(work);
    this.#lastEnd = done.catch(() => {});
    await done;
  }
}
