import type { ValueListenable } from "./change-notifier.ts";
import { reportError } from "./error-reporter.ts";

/** Asks for one frame and returns the function that cancels the request. `time` is in milliseconds. */
export type FrameSource = (callback: (time: number) => void) => () => void;

let frameSource: FrameSource = (callback) => {
  const id = setTimeout(() => callback(performance.now()), 16);
  return () => clearTimeout(id);
};

/** The page installs the browser's frames, tests install frames that they draw by hand. */
export function installFrameSource(source: FrameSource): void {
  frameSource = source;
}

type FrameCallback = (time: number) => void;

const running = new Set<FrameCallback>();
let once = new Set<{ readonly call: FrameCallback }>();
let paints = new Set<() => void>();
let inFrame = false;
let cancelRequest: (() => void) | null = null;

/**
 * Calls `callback` when the next frame is about to be drawn; the returned function cancels the call.
 *
 * A page that can't be seen draws no frames: what must happen all the same belongs on a timer.
 */
export function onNextFrame(callback: FrameCallback): () => void {
  const entry = { call: callback };
  once.add(entry);
  schedule();
  return () => {
    once.delete(entry);
    schedule();
  };
}

/**
 * Calls `paint` after all animations of a frame have moved: of the current frame when one is being prepared, else of
 * the next one. The returned function cancels the call.
 */
export function paintSoon(paint: () => void): () => void {
  paints.add(paint);
  schedule();
  return () => {
    paints.delete(paint);
    schedule();
  };
}

/** Asks for a frame only while a callback waits for one: at rest the app costs nothing. */
function schedule(): void {
  if (inFrame) return;
  const wanted = running.size + once.size + paints.size > 0;
  if (wanted && !cancelRequest) cancelRequest = frameSource(drawFrame);
  else if (!wanted && cancelRequest) {
    cancelRequest();
    cancelRequest = null;
  }
}

function drawFrame(time: number): void {
  cancelRequest = null;
  inFrame = true;
  const due = once;
  once = new Set();
  for (const entry of due) guarded(() => entry.call(time));
  for (const tick of Array.from(running)) if (running.has(tick)) guarded(() => tick(time));
  const drawings = paints;
  paints = new Set();
  for (const paint of drawings) guarded(paint);
  inFrame = false;
  schedule();
}

function guarded(step: () => void): void {
  try {
    step();
  } catch (error) {
    reportError(error, "frame callback");
  }
}

/**
 * Calls `onTick` once a frame while it runs, with the milliseconds since its start and since the last tick.
 *
 * While `enabled` is false it asks for no frames and its time stands still: the movement goes on where it
 * was when the page can be seen again.
 */
export class FrameTicker {
  readonly #onTick: (elapsed: number, delta: number) => void;
  readonly #enabled: ValueListenable<boolean> | null;
  #unsubscribe: (() => void) | null = null;
  #elapsed = 0;
  #lastFrame: number | null = null;

  constructor(onTick: (elapsed: number, delta: number) => void, enabled: ValueListenable<boolean> | null = null) {
    this.#onTick = onTick;
    this.#enabled = enabled;
  }

  get isRunning(): boolean {
    return this.#unsubscribe !== null;
  }

  /** How long this run has lasted, without the time in which tickers were off. */
  get elapsed(): number {
    return this.#elapsed;
  }

  /** Starts from 0; its first tick comes with the next frame. */
  start(): void {
    this.stop();
    this.#elapsed = 0;
    this.#unsubscribe = this.#enabled?.subscribe(this.#update) ?? (() => {});
    this.#update();
  }

  stop(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = null;
    this.#update();
  }

  readonly #update = (): void => {
    if (this.isRunning && this.#enabled?.value !== false) {
      if (running.has(this.#tick)) return;
      this.#lastFrame = null;
      running.add(this.#tick);
    } else running.delete(this.#tick);
    schedule();
  };

  readonly #tick = (time: number): void => {
    const delta = this.#lastFrame === null ? 0 : Math.max(time - this.#lastFrame, 0);
    this.#lastFrame = time;
    this.#elapsed += delta;
    this.#onTick(this.#elapsed, delta);
  };
}
