import { isReportingSuppressed } from "../../base/reporting-suppression.ts";
import { type WatchProgress, watchProgressKey } from "../../player/watch-progress.ts";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import { systemClock } from "../../toolkit/clock.ts";
import type { DriveApi, DriveResumeEntry } from "../drive-api.ts";
import type { DriveFile } from "../drive-file.ts";

/** The films of the drive that somebody has begun to watch, on whatever device. */
export class VideoResumes extends ChangeNotifier {
  readonly #api: Pick<DriveApi, "fetchResumeList">;
  readonly #keepsOld: boolean;
  #entries: readonly DriveResumeEntry[] | null = null;
  /** When they were asked for, in milliseconds since 1970. */
  #askedAt = 0;
  #run = 0;
  #reading: Promise<void> = Promise.resolve();

  /** `keepsOld`: what can't be read anew stays as it was, instead of being unknown. */
  constructor(api: Pick<DriveApi, "fetchResumeList">, { keepsOld = false } = {}) {
    super();
    this.#api = api;
    this.#keepsOld = keepsOld;
  }

  /** The last watched one first; null while nobody knows. */
  get entries(): readonly DriveResumeEntry[] | null {
    return this.#entries;
  }

  refresh(): Promise<void> {
    this.#reading = this.#read();
    return this.#reading;
  }

  async #read(): Promise<void> {
    const run = ++this.#run;
    const askedAt = Math.floor(systemClock.now());
    const entries = await this.#api.fetchResumeList().catch(() => null);
    if (run !== this.#run) return;
    if (entries) this.#askedAt = askedAt;
    if (entries || !this.#keepsOld) this.#entries = entries;
    this.notify();
  }

  /**
   * Has the player go on where a film was last stopped, also if that was on another device. What was watched here after
   * `until` doesn't count.
   */
  prepare({ id, name }: DriveFile, until = Number.POSITIVE_INFINITY): void {
    const last = this.#lastStopOf(id);
    if (!last || isReportingSuppressed()) return;
    const own = WatchProgressStore.instance.lastOf(id);
    // A time to come is from when this device's clock was ahead.
    if (own && own.updatedAt <= systemClock.now() && Math.min(own.updatedAt, until) >= last.at) return;
    const source = { progressKey: watchProgressKey(id), showId: id, title: name };
    WatchProgressStore.instance.record(source, last.duration, last.position, last.at);
  }

  /**
   * Whether another device has stopped a film further on, and the player began without having heard of that: it knew only
   * `begun`. Also true while nobody can tell.
   */
  async isFurther({ showId, position }: WatchProgress, begun: WatchProgress | null): Promise<boolean> {
    await this.#reading;
    if (!this.#entries) await this.refresh();
    if (!this.#entries) return true;
    const last = this.#lastStopOf(showId!);
    if (last === null || last.position <= position) return false;
    // The server hears of a place a moment after this device has noted it.
    const isSamePlace = begun !== null && Math.abs(last.position - begun.position) < 1000;
    return !isSamePlace && last.at > (begun?.updatedAt ?? 0);
  }

  #lastStopOf(id: string) {
    const entry = this.#entries?.find(({ file }) => file.id === id);
    return entry ? { ...entry, at: this.#askedAt - entry.age } : null;
  }
}

/** Whole minutes, and never none. */
export function minutesLeft({ position, duration }: Pick<DriveResumeEntry, "position" | "duration">): number {
  return Math.max(Math.ceil(Math.trunc((duration - position) / 1000) / 60), 1);
}
