import { hasErrorCode, isOutOfReach } from "../../backend/api-exception.ts";
import { mimeTypeForFileName } from "../../formats/mime-types.ts";
import type { Clock, Timer } from "../../toolkit/clock.ts";
import type { DriveApi, UploadTarget } from "../drive-api.ts";
import { ServerTransfers } from "../server-transfers.ts";
import type { FoundUpload } from "./kept-upload.ts";
import { UploadException } from "./upload-exception.ts";
import type { UploadSource } from "./upload-source.ts";
import type { UploadTransport } from "./upload-transport.ts";

export type DriveTransferState = "queued" | "uploading" | "done" | "failed" | "cancelled";

export interface DriveUploadQueueOptions {
  readonly api: DriveApi;
  readonly clock: Clock;
  readonly transport: Pick<UploadTransport, "sendFileRange">;
  /** Frees what the server keeps of an upload, in the name of the queue's account, whoever is signed in by then. */
  readonly deleteUpload: (uploadId: string) => Promise<void>;
  /** Deletes the copy of a file that won't be sent any more. */
  readonly releaseCopy: (path: string) => Promise<void>;
  /** Writes an upload down, so that the next start of the app can go on with it. */
  readonly keepUpload: (item: DriveUploadItem) => void;
  /** Keeps the next start of the app from going on with an upload. The copy of its file stays for now. */
  readonly forgetUpload: (item: DriveUploadItem) => void;
}

const RUNNING_TOGETHER = 2;
/** Files from this size on go in parts: after a failure, only what is missing is sent again. */
const MULTIPART_BYTES = 64 * 1024 * 1024;
const PROGRESS_STEP = 0.01;
/** What the server says when nothing of an upload can be used any more. */
const SESSION_ENDED = ["upload_expired", "not_found", "size_mismatch"];
/** How long it waits after a try that didn't get through, and after many of them. */
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;

/** One file on its way into the drive. Only its queue changes it. */
export class DriveUploadItem {
  readonly id: number;
  readonly source: UploadSource;
  /** Where somebody wants it; null for the drive's top level. */
  readonly targetFolderId: string | null;
  /** Where it goes: another device may have deleted its folder. */
  folderId: string | null;
  /** Whether it goes into the private space, or is there by now: once that is locked, nobody shall read its name. */
  isPrivate: boolean;
  /** When it was added, in milliseconds since 1970. */
  readonly added: number;
  state: DriveTransferState = "queued";
  bytesSent = 0;
  /** Why the last try has failed. One that is queued all the same only waits for a network. */
  error: unknown = null;
  /** How often it didn't get through since somebody asked for it. */
  interruptions = 0;
  /** The server's id of the upload, while the server keeps something of it. */
  uploadId: string | null = null;
  /** Null for a file that goes in one piece. */
  partCount: number | null = null;
  /** Whether all bytes have been sent, and only the server's confirmation is missing. */
  allBytesSent = false;
  /** The file that it has become. */
  resultFileId: string | null = null;
  /** Where that has arrived; null at the drive's top level. */
  resultFolderId: string | null = null;
  run = new AbortController();
  /** Settles when the server has deleted what it kept of the last try. */
  pendingRelease: Promise<void> = Promise.resolve();

  constructor(fields: Pick<DriveUploadItem, "id" | "source" | "targetFolderId" | "isPrivate" | "added">) {
    this.id = fields.id;
    this.source = fields.source;
    this.targetFolderId = fields.targetFolderId;
    this.folderId = fields.targetFolderId;
    this.isPrivate = fields.isPrivate;
    this.added = fields.added;
  }

  /** 0 to 1 */
  get fraction(): number {
    if (this.source.size === 0) return this.state === "done" ? 1 : 0;
    return Math.min(Math.max(this.bytesSent / this.source.size, 0), 1);
  }

  /** The file that it has become or, before that, the folder that it goes to. */
  get placeId(): string | null {
    return this.resultFileId ?? this.folderId;
  }

  get isWaitingOrRunning(): boolean {
    return this.state === "queued" || this.state === "uploading";
  }
}

/**
 * Everything that the drive transfers for one account: its uploads, and what the server does for it.
 *
 * A failed upload keeps what has arrived as far as the server does, and a retry sends the rest. Without a network nothing
 * fails: the uploads wait for it. Once the queue is stopped, nothing of it goes on: another account may be signed in.
 */
export class DriveUploadQueue extends ServerTransfers {
  readonly #options: DriveUploadQueueOptions;
  #uploads: readonly DriveUploadItem[] = [];
  #lastId = -1;
  #runs = new Set<Promise<void>>();
  /** While this timer runs, the server can't be reached, and no upload begins. */
  #pause: Timer | null = null;
  #nextPauseMs = FIRST_PAUSE_MS;
  #completed: { readonly count: number; readonly last: DriveUploadItem | null } = { count: 0, last: null };
  #failed: { readonly count: number; readonly last: DriveUploadItem | null } = { count: 0, last: null };

  constructor(options: DriveUploadQueueOptions) {
    super(options.api, options.clock);
    this.#options = options;
    this.onDispose(() => {
      this.#pause?.cancel();
      for (const { run } of this.#uploads) run.abort();
    });
  }

  /** In the order in which they were added. */
  get uploads(): readonly DriveUploadItem[] {
    return this.#uploads;
  }

  /** How many uploads have arrived, and the last of them. */
  get completed() {
    return this.#completed;
  }

  /** How many tries have failed, and the last upload that did. */
  get failed() {
    return this.#failed;
  }

  /** What still wants somebody's attention. Cloud downloads don't: they go on without the app. */
  get activeCount(): number {
    const uploads = this.#uploads.filter((item) => item.isWaitingOrRunning || item.state === "failed");
    return uploads.length + this.jobs.filter(({ isRunning }) => isRunning).length;
  }

  addUploads(sources: readonly UploadSource[], targetFolderId: string | null, isPrivate = false): void {
    if (this.isStopped) {
      // The files were picked for an account that has gone meanwhile.
      for (const { path } of sources) void this.#options.releaseCopy(path);
      return;
    }
    const added = this.#options.clock.now();
    this.#add(
      sources.map((source) => new DriveUploadItem({ id: ++this.#lastId, source, targetFolderId, isPrivate, added })),
    );
  }

  /** Goes on with what the last run of the app has left. */
  restoreUploads(found: readonly FoundUpload[]): void {
    const items = found.flatMap(({ upload, source }) => {
      if (!source) return [];
      const { targetFolderId, added, uploadId, partCount, allBytesSent } = upload;
      const item = new DriveUploadItem({ id: ++this.#lastId, source, targetFolderId, isPrivate: false, added });
      return [Object.assign(item, { uploadId, partCount, allBytesSent, bytesSent: allBytesSent ? source.size : 0 })];
    });
    this.#add(items);
  }

  #add(items: readonly DriveUploadItem[]): void {
    this.#uploads = [...this.#uploads, ...items];
    for (const item of items) this.#options.keepUpload(item);
    this.notify();
    this.tryAgain();
  }

  /** Doesn't wait any longer for the server: there may be a way to it now. */
  tryAgain(): void {
    this.#nextPauseMs = FIRST_PAUSE_MS;
    this.#endPause();
  }

  #endPause(): void {
    this.#pause?.cancel();
    this.#pause = null;
    this.#pump();
  }

  retryUpload(item: DriveUploadItem): void {
    if (item.state !== "failed" && item.state !== "cancelled") return;
    item.state = "queued";
    item.error = null;
    item.interruptions = 0;
    if (!item.allBytesSent) item.bytesSent = 0;
    this.#options.keepUpload(item);
    this.notify();
    this.tryAgain();
  }

  cancelUpload(item: DriveUploadItem): void {
    if (item.state === "uploading") {
      item.run.abort();
      // It ends when the server has answered. If the app is closed before, the next start mustn't go on with the upload.
      this.#options.forgetUpload(item);
    }
    if (item.state !== "queued" && item.state !== "failed") return;
    this.#endAsCancelled(item);
    this.notify();
  }

  /** Takes everything off the list that has come to an end. */
  clearFinished(): void {
    for (const item of this.#uploads) {
      if (item.isWaitingOrRunning) continue;
      this.#releaseSession(item);
      void this.#options.releaseCopy(item.source.path);
    }
    this.#uploads = this.#uploads.filter((item) => item.isWaitingOrRunning);
    this.clearFinishedJobs();
    this.notify();
  }

  /** For files that have been moved to the private space, and those on their way into folders that have. */
  hideNames(ids: ReadonlySet<string>): void {
    for (const item of this.#uploads) {
      if (!ids.has(item.placeId ?? "")) continue;
      item.isPrivate = true;
      this.#options.forgetUpload(item);
    }
    this.notify();
  }

  /**
   * Ends everything, here and on the server, and answers the names of the files that hadn't arrived. Those of private
   * ones stay untold.
   */
  async stopAll(): Promise<readonly string[]> {
    const items = this.#uploads;
    const unfinished = items.filter((item) => item.isWaitingOrRunning || item.state === "failed");
    this.stopAsking();
    for (const item of unfinished) this.cancelUpload(item);
    await Promise.all(this.#runs);
    await Promise.all(items.map(({ pendingRelease }) => pendingRelease));
    await Promise.all(items.map(({ source }) => this.#options.releaseCopy(source.path)));
    this.dispose();
    return unfinished.filter(({ state, isPrivate }) => state !== "done" && !isPrivate).map(({ source }) => source.name);
  }

  #pump(): void {
    while (!this.isStopped && !this.#pause && this.#runs.size < RUNNING_TOGETHER) {
      const queued = this.#uploads.filter(({ state }) => state === "queued");
      if (queued.length === 0) return;
      // One that never gets through doesn't hold up the others.
      const item = queued.reduce((first, other) => (other.interruptions < first.interruptions ? other : first));
      item.state = "uploading";
      item.run = new AbortController();
      const run = this.#runUpload(item).finally(() => {
        this.#runs.delete(run);
        this.#pump();
      });
      this.#runs.add(run);
      this.notify();
    }
  }

  async #runUpload(item: DriveUploadItem): Promise<void> {
    const { signal } = item.run;
    const isGoingOn = item.uploadId !== null;
    try {
      await item.pendingRelease;
      if (!item.allBytesSent)
        await (item.source.size < MULTIPART_BYTES ? this.#uploadWhole(item) : this.#uploadMultipart(item));
      const file = await unlessStopped(signal, () => this.api.completeUpload(item.uploadId!));
      item.uploadId = null;
      item.resultFileId = file.id;
      item.resultFolderId = file.parentId;
      item.state = "done";
      item.error = null;
      this.tryAgain();
      this.#completed = { count: this.#completed.count + 1, last: item };
      void this.#options.releaseCopy(item.source.path);
    } catch (error) {
      if (signal.aborted) this.#endAsCancelled(item);
      else this.#endTry(item, error, isGoingOn);
    }
    this.notify();
  }

  /** What becomes of an upload that has failed. `wasGoingOn`: the server had something of it from an earlier try. */
  #endTry(item: DriveUploadItem, error: unknown, wasGoingOn: boolean): void {
    const isFolderGone = item.uploadId === null && hasErrorCode(error, "not_found");
    if (!this.#canResumeAfter(item, error)) this.#releaseSession(item);
    item.error = error;
    item.state = "queued";
    if (isNetworkError(error)) {
      item.interruptions++;
      this.#waitForNetwork();
      return;
    }
    // The server has given up what it had of it, perhaps days ago: it begins anew.
    if (wasGoingOn && hasErrorCode(error, ...SESSION_ENDED)) return;
    const topLevel = item.isPrivate ? this.api.vaultRootId : null;
    const isLocked = item.isPrivate && topLevel === null;
    if (isFolderGone && !isLocked && item.folderId !== topLevel) {
      // Another device has deleted it: as on the server, the file then belongs to the top level.
      item.folderId = topLevel;
      item.error = null;
      return;
    }
    item.state = "failed";
    this.#failed = { count: this.#failed.count + 1, last: item };
  }

  #waitForNetwork(): void {
    if (this.#pause || this.isStopped) return;
    this.#pause = this.#options.clock.after(this.#nextPauseMs, () => this.#endPause());
    this.#nextPauseMs = Math.min(2 * this.#nextPauseMs, LONGEST_PAUSE_MS);
  }

  #endAsCancelled(item: DriveUploadItem): void {
    item.state = "cancelled";
    this.#releaseSession(item);
    this.#options.forgetUpload(item);
  }

  async #uploadWhole(item: DriveUploadItem): Promise<void> {
    const { signal } = item.run;
    const target = await unlessStopped(signal, () => this.api.createUpload(announcementOf(item)));
    item.uploadId = target.uploadId;
    await this.#send(item, target, 0, null);
    item.bytesSent = item.source.size;
    item.allBytesSent = true;
    // Otherwise the next start might send it once more.
    this.#options.keepUpload(item);
  }

  async #uploadMultipart(item: DriveUploadItem): Promise<void> {
    const { signal } = item.run;
    if (item.uploadId === null) {
      const created = await unlessStopped(signal, () => this.api.createMultipartUpload(announcementOf(item)));
      item.uploadId = created.uploadId;
      item.partCount = created.partCount;
      this.#options.keepUpload(item);
    }
    const uploadId = item.uploadId;
    const parts = await unlessStopped(signal, () => this.api.listUploadParts(uploadId));
    item.bytesSent = parts.values().reduce((sum, size) => sum + size, 0);
    this.notify();
    for (let part = 1; part <= item.partCount!; part++) {
      if (parts.has(part)) continue;
      const target = await unlessStopped(signal, () => this.api.partUploadTarget(uploadId, part));
      const before = item.bytesSent;
      await this.#send(item, target, target.offset, target.length);
      item.bytesSent = before + target.length;
    }
    item.allBytesSent = true;
  }

  async #send(item: DriveUploadItem, target: UploadTarget, offset: number, length: number | null): Promise<void> {
    const { signal } = item.run;
    const before = item.bytesSent;
    let told = item.fraction;
    const { method, url, headers } = target;
    const range = { path: item.source.path, offset, length, method, url, headers };
    await unlessStopped(signal, () =>
      this.#options.transport.sendFileRange(range, signal, (sent) => {
        item.bytesSent = before + sent;
        if (item.fraction < told + PROGRESS_STEP) return;
        told = item.fraction;
        this.notify();
      }),
    );
  }

  /** Whether the server still has what was sent, so that a retry needs only the rest. */
  #canResumeAfter(item: DriveUploadItem, error: unknown): boolean {
    if (item.partCount === null) return item.allBytesSent && isNetworkError(error);
    if (hasErrorCode(error, "upload_incomplete")) item.allBytesSent = false;
    return !hasErrorCode(error, ...SESSION_ENDED);
  }

  /** Forgets what has arrived, here at once and on the server in the background. */
  #releaseSession(item: DriveUploadItem): void {
    const { uploadId } = item;
    item.uploadId = null;
    item.partCount = null;
    item.allBytesSent = false;
    item.bytesSent = 0;
    if (uploadId !== null) item.pendingRelease = this.#options.deleteUpload(uploadId).catch(() => {});
  }
}

/** Asks the server, unless the upload was stopped: somebody else may be signed in by then. */
async function unlessStopped<T>(signal: AbortSignal, ask: () => Promise<T>): Promise<T> {
  signal.throwIfAborted();
  return await ask();
}

function announcementOf({ source, folderId }: DriveUploadItem) {
  const { name, size, contentType } = source;
  return { name, size, contentType: contentType ?? mimeTypeForFileName(name), parentId: folderId };
}

function isNetworkError(error: unknown): boolean {
  return error instanceof UploadException ? error.failure === "network" : isOutOfReach(error);
}
