import { type AppLifecycle, appLifecycle } from "../../../toolkit/app-lifecycle.ts";
import { ChangeNotifier } from "../../../toolkit/change-notifier.ts";
import { type Clock, systemClock, type Timer } from "../../../toolkit/clock.ts";

/**
 * Counts whole seconds down to 0.
 *
 * A phone slows the timers of an app that isn't in front. When it comes back, the wall clock tells what is
 * really left; the count only ever moves down.
 */
export class NCountdown extends ChangeNotifier {
  readonly #clock: Clock;
  readonly #lifecycle: AppLifecycle;
  #remaining = 0;
  #total = 0;
  #run: { readonly deadline: number; readonly timer: Timer; readonly unsubscribe: () => void } | null = null;

  constructor(seconds = 0, { clock = systemClock, lifecycle = appLifecycle } = {}) {
    super();
    this.#clock = clock;
    this.#lifecycle = lifecycle;
    this.onDispose(() => this.cancel());
    if (seconds > 0) this.start(seconds);
  }

  get remaining(): number {
    return this.#remaining;
  }

  /** The seconds of the last start. */
  get total(): number {
    return this.#total;
  }

  /** Begins anew; with 0 it has run out at once. */
  start(seconds: number): void {
    this.cancel();
    this.#total = this.#remaining = Math.max(seconds, 0);
    if (seconds > 0 && !this.disposed) {
      this.#run = {
        deadline: this.#clock.now() + seconds * 1000,
        timer: this.#clock.every(1000, () => this.#moveTo(this.#remaining - 1)),
        unsubscribe: this.#lifecycle.onResume(() => this.#correct()),
      };
    }
    this.notify();
  }

  /** Stops counting; `remaining` stays as it is. */
  cancel(): void {
    this.#run?.timer.cancel();
    this.#run?.unsubscribe();
    this.#run = null;
  }

  #correct(): void {
    if (!this.#run) return;
    const left = Math.ceil(Math.trunc(this.#run.deadline - this.#clock.now()) / 1000);
    if (left < this.#remaining) this.#moveTo(left);
  }

  #moveTo(remaining: number): void {
    this.#remaining = Math.max(remaining, 0);
    if (this.#remaining === 0) this.cancel();
    this.notify();
  }
}
