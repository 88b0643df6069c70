import type { Clock, Timer } from "../../src/toolkit/clock.ts";

/** How long after a film was opened the next spare process starts: by then the film plays. */
const DELAY_MS = 3_000;
/** How long a spare process waits. It takes as much memory as a small web page. */
const LIFE_MS = 5 * 60_000;

interface Startable {
  readonly exited: Promise<unknown>;
  end(): void;
}

/**
 * Keeps one process more than there are films. Whoever has watched a film soon watches another, and its process takes
 * longer to start than the film to open. When nobody does, the spare process ends.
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

  /** Answers the spare process, or a new one. Soon afterwards the next spare process starts. */
  take(): Process {
    const process = this.#process ?? this.#start();
    this.#process = null;
    this.#timer?.cancel();
    this.#timer = this.#clock.after(DELAY_MS, () => this.prepare());
    return process;
  }

  /** Starts the spare process if there is none: a film will be opened in a moment. */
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
