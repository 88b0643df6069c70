import { appForeground } from "../../base/app-foreground.ts";
import { animationsAllowed } from "../../theme/motion.ts";
import type { AnimationController } from "../../toolkit/animation-controller.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";

/** Whether decoration may move by itself here: not on a covered page, nor against the device's wish for calm. */
export function ambientMotionAllowed(context: UiContext): boolean {
  return animationsAllowed() && context.tickersEnabled.value;
}

/**
 * Repeats an animation for a limited time, then lets it rest.
 *
 * While the app isn't in front the animation stops where it is, and goes on afterwards with the time that it
 * has left. Decoration that never ended would keep the device drawing for ever.
 */
export class LoopingAnimationDriver {
  /** Turns true when the time is spent. */
  readonly done = new ValueNotifier(false);
  readonly #controller: AnimationController;
  readonly #reverse: boolean;
  readonly #repetitions: number;
  readonly #budgetMs: number | null;
  readonly #restValue: number;
  readonly #unsubscribe: () => void;
  #enabled = false;
  #halted = false;
  #segment: { readonly periodMs: number; readonly min: number; readonly max: number } | null = null;
  #spentMs = 0;
  /** The number of the current run: one that was replaced must not count as the end. */
  #run = 0;

  /** Without a budget it plays `repetitions` periods; with `reverse` each of them leads forth and back. */
  constructor(
    controller: AnimationController,
    options: { reverse?: boolean; repetitions?: number; budgetMs?: number; restValue?: number } = {},
  ) {
    this.#controller = controller;
    this.#reverse = options.reverse ?? false;
    this.#repetitions = options.repetitions ?? 2;
    this.#budgetMs = options.budgetMs ?? null;
    this.#restValue = options.restValue ?? 0;
    this.#unsubscribe = appForeground.subscribe(() => this.update());
  }

  /** To be called whenever something around the component has changed. */
  setEnabled(context: UiContext, asked = true): void {
    this.#enabled = asked && ambientMotionAllowed(context);
    this.update();
  }

  /** From now on repeats only a part of the animation. */
  configureSegment(periodMs: number, min: number, max: number): void {
    this.#segment = { periodMs, min, max };
    this.restart();
  }

  /** Begins anew with the whole time. */
  restart(): void {
    this.#halted = false;
    this.#run++;
    this.#spentMs = 0;
    this.done.value = false;
    this.#rest();
    this.update();
  }

  update(): void {
    if (this.#halted) return;
    const controller = this.#controller;
    if (!this.#enabled || this.done.value || !appForeground.value) {
      this.#suspend();
      if (!this.#enabled) this.#rest();
      return;
    }
    if (controller.isAnimating) return;
    const periodMs = this.#segment?.periodMs ?? controller.durationMs;
    const totalMs = this.#budgetMs ?? periodMs * this.#repetitions * (this.#reverse ? 2 : 1);
    const leftMs = totalMs - this.#spentMs;
    if (leftMs <= 0) {
      this.#finish();
      return;
    }
    const run = ++this.#run;
    const { min = 0, max = 1 } = this.#segment ?? {};
    const count = Math.ceil(leftMs / periodMs);
    void controller.repeat({ min, max, reverse: this.#reverse, periodMs, count }).then((completed) => {
      if (completed && run === this.#run) this.#finish();
    });
  }

  /** Stops it until the next `restart`: the owner uses the controller for something else. */
  halt(): void {
    if (!this.#halted) this.#suspend();
    this.#halted = true;
  }

  /** Takes up a new duration of the controller. */
  reflow(): void {
    if (!this.#controller.isAnimating) return;
    this.#suspend();
    this.update();
  }

  dispose(): void {
    this.#run++;
    this.#unsubscribe();
    this.done.dispose();
  }

  #suspend(): void {
    if (!this.#controller.isAnimating) return;
    this.#run++;
    this.#spentMs += this.#controller.elapsed;
    this.#controller.stop();
  }

  #finish(): void {
    this.#rest();
    this.done.value = true;
  }

  #rest(): void {
    this.#controller.value = this.#segment?.min ?? this.#restValue;
  }
}
