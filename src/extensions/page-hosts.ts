import { type Clock, within } from "../toolkit/clock.ts";

/** Something that happens once. */
class OneShotSignal {
  readonly #completion = Promise.withResolvers<void>();
  #isComplete = false;

  get isComplete(): boolean {
    return this.#isComplete;
  }

  get completion(): Promise<void> {
    return this.#completion.promise;
  }

  complete(): void {
    this.#isComplete = true;
    this.#completion.resolve();
  }
}

const LONGEST_WAIT_MS = 10_000;

/**
 * When the page engine can show the app's own pages: both signals come after every start, also when an installation has
 * failed. Tabs that are restored with such a page wait for them.
 */
export class PageHosts {
  readonly localPagesReady = new OneShotSignal();
  readonly extensionsReady = new OneShotSignal();
  /** The brand's extensions, whose pages may report how they are used. */
  trustedPluginIds: ReadonlySet<string> = new Set();
  readonly #clock: Clock;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Settles when the page can be served, or after 10 s. */
  awaitPageHostReady(url: string): Promise<void> {
    return this.waitFor(this.#signalFor(url));
  }

  /** Nobody waits longer than 10 s: the page engine may never answer. */
  async waitFor(signal: OneShotSignal): Promise<void> {
    if (!signal.isComplete) await within(this.#clock, LONGEST_WAIT_MS, signal.completion, () => {});
  }

  /** Null when the page can be served. */
  pendingPageHostReady(url: string): Promise<void> | null {
    const signal = this.#signalFor(url);
    return signal.isComplete ? null : signal.completion;
  }

  #signalFor(url: string): OneShotSignal {
    return url.startsWith("chrome-extension://") ? this.extensionsReady : this.localPagesReady;
  }
}
