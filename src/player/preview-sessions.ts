import { type Clock, systemClock, within } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";

const RELEASE_LIMIT_MS = 3_000;
const PAUSE_MS = 5 * 60_000;

type Release = () => Promise<void>;

/** Keeps previews to one at a time, and off for a while when they don't work. */
export class PreviewSessions {
  /** The previews of the whole app. */
  static readonly shared = new PreviewSessions(systemClock);

  readonly #clock: Clock;
  readonly #active = new Map<object, Release>();
  readonly #pending = new Set<Promise<void>>();
  #offUntil = Number.NEGATIVE_INFINITY;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Whether none may begin now. */
  get blocked(): boolean {
    return this.#clock.now() < this.#offUntil;
  }

  /** `release` ends the preview of `owner` when something else is to play. */
  register(owner: object, release: Release): void {
    this.#active.set(owner, release);
  }

  unregister(owner: object, released: Promise<void>): void {
    this.#active.delete(owner);
    this.#track(released);
  }

  /** Ends all previews but that of `kept`. It never fails, and a preview that doesn't end holds up nothing for long. */
  async release(kept: object | null = null): Promise<void> {
    for (const [owner, release] of this.#active) {
      if (owner === kept) continue;
      this.#active.delete(owner);
      this.#track(Promise.try(release));
    }
    if (this.#pending.size === 0) return;
    const all = Promise.all(this.#pending).then(() => true);
    const isReleased = await within(this.#clock, RELEASE_LIMIT_MS, all, () => false);
    if (isReleased) return;
    debugPrint("preview sessions: release not finished in 3s, going on");
    this.#pending.clear();
  }

  /** Called when a preview has failed: none for 5 minutes, or until the restart on a device that can't show them. */
  pause({ deviceUnable = false } = {}): void {
    if (deviceUnable) {
      this.#offUntil = Number.POSITIVE_INFINITY;
      debugPrint("preview sessions: this device cannot show previews, off until restart");
    } else if (this.#offUntil !== Number.POSITIVE_INFINITY) {
      this.#offUntil = this.#clock.now() + PAUSE_MS;
      debugPrint("preview sessions: a preview failed, no previews for 5 min");
    }
  }

  #track(released: Promise<void>): void {
    const logged = released
      .catch((error: unknown) => debugPrint(`preview sessions: release failed: ${errorText(error)}`))
      .finally(() => this.#pending.delete(logged));
    this.#pending.add(logged);
  }
}
