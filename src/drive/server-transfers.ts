import { ApiException, hasErrorCode } from "../backend/api-exception.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { DriveApi } from "./drive-api.ts";
import type { DriveJob } from "./drive-job.ts";
import type { DriveOfflineJob, DriveOfflineState } from "./drive-offline-job.ts";

const REFRESH_MS = 3_000;

/** What the drive's server does for an account beside its requests: jobs on many files, and cloud downloads. */
export class ServerTransfers extends ChangeNotifier {
  protected readonly api: DriveApi;
  readonly #clock: Clock;
  #jobs: readonly DriveJob[] = [];
  readonly #polls = new Map<string, Timer>();
  #cloudDownloads: readonly DriveOfflineJob[] = [];
  #knownStates: ReadonlyMap<string, DriveOfflineState> = new Map();
  #refreshRun = 0;
  #refreshTimer: Timer | null = null;
  #finishedCount = 0;
  /** Whether the account has gone: then nothing more happens in its name. */
  protected isStopped = false;

  constructor(api: DriveApi, clock: Clock) {
    super();
    this.api = api;
    this.#clock = clock;
    this.onDispose(() => this.stopAsking());
  }

  /** In the order in which they were begun. */
  get jobs(): readonly DriveJob[] {
    return this.#jobs;
  }

  /** In the server's order. */
  get cloudDownloads(): readonly DriveOfflineJob[] {
    return this.#cloudDownloads;
  }

  /** Grows whenever the server has finished something: lists of files are out of date then. */
  get finishedCount(): number {
    return this.#finishedCount;
  }

  /** Follows a job that the server has begun. */
  addJob(job: DriveJob): void {
    if (this.isStopped) return;
    this.#jobs = [...this.#jobs, job];
    this.#followJob(job);
    this.notify();
  }

  async cancelJob(id: string): Promise<void> {
    this.#replaceJob(await this.api.cancelJob(id));
  }

  /** Asks for the cloud downloads, and again every few seconds while one of them is on its way. */
  async refreshCloudDownloads(): Promise<void> {
    this.#refreshTimer?.cancel();
    const run = ++this.#refreshRun;
    // What is there stays when the server can't be asked.
    const found = await this.api.fetchOfflineJobs().catch(() => null);
    if (this.isStopped || run !== this.#refreshRun) return;
    if (found) {
      const isNews = ({ id, state }: DriveOfflineJob) =>
        state === "done" && this.#knownStates.has(id) && this.#knownStates.get(id) !== "done";
      this.#finishedCount += found.filter(isNews).length;
      this.#knownStates = new Map(found.map(({ id, state }) => [id, state]));
      this.#cloudDownloads = found;
      this.notify();
    }
    if (this.isStopped || !this.#cloudDownloads.some(({ isActive }) => isActive)) return;
    this.#refreshTimer = this.#clock.after(REFRESH_MS, () => void this.refreshCloudDownloads());
  }

  async retryCloudDownload({ id }: DriveOfflineJob): Promise<void> {
    await this.api.retryOfflineJob(id);
    await this.refreshCloudDownloads();
  }

  async cancelCloudDownload({ id }: DriveOfflineJob): Promise<void> {
    await this.api.cancelOfflineJob(id);
    await this.refreshCloudDownloads();
  }

  protected clearFinishedJobs(): void {
    this.#jobs = this.#jobs.filter(({ isRunning }) => isRunning);
  }

  /** Asks for nothing any more, and drops the answers that still come. */
  protected stopAsking(): void {
    this.isStopped = true;
    this.#refreshTimer?.cancel();
    for (const timer of this.#polls.values()) timer.cancel();
    this.#polls.clear();
  }

  #followJob({ id, isRunning, pollAfterMs }: DriveJob): void {
    this.#polls.get(id)?.cancel();
    this.#polls.delete(id);
    if (isRunning)
      this.#polls.set(
        id,
        this.#clock.after(pollAfterMs, () => void this.#pollJob(id)),
      );
    else this.#finishedCount++;
  }

  async #pollJob(id: string): Promise<void> {
    const known = () => this.#jobs.find((job) => job.id === id);
    try {
      this.#replaceJob(await this.api.fetchJob(id));
    } catch (error) {
      if (!(error instanceof ApiException)) debugPrint(`drive job poll: ${errorText(error)}`);
      const job = known();
      // Only the server can say that a job is gone. After any other failure it is asked again.
      if (job) this.#replaceJob(hasErrorCode(error, "not_found") ? job.withState("failed") : job);
    }
  }

  #replaceJob(job: DriveJob): void {
    const known = this.#jobs.find(({ id }) => id === job.id);
    if (this.isStopped || !known) return;
    this.#jobs = this.#jobs.map((other) => (other === known ? job : other));
    // An answer may have overtaken another: what has finished is counted once.
    if (known.isRunning) this.#followJob(job);
    this.notify();
  }
}
