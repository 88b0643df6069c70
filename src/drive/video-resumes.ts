import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import { watchProgressKey } from "../player/watch-progress.ts";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { DriveApi, DriveResumeEntry } from "./drive-api.ts";
import type { DriveFile } from "./drive-file.ts";

/** The films of the drive that somebody has begun to watch, on whatever device. */
export class VideoResumes extends ChangeNotifier {
  readonly #api: Pick<DriveApi, "fetchResumeList">;
  readonly #keepsOld: boolean;
  #entries: readonly DriveResumeEntry[] | null = null;
  #run = 0;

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

  async refresh(): Promise<void> {
    const run = ++this.#run;
    const entries = await this.#api.fetchResumeList().catch(() => (this.#keepsOld ? this.#entries : null));
    if (run !== this.#run) return;
    this.#entries = entries;
    this.notify();
  }

  /** Has the player go on where a film was last stopped, also if that was on another device. */
  prepare({ id, name }: DriveFile): void {
    const entry = this.#entries?.find(({ file }) => file.id === id);
    if (!entry || isReportingSuppressed()) return;
    const source = { progressKey: watchProgressKey(id), showId: id, title: name };
    WatchProgressStore.instance.record(source, entry.duration, entry.position);
  }
}

/** Whole minutes, and never none. */
export function minutesLeft({ position, duration }: Pick<DriveResumeEntry, "position" | "duration">): number {
  return Math.max(Math.ceil(Math.trunc((duration - position) / 1000) / 60), 1);
}
