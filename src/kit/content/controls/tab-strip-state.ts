import type { NRailStretch } from "../../../theme/appearance.ts";
import { reducedMotion } from "../../../theme/motion.ts";
import { AnimationController } from "../../../toolkit/animation-controller.ts";
import type { ValueListenable } from "../../../toolkit/change-notifier.ts";
import { cubicBezier, easeOut } from "../../../toolkit/curves.ts";

/** A box in the strip, in pixels. */
export interface Rect {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export type StripDirection = "horizontal" | "vertical";

/** What an item of a strip is told, so that it can draw itself. */
export interface NIndicatorItem {
  readonly index: number;
  readonly selected: boolean;
  /** 1 for the selected item and 0 for the others, with all steps in between while that changes. */
  readonly selection: ValueListenable<number>;
  /** Runs from 0 to 1 once when the item gets selected: see `pulseOf`. */
  readonly pulse: ValueListenable<number>;
}

const MOVE_MS = 500;
const FADE_MS = 200;
const springy = cubicBezier(0.2, 0.9, 0.25, 1.15);

/**
 * Where the indicator of a strip is: at the selected item, or on its way there. An elastic one reaches out for
 * the new item first and then draws itself together.
 */
export class NTabStripState {
  /** The way to the newly selected item, 0 to 1. */
  readonly move: AnimationController;
  readonly pulse: AnimationController;
  /** How visible the indicator is. With reduced motion it doesn't glide, but fades in at its new place. */
  readonly fade: AnimationController;
  #start: Rect | null = null;
  /** Where an elastic indicator reaches to before it settles. */
  #mid: Rect | null = null;
  #target: Rect | null = null;
  #legMs = 0;
  #index = -1;

  constructor(enabled: ValueListenable<boolean> | null = null) {
    this.move = new AnimationController({ durationMs: MOVE_MS, value: 1, enabled });
    this.pulse = new AnimationController({ durationMs: MOVE_MS, value: 1, enabled });
    this.fade = new AnimationController({ durationMs: FADE_MS, value: 1, enabled });
  }

  /** Null while no item is selected. */
  get currentRect(): Rect | null {
    const [start, mid, target] = [this.#start, this.#mid, this.#target];
    const { value } = this.move;
    if (!target || !start || value >= 1) return target;
    if (!mid) return lerpRect(start, target, springy(value));
    const time = value * (this.#legMs + MOVE_MS);
    const reached = lerpRect(start, mid, springy(Math.min(time, this.#legMs) / MOVE_MS));
    return time <= this.#legMs ? reached : lerpRect(reached, target, springy((time - this.#legMs) / MOVE_MS));
  }

  /**
   * Tells which item is selected now and where it lies. An item that has only changed its size moves the indicator at
   * once.
   */
  select(index: number, rect: Rect | null, direction: StripDirection, stretch: NRailStretch): void {
    if (index === this.#index && sameRect(rect, this.#target)) return;
    const from = this.currentRect;
    const moves = this.#index !== -1 && index !== this.#index && from !== null && rect !== null;
    const glides = moves && !reducedMotion();
    const isElastic = glides && stretch.amount > 0 && stretch.durationMs > 0;
    this.#start = glides ? from : null;
    this.#mid = isElastic ? stretchRect(from, rect, stretch.amount, direction) : null;
    this.#legMs = isElastic ? stretch.durationMs : 0;
    this.#target = rect;
    this.#index = rect ? index : -1;
    this.move.durationMs = this.#legMs + MOVE_MS;
    this.move.value = glides ? 0 : 1;
    if (!moves) return;
    if (glides) {
      this.pulse.value = 0;
      void this.move.forward();
      void this.pulse.forward();
    } else {
      this.fade.value = 0;
      void this.fade.forward();
    }
  }

  dispose(): void {
    for (const controller of [this.move, this.pulse, this.fade]) controller.dispose();
  }
}

/** The indicator on its way, made longer by a share of the distance. */
export function stretchRect(current: Rect, target: Rect, amount: number, direction: StripDirection): Rect {
  if (direction === "vertical") {
    const way = Math.abs(target.top - current.top);
    return { ...target, top: Math.min(target.top, current.top), height: target.height + way * amount };
  }
  const way = Math.abs(target.left - current.left);
  return { ...target, left: Math.min(target.left, current.left), width: target.width + way * amount };
}

/** How strongly a newly selected item beats at a moment of its pulse: it rises quickly and falls slowly. */
export function pulseOf(progress: number): number {
  if (progress <= 0 || progress >= 1) return 0;
  return easeOut(progress < 0.4 ? progress / 0.4 : (1 - progress) / 0.6);
}

function lerpRect(from: Rect, to: Rect, t: number): Rect {
  const mix = (a: number, b: number) => a + (b - a) * t;
  return {
    left: mix(from.left, to.left),
    top: mix(from.top, to.top),
    width: mix(from.width, to.width),
    height: mix(from.height, to.height),
  };
}

function sameRect(a: Rect | null, b: Rect | null): boolean {
  if (!a || !b) return a === b;
  return a.left === b.left && a.top === b.top && a.width === b.width && a.height === b.height;
}
