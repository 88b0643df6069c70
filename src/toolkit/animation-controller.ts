import { ChangeNotifier, type ValueListenable } from "./change-notifier.ts";
import { type Curve, linear } from "./curves.ts";
import { FrameTicker } from "./frame-ticker.ts";

/** At rest an animation is "dismissed" at 0 and "completed" at any other value. */
export type AnimationStatus = "dismissed" | "forward" | "reverse" | "completed";

/** A movement to a target: known as a whole when it begins, so that the browser can play it by itself. */
export interface Movement {
  readonly start: number;
  readonly target: number;
  readonly durationMs: number;
  readonly curve: Curve;
}

interface Run {
  readonly step: (elapsed: number) => boolean;
  readonly finish: (completed: boolean) => void;
  readonly movement: Movement | null;
}

export interface AnimationOptions {
  readonly durationMs: number;
  readonly value?: number;
  /** Off: the animation stands still. Components pass `UiContext.tickersEnabled`. */
  readonly enabled?: ValueListenable<boolean> | null;
}

/**
 * A number that moves from 0 to 1 and back, telling its listeners on every frame.
 *
 * Every movement answers whether it came to its end: false when another one, `stop` or a new `value` cut
 * it short. A movement over a part of the way takes that part of the duration.
 */
export class AnimationController extends ChangeNotifier implements ValueListenable<number> {
  durationMs: number;
  readonly #ticker: FrameTicker;
  #value: number;
  #status: AnimationStatus;
  #run: Run | null = null;

  constructor(options: AnimationOptions) {
    super();
    this.durationMs = options.durationMs;
    this.#value = options.value ?? 0;
    this.#status = this.#value === 0 ? "dismissed" : "completed";
    this.#ticker = new FrameTicker((elapsed) => this.#tick(elapsed), options.enabled);
    this.onDispose(() => this.stop());
  }

  get value(): number {
    return this.#value;
  }

  /** Ends a running movement and sets the value. */
  set value(value: number) {
    this.#end(false);
    this.#rest(value);
  }

  get status(): AnimationStatus {
    return this.#status;
  }

  get isAnimating(): boolean {
    return this.#run !== null;
  }

  /** What `animateTo` has begun, until it ends. */
  get movement(): Movement | null {
    return this.#run?.movement ?? null;
  }

  /** How long the current or the last movement has run. */
  get elapsed(): number {
    return this.#ticker.elapsed;
  }

  forward(curve?: Curve): Promise<boolean> {
    return this.animateTo(1, { curve });
  }

  reverse(curve?: Curve): Promise<boolean> {
    return this.animateTo(0, { curve });
  }

  animateTo(target: number, options: { durationMs?: number; curve?: Curve | undefined } = {}): Promise<boolean> {
    const start = this.#value;
    const durationMs = options.durationMs ?? this.durationMs * Math.min(Math.abs(target - start), 1);
    const curve = options.curve ?? linear;
    const step = (elapsed: number) => {
      if (elapsed >= durationMs) {
        this.#value = target;
        return true;
      }
      this.#value = start + (target - start) * curve(elapsed / durationMs);
      return false;
    };
    return this.#start(target < start ? "reverse" : "forward", step, { start, target, durationMs, curve });
  }

  /**
   * Runs from `min` to `max` again and again, going on from the current value. With `reverse` every second
   * period leads back. It ends after `count` periods, the part that lay behind the start included.
   */
  repeat(
    options: { min?: number; max?: number; reverse?: boolean; periodMs?: number; count?: number } = {},
  ): Promise<boolean> {
    const { min = 0, max = 1, reverse = false, periodMs = this.durationMs, count = Number.POSITIVE_INFINITY } = options;
    const span = max - min;
    const ahead = span === 0 ? 0 : Math.min(Math.max((this.#value - min) / span, 0), 1);
    return this.#start("forward", (elapsed) => {
      const periods = periodMs > 0 ? elapsed / periodMs + ahead : count;
      const done = periods >= count;
      const whole = done ? count - 1 : Math.floor(periods);
      const part = done ? 1 : periods - whole;
      const back = reverse && whole % 2 === 1;
      this.#status = back ? "reverse" : "forward";
      this.#value = min + span * (back ? 1 - part : part);
      return done;
    });
  }

  /** Ends a running movement; the value stays where it is. */
  stop(): void {
    if (!this.#run) return;
    this.#end(false);
    this.#rest(this.#value);
  }

  #start(status: AnimationStatus, step: Run["step"], movement: Movement | null = null): Promise<boolean> {
    this.#end(false);
    if (this.disposed) return Promise.resolve(false);
    return new Promise((resolve) => {
      this.#run = { step, finish: resolve, movement };
      this.#status = status;
      // A movement that has reached its end already, such as one with a duration of 0, waits for no frame.
      if (step(0)) {
        this.#end(true);
        this.#rest(this.#value);
        return;
      }
      this.#ticker.start();
      this.notify();
    });
  }

  #tick(elapsed: number): void {
    if (this.#run?.step(elapsed)) {
      this.#end(true);
      this.#rest(this.#value);
    } else this.notify();
  }

  #end(completed: boolean): void {
    const run = this.#run;
    this.#run = null;
    this.#ticker.stop();
    run?.finish(completed);
  }

  #rest(value: number): void {
    this.#value = value;
    this.#status = value === 0 ? "dismissed" : "completed";
    this.notify();
  }
}
