import type { Clock, Timer } from "../toolkit/clock.ts";
import type { PlaybackSource } from "./playback-source.ts";
import type { PlayerController } from "./player-controller.ts";
import type { PlayerSnapshot } from "./player-snapshot.ts";

/** Before the first, second and third attempt to go on. */
const RETRY_DELAYS_MS = [3_000, 6_000, 12_000];
/** A playback that comes no further than this after an attempt is as broken as before. */
const PROGRESS_MS = 1_000;

export interface StallGuardOptions {
  readonly controller: PlayerController;
  readonly clock: Clock;
  source(): PlaybackSource;
  /** Called when all attempts have failed, with the last position that was played. */
  onExhausted(lastGoodPosition: number): void;
}

/** Opens a stream again where it was when its connection breaks, and when the network is back. */
export class PlaybackStallGuard {
  readonly #options: StallGuardOptions;
  #timer: Timer | null = null;
  #retries = 0;
  #isRetrying = false;
  #isOffline = false;
  /** Whether the network was gone since the playback last went well. */
  #wentOffline = false;
  #isDisposed = false;
  #lastGoodPosition = 0;
  /** Where the last attempt began. */
  #retriedAt = 0;

  constructor(options: StallGuardOptions) {
    this.#options = options;
  }

  /** Whether an attempt is on its way: until it has failed, the failure before it is none. */
  get retrying(): boolean {
    return this.#isRetrying;
  }

  onSnapshot({ status, position, error }: PlayerSnapshot): void {
    if (!this.#isInCharge || status === "idle" || status === "opening") return;
    if (status !== "error") {
      if (position > 0) this.#lastGoodPosition = position;
      const isStill = this.#isRetrying && status !== "ended" && Math.abs(position - this.#retriedAt) < PROGRESS_MS;
      if (status === "buffering" || isStill) return;
      if (!this.#isOffline) this.#wentOffline = false;
      this.#reset();
    } else if (error?.kind === "network") this.#onNetworkError();
    else this.#reset();
  }

  /** Called when another source begins. */
  startAnew(): void {
    this.#lastGoodPosition = 0;
    this.#reset();
  }

  onOffline(): void {
    if (!this.#isInCharge) return;
    this.#isOffline = true;
    this.#wentOffline = true;
  }

  onOnline(): void {
    if (!this.#isInCharge) return;
    this.#isOffline = false;
    const { status, error } = this.#options.controller.state;
    const isStuck = (status === "buffering" && this.#wentOffline) || this.#isRetrying;
    if (!isStuck && !(status === "error" && error?.kind === "network")) return;
    this.#retries = 0;
    this.#retry();
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#timer?.cancel();
  }

  /** A file has no network to wait for. */
  get #isInCharge(): boolean {
    return !this.#isDisposed && !this.#options.source().isFile;
  }

  #onNetworkError(): void {
    if (this.#timer?.active) return;
    const delay = RETRY_DELAYS_MS[this.#retries];
    if (delay === undefined) {
      const position = this.#lastGoodPosition;
      this.#reset();
      this.#options.onExhausted(position);
      return;
    }
    this.#isRetrying = true;
    if (!this.#isOffline) this.#timer = this.#options.clock.after(delay, () => this.#retry());
  }

  #retry(): void {
    this.#timer?.cancel();
    if (this.#isDisposed) return;
    this.#isRetrying = true;
    this.#retries++;
    this.#retriedAt = this.#lastGoodPosition;
    const { controller, source } = this.#options;
    // How it goes on is told by the next snapshots.
    controller.open(source(), this.#lastGoodPosition || null, { staysPaused: true }).catch(() => {});
  }

  #reset(): void {
    this.#timer?.cancel();
    this.#retries = 0;
    this.#isRetrying = false;
  }
}
