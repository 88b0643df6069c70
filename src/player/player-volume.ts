import type { Clock, Timer } from "../toolkit/clock.ts";

const BADGE_MS = 800;

/** How loud a player is, and whether its person is changing that right now. */
export class PlayerVolume {
  readonly #apply: (level: number) => void;
  readonly #changed: () => void;
  readonly #clock: Clock;
  #level = 1;
  #muted = false;
  #badge: Timer | null = null;

  constructor(options: { clock: Clock; apply: (level: number) => void; changed: () => void }) {
    this.#clock = options.clock;
    this.#apply = options.apply;
    this.#changed = options.changed;
  }

  /** 0 to 1, and 0 while it is muted. */
  get level(): number {
    return this.#muted ? 0 : this.#level;
  }

  get isBadgeShown(): boolean {
    return this.#badge?.active ?? false;
  }

  /** 0 mutes the player, and keeps the level that comes back with the sound. */
  setLevel(level: number): void {
    this.#muted = level <= 0;
    if (!this.#muted) this.#level = Math.min(level, 1);
    this.#show();
  }

  change(by: number): void {
    this.setLevel(Math.min(Math.max(this.level + by, 0), 1));
  }

  toggleMute(): void {
    this.#muted = !this.#muted;
    this.#show();
  }

  dispose(): void {
    this.#badge?.cancel();
  }

  #show(): void {
    this.#badge?.cancel();
    this.#badge = this.#clock.after(BADGE_MS, this.#changed);
    this.#apply(this.level);
    this.#changed();
  }
}
