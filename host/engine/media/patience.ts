import type { Clock, Timer } from "../../../src/toolkit/clock.ts";

/**
 * How long a server may be silent of which nothing of the film has come yet: most of these are dead. Afterwards it has
 * as long as the player itself waits.
 */
const SILENCE_MS = 15_000;

export interface FilmProgress {
  /** Some of the film has come since its server was silent the last time. */
  isComing: boolean;
}

/** How long a request of a player waits for its server. Without a clock it waits as long as its client. */
export class Patience {
  /** Aborted when nobody waits any longer. */
  readonly signal: AbortSignal;
  readonly #film: FilmProgress;
  readonly #clock: Clock | null;
  readonly #end = new AbortController();
  #timer: Timer | undefined;

  constructor(film: FilmProgress, client: AbortSignal, clock: Clock | null) {
    this.signal = AbortSignal.any([client, this.#end.signal]);
    this.#film = film;
    this.#clock = clock;
    this.begin();
  }

  /** The server has been silent for too long. */
  get isOver(): boolean {
    return this.#end.signal.aborted;
  }

  /** Begins to wait for the server. */
  begin(): void {
    this.rest();
    this.#timer = this.#clock?.after(SILENCE_MS, () => {
      if (this.#film.isComing) this.#film.isComing = false;
      else this.#end.abort();
    });
  }

  /** Waits no longer: it isn't the server's turn. */
  rest(): void {
    this.#timer?.cancel();
  }

  /** Some of the film has come. */
  restWithFilm(): void {
    this.rest();
    this.#film.isComing = true;
  }
}
