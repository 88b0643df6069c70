import type { Clock, Timer } from "../toolkit/clock.ts";
import type { TransferProgress } from "./transfer-calls.ts";

export const REPORT_MS = 250;

/**
 * Turns the many reports of a transfer into few: the first at once, then one every 250 ms. They go on while it stands
 * still, or an average of its speed would never fall.
 */
export class ProgressMeter {
  readonly #clock: Pick<Clock, "elapsed" | "every">;
  readonly #send: (progress: TransferProgress) => void;
  #received = 0;
  #total: number | null = null;
  #timer: Timer | null = null;
  #sample = { at: 0, received: 0 };
  /** Before the first byte the connection is made: that is no part of the speed. */
  #isMoving = false;

  constructor(clock: Pick<Clock, "elapsed" | "every">, send: (progress: TransferProgress) => void) {
    this.#clock = clock;
    this.#send = send;
  }

  report(received: number, total: number | null): void {
    this.#received = received;
    this.#total = total;
    if (!this.#timer) {
      this.#restartSample();
      this.#tell(0);
      this.#timer = this.#clock.every(REPORT_MS, () => this.#measure());
    } else if (!this.#isMoving && received > this.#sample.received) {
      this.#isMoving = true;
      this.#restartSample();
      this.#tell(0);
    } else if (received < this.#sample.received) this.#restartSample();
  }

  stop(): void {
    this.#timer?.cancel();
  }

  #measure(): void {
    const { at, received } = this.#sample;
    const elapsed = this.#clock.elapsed() - at;
    if (!this.#isMoving || elapsed <= 0) return;
    this.#restartSample();
    this.#tell(Math.round((Math.max(0, this.#received - received) * 1000) / elapsed));
  }

  #restartSample(): void {
    this.#sample = { at: this.#clock.elapsed(), received: this.#received };
  }

  #tell(speed: number): void {
    this.#send({ received: this.#received, total: this.#total, speed });
  }
}
