import { recordMemberEvent } from "../base/member-events.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type DriveCategoryUsage, type DriveQuota, isDriveAuthError } from "./drive-api.ts";
import type { DriveFile } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";

const MOST_RECENT = 10;

/** What the drive's first page tells: how full it is, and what has come last. */
export class DriveHomeSummary extends ChangeNotifier {
  readonly #drive: Pick<DriveParts, "api" | "queue">;
  #quota: DriveQuota | null = null;
  #usage: readonly DriveCategoryUsage[] = [];
  #recent: readonly DriveFile[] | null = null;
  #error: unknown = null;
  #needsSignIn = false;
  #arrivals = 0;
  #loading: Promise<void> | null = null;
  #loadAgain = false;
  #completed: number;
  #finished: number;

  constructor(drive: Pick<DriveParts, "api" | "queue">) {
    super();
    this.#drive = drive;
    const { queue } = drive;
    this.#completed = queue.completed.count;
    this.#finished = queue.finishedCount;
    this.onDispose(
      queue.subscribe(() => {
        if (queue.completed.count === this.#completed && queue.finishedCount === this.#finished) return;
        this.#completed = queue.completed.count;
        this.#finished = queue.finishedCount;
        void this.load();
      }),
    );
    void this.load();
    recordMemberEvent("drive_opened");
  }

  get quota(): DriveQuota | null {
    return this.#quota;
  }

  get usage(): readonly DriveCategoryUsage[] {
    return this.#usage;
  }

  /** Null until something has been loaded. */
  get recent(): readonly DriveFile[] | null {
    return this.#recent;
  }

  /** Why there is nothing to show. What has been shown once stays. */
  get error(): unknown {
    return this.#error;
  }

  get needsSignIn(): boolean {
    return this.#needsSignIn;
  }

  /** How many files other devices have uploaded since somebody last looked. */
  get arrivals(): number {
    return this.#arrivals;
  }

  /** Calls while it loads lead to one more run. */
  load(): Promise<void> {
    this.#loadAgain = true;
    this.#loading ??= this.#loadWhileNeeded();
    return this.#loading;
  }

  retry(): Promise<void> {
    this.#error = null;
    this.notify();
    return this.load();
  }

  markArrivalsSeen(): void {
    this.#arrivals = 0;
    this.notify();
    this.#drive.api.markArrivalsSeen().catch(() => {});
  }

  async #loadWhileNeeded(): Promise<void> {
    while (this.#loadAgain && !this.disposed) {
      this.#loadAgain = false;
      await this.#loadOnce();
    }
    // Right after the last look at `#loadAgain`: a call in between would wait for a run that is over.
    this.#loading = null;
  }

  async #loadOnce(): Promise<void> {
    const { api } = this.#drive;
    try {
      const [quota, usage, recent] = await Promise.all([
        api.fetchQuota(),
        api.categoryUsage(),
        api.recentFiles({ limit: MOST_RECENT }),
      ]);
      if (this.disposed) return;
      this.#quota = quota;
      this.#usage = usage;
      this.#recent = recent.items;
      this.#error = null;
      this.#needsSignIn = false;
      void this.#loadArrivals();
    } catch (error) {
      if (isDriveAuthError(error)) this.#needsSignIn = true;
      else if (this.#recent === null) this.#error = error;
    }
    if (!this.disposed) this.notify();
  }

  async #loadArrivals(): Promise<void> {
    const count = await this.#drive.api.arrivals().then(
      (arrivals) => arrivals.count,
      () => this.#arrivals,
    );
    if (this.disposed || count === this.#arrivals) return;
    this.#arrivals = count;
    this.notify();
  }
}
