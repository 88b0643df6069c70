import type { Clock, Timer } from "../toolkit/clock.ts";

/** Waits for a pause in the changes before it saves, but never longer than the limit after the first one. */
export class Autosave {
  readonly #clock: Clock;
  readonly #save: () => void;
  #pause: Timer | null = null;
  #limit: Timer | null = null;

  constructor(clock: Clock, save: () => void) {
    this.#clock = clock;
    this.#save = save;
  }

  schedule(): void {
    this.#pause?.cancel();
    this.#pause = this.#clock.after(2_000, this.#save);
    this.#limit ??= this.#clock.after(10_000, this.#save);
  }

  /** Called by every save, since it includes all changes until then. */
  cancel(): void {
    this.#pause?.cancel();
    this.#limit?.cancel();
    this.#pause = this.#limit = null;
  }
}
