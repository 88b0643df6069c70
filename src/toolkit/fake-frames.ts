import { installFrameSource } from "./frame-ticker.ts";

/** Frames for tests: nothing is drawn until `draw` is called. */
export class FakeFrames {
  #time = 0;
  #waiting: ((time: number) => void) | null = null;

  constructor() {
    installFrameSource((callback) => {
      this.#waiting = callback;
      return () => {
        this.#waiting = null;
      };
    });
  }

  /** Whether anything waits for a frame; false is rest. */
  get wanted(): boolean {
    return this.#waiting !== null;
  }

  /** Draws a frame every `step` milliseconds until `ms` have passed or nobody wants one any more. */
  async draw(ms = 0, step = 10): Promise<void> {
    const end = this.#time + ms;
    for (;;) {
      const callback = this.#waiting;
      this.#waiting = null;
      callback?.(this.#time);
      for (let i = 0; i < 20; i++) await Promise.resolve();
      if (this.#time >= end || !this.#waiting) break;
      this.#time = Math.min(this.#time + step, end);
    }
    this.#time = end;
  }
}
