import { ApiException, NO_REPLY, SESSION_CHANGED } from "../backend/api-exception.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";

const DELAYS_MS = [30_000, 120_000, 600_000];

/** Does something again after it has failed: after 30 s, 120 s and then every 600 s, until it works. */
export class Retry {
  readonly #clock: Clock;
  readonly #action: () => void;
  #failures = 0;
  #timer: Timer | null = null;

  constructor(clock: Clock, action: () => void) {
    this.#clock = clock;
    this.#action = action;
  }

  /** Whether another attempt will follow. */
  get isWaiting(): boolean {
    return this.#timer?.active ?? false;
  }

  /** Called after each failure. Answers how many milliseconds the next attempt is away. */
  schedule(): number {
    const delay = DELAYS_MS[Math.min(this.#failures, DELAYS_MS.length - 1)]!;
    this.#failures++;
    this.#timer?.cancel();
    this.#timer = this.#clock.after(delay, this.#action);
    return delay;
  }

  /** Called when the action has worked or is wanted no longer. */
  reset(): void {
    this.#failures = 0;
    this.#timer?.cancel();
    this.#timer = null;
  }
}

/** Whether the server has refused a request for good: the same one would be refused again. */
export function isRefusal(error: unknown): error is ApiException {
  if (!(error instanceof ApiException) || error.code === NO_REPLY || error.code === SESSION_CHANGED) return false;
  const status = error.httpStatus ?? 0;
  return status < 500 && status !== 429;
}
