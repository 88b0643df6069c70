import { appForeground } from "../../base/app-foreground.ts";
import { AnimationController } from "../../toolkit/animation-controller.ts";
import { FrameTicker } from "../../toolkit/frame-ticker.ts";
import type { NCountdown } from "../content/controls/countdown.ts";
import { NParticleBurst } from "./particle-burst.ts";

const CELEBRATION_MS = 900;
/** The longest step in seconds that one frame moves the sparks: a late frame must not throw them across the screen. */
const LONGEST_STEP = 0.05;

/**
 * Burns a fuse in step with a countdown, and celebrates its end.
 *
 * The countdown ticks once a second; between two ticks the fuse follows the frames. Frames are asked for
 * only while the fuse burns or sparks fly, and never in the background or against the wish for calm.
 */
export class CountdownFuse {
  readonly burst = new NParticleBurst();
  /** Runs from 0 to 1 at the end; otherwise it rests at 1. */
  readonly celebration = new AnimationController({ durationMs: CELEBRATION_MS, value: 1 });
  readonly #countdown: NCountdown;
  readonly #ticker = new FrameTicker((elapsed) => this.#onFrame(elapsed));
  readonly #releases: readonly (() => void)[];
  #animated = false;
  #sparkRate = 0;
  #lastFrame = 0;
  #tickTime = 0;
  #remainingAtTick: number;

  constructor(countdown: NCountdown) {
    this.#countdown = countdown;
    this.#remainingAtTick = countdown.remaining;
    this.#releases = [appForeground.subscribe(() => this.#update()), countdown.subscribe(() => this.#onTick())];
  }

  configure(animated: boolean, sparkRate: number): void {
    this.#animated = animated;
    this.#sparkRate = animated ? sparkRate : 0;
    if (!animated) {
      this.burst.clear();
      this.burst.setProgress(this.#progress());
    }
    this.#update();
  }

  dispose(): void {
    for (const release of this.#releases) release();
    this.#ticker.stop();
    this.celebration.dispose();
    this.burst.dispose();
  }

  #progress(): number {
    const { remaining, total } = this.#countdown;
    if (remaining <= 0 || total <= 0) return 1;
    const sinceTick = this.#animated ? Math.min(Math.max((this.#lastFrame - this.#tickTime) / 1000, 0), 1) : 0;
    return Math.min(Math.max((total - this.#remainingAtTick + sinceTick) / total, 0), 0.9999);
  }

  #update(): void {
    const moves = this.#countdown.remaining >= 1 || this.burst.live > 0;
    const runs = this.#animated && appForeground.value && moves;
    if (!runs) this.#ticker.stop();
    else if (!this.#ticker.isRunning) {
      this.#lastFrame = this.#tickTime = 0;
      this.#ticker.start();
    }
  }

  #onFrame(elapsed: number): void {
    const seconds = Math.min((elapsed - this.#lastFrame) / 1000, LONGEST_STEP);
    this.#lastFrame = elapsed;
    const burns = this.#countdown.remaining >= 1;
    this.burst.step(seconds, this.#progress(), burns ? this.#sparkRate : 0);
    if (!burns && this.burst.live === 0) this.#ticker.stop();
  }

  #onTick(): void {
    const { remaining } = this.#countdown;
    const ends = this.#remainingAtTick >= 1 && remaining < 1;
    this.#remainingAtTick = remaining;
    this.#tickTime = this.#lastFrame;
    this.burst.setProgress(this.#progress());
    if (ends && this.#sparkRate > 0) {
      this.burst.explode();
      this.celebration.value = 0;
      void this.celebration.forward();
    }
    this.#update();
  }
}
