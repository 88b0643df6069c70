import type { Clock, Timer } from "../../src/toolkit/clock.ts";

/** By then what has just been opened plays. */
const DELAY_MS = 3_000;
/** It takes as much memory as a small web page. */
const LIFE_MS = 5 * 60_000;

interface Startable {
  readonly exited: Promise<unknown>;
  end(): void;
}

/**
 * One process more than there are films. Whoever has watched a film soon watches another, and its process takes longer
 * to start than the film to open. When nobody does, it ends.
 */
export class SpareProcess<Process extends Startable> {
  readonly #start: () => Process;
  readonly #clock: Clock;
  #process: Process | null = null;
  #timer: Timer | null = null;

  constructor(start: () => Process, clock: Clock) {
    this.#start = start;
    this.#clock = clock;
  }

  /** The one that waits, or a new one; soon afterwards the next one waits. */
  take(): Process {
    const process = this.#process ?? this.#start();
    this.#process = null;
    this.#timer?.cancel();
    this.#timer = this.#clock.after(DELAY_MS, () => this.prepare());
    return process;
  }

  /** One will be needed in a moment. */
  prepare(): void {
    if (!this.#process) {
      const process = this.#start();
      this.#process = process;
      void process.exited.then(() => {
        if (this.#process === process) this.#process = null;
      });
    }
    this.#timer?.cancel();
    this.#timer = this.#clock.after(LIFE_MS, () => this.end());
  }

  end(): void {
    this.#timer?.cancel();
    this.#process?.end();
    this.#process = null;
  }
}
