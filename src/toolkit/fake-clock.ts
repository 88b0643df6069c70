import type { Clock, Timer } from "./clock.ts";

/** A clock for tests: time stands still until `advance` moves it, firing what falls due on the way. */
export class FakeClock implements Clock {
  #now: number;
  #elapsed = 0;
  readonly #timers = new Set<{ due: number; readonly every: number | null; readonly callback: () => void }>();

  constructor(now: number | string = "2027-01-01T00:00:00Z") {
    this.#now = typeof now === "string" ? Date.parse(now) : now;
  }

  now(): number {
    return this.#now;
  }

  elapsed(): number {
    return this.#elapsed;
  }

  after(ms: number, callback: () => void): Timer {
    return this.#start(ms, null, callback);
  }

  every(ms: number, callback: () => void): Timer {
    return this.#start(ms, ms, callback);
  }

  get pendingTimers(): number {
    return this.#timers.size;
  }

  /** Moves the device's clock alone, as a person or a time server does. */
  setNow(now: number | string): void {
    this.#now = typeof now === "string" ? Date.parse(now) : now;
  }

  /** Lets `ms` pass. Between two timers, promises that have settled run their callbacks. */
  async advance(ms: number): Promise<void> {
    const end = this.#elapsed + ms;
    await settle();
    for (;;) {
      const next = [...this.#timers].sort((a, b) => a.due - b.due)[0];
      if (!next || next.due > end) break;
      this.#moveTo(Math.max(next.due, this.#elapsed));
      if (next.every === null) this.#timers.delete(next);
      else next.due += Math.max(next.every, 1);
      next.callback();
      await settle();
    }
    this.#moveTo(end);
    await settle();
  }

  #moveTo(elapsed: number): void {
    this.#now += elapsed - this.#elapsed;
    this.#elapsed = elapsed;
  }

  #start(ms: number, every: number | null, callback: () => void): Timer {
    const timers = this.#timers;
    const entry = { due: this.#elapsed + Math.max(ms, 0), every, callback };
    timers.add(entry);
    return {
      get active() {
        return timers.has(entry);
      },
      cancel: () => timers.delete(entry),
    };
  }
}

/** Runs the promise callbacks that are ready, and those that they make ready. */
async function settle(): Promise<void> {
  for (let i = 0; i < 20; i++) await Promise.resolve();
}
