import { isReportingSuppressed } from "../../base/reporting-suppression.ts";
import { watchProgressKey } from "../../player/watch-progress.ts";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import { systemClock } from "../../toolkit/clock.ts";
import type { DriveApi, DriveResumeEntry } from "../drive-api.ts";
import type { DriveFile } from "../drive-file.ts";

/** The films of the drive that somebody has begun to watch, on whatever device. */
export class VideoResumes extends ChangeNotifier {
  readonly #api: Pick<DriveApi, "fetchResumeList" | "unsentPositions">;
  readonly #keepsOld: boolean;
  #entries: readonly DriveResumeEntry[] | null = null;
  /** When they were asked for, in milliseconds since 1970: they know nothing newer. */
  #askedAt = 0;
  #run = 0;

  /** `keepsOld`: what can't be read anew stays as it was, instead of being unknown. */
  constructor(api: Pick<DriveApi, "fetchResumeList" | "unsentPositions">, { keepsOld = false } = {}) {
    super();
    this.#api = api;
    this.#keepsOld = keepsOld;
  }

  /** The last watched one first; null while nobody knows. */
  get entries(): readonly DriveResumeEntry[] | null {
    return this.#entries;
  }

  async refresh(): Promise<void> {
    const run = ++this.#run;
    const askedAt = Math.floor(systemClock.now());
    const entries = await this.#api.fetchResumeList().catch(() => null);
    if (run !== this.#run) return;
    if (entries) this.#askedAt = askedAt;
    if (entries || !this.#keepsOld) this.#entries = entries;
    this.notify();
  }

  /**
   * Has the player go on where a film was last stopped, also if that was on another device. What was watched here since
   * the list was asked for is newer than the list, and so is what the server couldn't be told.
   */
  prepare({ id, name }: DriveFile): void {
    const entry = this.#entries?.find(({ file }) => file.id === id);
    if (!entry || isReportingSuppressed()) return;
    const own = WatchProgressStore.instance.history().find(({ showId }) => showId === id);
    if (own && (own.updatedAt >= this.#askedAt || this.#api.unsentPositions.value.has(id))) return;
    const source = { progressKey: watchProgressKey(id), showId: id, title: name };
    WatchProgressStore.instance.record(source, entry.duration, entry.position);
  }
}

/** Whole minutes, and never none. */
export function minutesLeft({ position, duration }: Pick<DriveResumeEntry, "position" | "duration">): number {
  return Math.max(Math.ceil(Math.trunc((duration - position) / 1000) / 60), 1);
}
