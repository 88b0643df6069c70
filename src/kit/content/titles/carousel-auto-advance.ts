import { AnimationController } from "../../../toolkit/animation-controller.ts";
import type { Clock, Timer } from "../../../toolkit/clock.ts";

const CYCLE_MS = 6000;
const TICKS = 60;

/**
 * Counts the time for which a slide is shown. Where animations aren't allowed it counts by a timer, and the controller
 * stays at 0.
 */
export class NCarouselAutoAdvance {
  /** How much of the time has passed, 0 to 1. */
  readonly controller = new AnimationController({ durationMs: CYCLE_MS });
  readonly #onCycle: () => void;
  readonly #clock: Clock;
  #timer: Timer | null = null;
  #ticks = 0;
  #finished = false;

  constructor(clock: Clock, onCycle: () => void) {
    this.#clock = clock;
    this.#onCycle = onCycle;
  }

  /** Goes on from where it was paused. Once the time is over, only `reset` starts it anew. */
  start(animate: boolean): void {
    if (this.#finished) return;
    if (!animate) {
      this.#timer ??= this.#clock.every(CYCLE_MS / TICKS, () => {
        if (++this.#ticks === TICKS) this.#finish();
      });
    } else if (!this.controller.isAnimating) {
      void this.controller.forward().then((completed) => {
        // The controller may have been reset in the meantime.
        if (completed && this.controller.value === 1) this.#finish();
      });
    }
  }

  pause(): void {
    this.controller.stop();
    this.#timer?.cancel();
    this.#timer = null;
  }

  reset(): void {
    this.pause();
    this.#finished = false;
    this.#ticks = 0;
    this.controller.value = 0;
  }

  dispose(): void {
    this.pause();
    this.controller.dispose();
  }

  #finish(): void {
    if (this.#finished) return;
    this.#finished = true;
    this.pause();
    this.#onCycle();
  }
}
