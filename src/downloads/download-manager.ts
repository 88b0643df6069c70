import { JsonFileStore, readJsonFile } from "../data/json-file-store.ts";
import type { BackgroundWorkers } from "../platform/background-workers.ts";
import type { BegunDownload, BegunDownloads } from "../platform/engine/begun-downloads.ts";
import type { DownloadRequest } from "../platform/engine/engine-messages.ts";
import type { Files } from "../platform/files.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText, reportError } from "../toolkit/error-reporter.ts";
import type { DownloadHints } from "./download-engine.ts";
import { DownloadAborted, DownloadFailure, failureFromFileError } from "./download-failure.ts";
import { fileNamesFor, sanitizeDownloadFileName, withResultExtension } from "./download-file-name.ts";
import { DownloadFolder, nameOf } from "./download-folder.ts";
import { DownloadTask, type DownloadTaskFields, type DownloadTaskView } from "./download-task.ts";
import { ProgressMeter } from "./progress-meter.ts";
import type { TransferNews, TransferProgress } from "./transfer-calls.ts";
import { isLoadableKind, TransferWorkers } from "./transfer-workers.ts";

/** How many attempts may fail one after the other without a single new byte. */
const MOST_ATTEMPTS = 3;
/** How long the engine's transfer may stand still. */
const PATIENCE_MS = 60_000;
/** Nothing tells when a network stops costing money, so that is asked from time to time. */
const LOOK_AT_NETWORK_MS = 5_000;

/** What somebody wants to be downloaded. */
export interface DownloadSpec {
  readonly url: string;
  readonly fileName: string;
  /** "file" when nothing is said, "hls" for a stream. */
  readonly kind?: string;
  readonly hints?: DownloadHints;
  readonly headers?: Readonly<Record<string, string>>;
  readonly pageUrl?: string | null;
  readonly tabId?: number | null;
  /** Whose cookies it needs. With "incognito" its record goes with those tabs, and its finished file stays. */
  readonly storage?: string;
  /** Whether it was found on a page by the app, not offered by the page. */
  readonly sniffed?: boolean;
  readonly wifiOnly?: boolean;
  /** The engine's own download of it, which may have begun before the person was asked. */
  readonly begun?: BegunDownload | null;
  readonly size?: number | null;
}

/** What the manager needs of the page engine. */
export interface DownloadNetwork {
  /** A local address that gives the task's source as its page would get it; null when there is no such source. */
  openSource(task: DownloadTask): Promise<string | null>;
  closeSource(address: string): Promise<unknown>;
  /** Another address of the same file, for one that has expired; null when there is none. */
  renewUrl(task: DownloadTask): Promise<string | null>;
  isMetered(): Promise<boolean>;
  isOnline(): boolean;
}

export interface DownloadManagerOptions {
  /** Holds the list, the finished files and those on their way. */
  readonly directory: string;
  readonly files: Files;
  readonly workers: BackgroundWorkers;
  readonly begun: BegunDownloads;
  readonly network: DownloadNetwork;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
}

/**
 * The downloads of the app: which there are, which of them run, and what becomes of them.
 *
 * No byte passes through here. Workers on the host load the files; this object starts and stops them and keeps the list
 * on the disk. Whatever a person has done, and whatever a kill must not undo, is written at once: a task before it
 * begins, what its part belongs to before the part, its last name before the file gets it.
 */
export class DownloadManager extends ChangeNotifier {
  readonly #options: DownloadManagerOptions;
  readonly #folder: DownloadFolder;
  readonly #transfers: TransferWorkers;
  readonly #store: JsonFileStore;
  readonly #tasks = new Map<string, DownloadTask>();
  readonly #views = new Map<string, DownloadTaskView>();
  #list: readonly DownloadTaskView[] = [];
  #lastSerial = 0;
  #limit = 3;
  #isScheduling = false;
  #mustScheduleAgain = false;
  #save: { readonly written: Promise<void>; hasBegun: boolean } | null = null;
  #networkTimer: Timer | null = null;

  constructor(options: DownloadManagerOptions) {
    super();
    const { directory, files, clock, lifecycle, workers } = options;
    this.#options = options;
    this.#folder = new DownloadFolder(files, directory);
    const onError = (error: unknown) => debugPrint(`downloads not saved: ${errorText(error)}`);
    this.#store = new JsonFileStore(this.#folder.pathOf("downloads.json"), { files, clock, lifecycle, onError });
    this.#transfers = new TransferWorkers(workers, this.#news);
    this.onDispose(() => this.#networkTimer?.cancel());
  }

  /** All tasks, the oldest first. The same array until one has changed. */
  get taskViews(): readonly DownloadTaskView[] {
    return this.#list;
  }

  /** The tasks that were enqueued with such a hint, each with what it says; the newest is the last one. */
  tasksWith(hint: keyof DownloadHints): readonly (readonly [value: string, view: DownloadTaskView])[] {
    return [...this.#tasks.values()].flatMap(({ id, hints: { [hint]: value } }) => {
      const view = this.#views.get(id);
      return view && typeof value === "string" ? [[value, view] as const] : [];
    });
  }

  /** Settles when a task has come to an end, whichever that is; null when it was removed. */
  whenOver(id: string): Promise<DownloadTaskView | null> {
    return new Promise((resolve) => {
      const look = () => {
        const view = this.#views.get(id) ?? null;
        if (view && !["completed", "failed", "canceled"].includes(view.state)) return;
        stop();
        resolve(view);
      };
      const stop = this.subscribe(look);
      look();
    });
  }

  /** Answers the id of the new task, once it is sure to be there after a restart as well. */
  async enqueue(spec: DownloadSpec): Promise<string> {
    const { url, kind = spec.sniffed ? "stream" : "file", headers = {}, begun = null } = spec;
    const keyHeaders = pick(headers, /server-side-encryption-customer|encryption-key/i);
    const task = this.#addTask(spec.fileName, {
      url,
      headers: pick(headers, /^(referer|user-agent|origin|accept|accept-language)$/i),
      keyHeaders: Object.keys(keyHeaders).length > 0 ? keyHeaders : null,
      pageUrl: spec.pageUrl ?? null,
      tabId: spec.tabId ?? null,
      kind,
      hints: { ...spec.hints, ...(begun && { begun: begun.id, canWait: begun.canWait }) },
      storage: spec.storage ?? "",
      sniffed: spec.sniffed ?? false,
    });
    task.wifiOnly = spec.wifiOnly ?? false;
    task.total = spec.size ?? null;
    if (!isLoadableKind(kind)) task.set({ state: "failed", error: "unsupported" });
    await this.#changed(task);
    this.#schedule();
    return task.id;
  }

  /** Has the engine keep what it has begun of a page's download, for `enqueue`. Null when it knows of none. */
  async keepBegun(request: DownloadRequest): Promise<BegunDownload | null> {
    return this.#options.begun.keep({ ...request } as DownloadRequest);
  }

  async pause(id: string): Promise<void> {
    const task = this.#tasks.get(id);
    if (!task?.canPause || (task.state !== "queued" && task.state !== "running")) return;
    await this.#stop(task, "paused");
  }

  async resume(id: string): Promise<void> {
    const task = this.#tasks.get(id);
    if (task?.state !== "paused") return;
    await this.#enqueueAgain(task);
  }

  /** Loads a task now that was to wait for a network without costs. */
  async loadNow(id: string): Promise<void> {
    const task = this.#tasks.get(id);
    if (!task?.wifiOnly) return;
    task.wifiOnly = false;
    await this.#changed(task);
    this.#schedule();
  }

  /** Loads what has failed, was cancelled, or is missing by now. */
  async retry(id: string): Promise<void> {
    const task = this.#tasks.get(id);
    const isOver = task?.state === "failed" || task?.state === "canceled";
    if (!task || !isOver || task.isCanceling || task.isRemoved || task.error === "unsupported") return;
    if (task.error === "fileMissing") task.received = 0;
    await this.#enqueueAgain(task);
  }

  /** Ends a task and deletes what has come of it. It stays in the list. */
  async cancel(id: string): Promise<void> {
    const task = this.#tasks.get(id);
    if (!task || task.state === "completed" || task.isRemoved) return;
    task.isCanceling = true;
    try {
      await this.#stop(task, "canceled");
      await this.#deleteParts(task);
      task.set({ received: 0, memo: {}, isMoving: false });
    } finally {
      task.isCanceling = false;
    }
    await this.#changed(task);
  }

  /** Takes a task out of the list; a finished file stays unless `deleteFile` says otherwise. */
  async removeTask(id: string, { deleteFile = false }: { deleteFile?: boolean } = {}): Promise<void> {
    const task = this.#tasks.get(id);
    if (!task || task.isRemoved) return;
    task.isRemoved = true;
    // If the app is killed from here on, the record stays, and with it the way to delete what is left.
    if (task.state !== "completed") await this.#stop(task, "canceled");
    else this.#publish(task);
    await this.#deleteParts(task);
    // Meanwhile its file may have turned out to be gone, and another one to have got the name.
    if (deleteFile && task.state === "completed") await this.#folder.delete(task.filePath);
    this.#tasks.delete(id);
    await this.#changed(task);
  }

  /** How many tasks may run side by side. Those that do already go on. */
  setConcurrency(count: number): void {
    const limit = Math.max(1, count);
    if (limit === this.#limit) return;
    this.#limit = limit;
    this.#schedule();
  }

  /** Tells of finished files that have been deleted or moved since. */
  async verifyCompletedFiles(): Promise<void> {
    const completed = [...this.#tasks.values()].filter(({ state }) => state === "completed");
    if (completed.length === 0) return;
    const there = await this.#folder.sizes();
    const missing = completed.filter((task) => task.state === "completed" && !there.has(nameOf(task.filePath)));
    for (const task of missing) task.set({ state: "failed", error: "fileMissing" });
    if (missing.length > 0) await this.#changed(...missing);
  }

  /** Called when the network has changed: stops what may not go on, and starts what may. */
  async onNetworkChanged(): Promise<void> {
    const isMetered = await this.#isMetered();
    const held = [...this.#tasks.values()].filter(
      ({ state, wifiOnly, isMoving, begun, isRepeatable }) =>
        isMetered && state === "running" && wifiOnly && !isMoving && (begun === null || isRepeatable),
    );
    await Promise.all(held.map((task) => this.#stop(task, "queued")));
    this.#schedule();
  }

  /** Reads the list of the last run, and goes on with it. Before everything else. */
  async restore(): Promise<void> {
    const { files, directory } = this.#options;
    await files.createDirectory(directory);
    const records = await readJsonFile(files, this.#folder.pathOf("downloads.json"));
    const sizes = await this.#folder.sizes();
    for (const record of Array.isArray(records) ? records : []) {
      const task = DownloadTask.fromJson(record);
      if (!task || !/^\d+-\d+$/.test(task.id)) continue;
      const filePath = this.#folder.presentPath(task.filePath);
      if (filePath === null) continue;
      task.filePath = filePath;
      this.#lastSerial = Math.max(this.#lastSerial, task.serial);
      this.#settle(task, sizes);
      this.#tasks.set(task.id, task);
    }
    // Without a list every part would look like a leftover.
    if (records !== null) await this.#deleteLeftovers([...sizes.keys()]);
    await this.#adoptBegun();
    this.#publish(...this.#tasks.values());
    this.#schedule();
  }

  /** Stops everything so that the next run can go on with it. */
  async shutdown(): Promise<void> {
    if (this.disposed) return;
    this.dispose();
    const runs = [...this.#tasks.values()].flatMap(({ run }) => run ?? []);
    for (const { abort } of runs) abort.abort();
    await Promise.all(runs.map(({ ended }) => ended));
    await Promise.all([this.#saveNow(), this.#transfers.stop()]);
  }

  /** What a restored task is really like, by the files that there are. */
  #settle(task: DownloadTask, sizes: ReadonlyMap<string, number>): void {
    const part = sizes.get(`${task.id}.part`);
    const finished = sizes.get(nameOf(task.filePath));
    if (task.state === "running") task.state = "queued";
    // The kill came when the file had its name already.
    if (task.isMoving && part === undefined && finished !== undefined) {
      this.#complete(task, finished);
    } else if (task.state === "completed") {
      if (finished === undefined) task.set({ state: "failed", error: "fileMissing" });
    }
    if (task.state === "completed") return;
    if (part !== undefined) task.received = part;
    else if (!sizes.has(`${task.id}.work`)) task.received = 0;
  }

  /** Parts without a task are those of incognito tabs, or of a task whose removal was cut short. */
  async #deleteLeftovers(names: readonly string[]): Promise<void> {
    for (const name of names) {
      const id = /^(\d+-\d+)\.(part|work)$/.exec(name)?.[1];
      if (id !== undefined && !this.#tasks.has(id)) await this.#folder.delete(this.#folder.pathOf(name));
    }
  }

  /** Makes tasks of the engine's own downloads that have none: the list couldn't be read, or the app was killed. */
  async #adoptBegun(): Promise<void> {
    const known = new Set([...this.#tasks.values()].map((task) => task.begun));
    const found = await this.#options.begun.list().catch((error: unknown) => {
      debugPrint(`downloads of the engine not listed: ${errorText(error)}`);
      return [];
    });
    for (const { id, url, fileName, contentType, headers, wifiOnly, canWait, storage, page } of found) {
      if (known.has(id)) continue;
      const task = this.#addTask(fileName, {
        url,
        headers: Object.fromEntries(headers),
        pageUrl: page,
        hints: { begun: id, canWait, ...(contentType && { mimeType: contentType }) },
        storage,
      });
      task.wifiOnly = wifiOnly;
    }
    if (found.length > 0) await this.#saveNow();
  }

  #addTask(
    fileName: string,
    fields: Omit<DownloadTaskFields, "id" | "serial" | "filePath" | "createdAt">,
  ): DownloadTask {
    const serial = ++this.#lastSerial;
    const createdAt = this.#options.clock.now();
    const filePath = this.#folder.pathOf(sanitizeDownloadFileName(fileName, fields.url));
    const task = new DownloadTask({ ...fields, id: `${createdAt}-${serial}`, serial, filePath, createdAt });
    this.#tasks.set(task.id, task);
    return task;
  }

  async #enqueueAgain(task: DownloadTask): Promise<void> {
    task.set({ state: "queued", finishedAt: null, error: null });
    await this.#changed(task);
    this.#schedule();
  }

  /** Gives the task its new state, then waits until nothing of it runs any more. */
  async #stop(task: DownloadTask, state: "paused" | "queued" | "canceled"): Promise<void> {
    task.state = state;
    task.speed = 0;
    task.run?.abort.abort();
    const saved = this.#changed(task);
    await task.run?.ended;
    await saved;
  }

  #schedule(): void {
    if (this.#isScheduling) {
      this.#mustScheduleAgain = true;
      return;
    }
    this.#isScheduling = true;
    const run = async () => {
      do {
        this.#mustScheduleAgain = false;
        if (!this.disposed) await this.#startQueued();
      } while (this.#mustScheduleAgain);
    };
    run()
      .catch((error: unknown) => reportError(error, "downloads"))
      .finally(() => {
        this.#isScheduling = false;
      });
  }

  async #startQueued(): Promise<void> {
    const isReady = ({ state, run, waitingForKey }: DownloadTask) => state === "queued" && !run && !waitingForKey;
    const isMetered = await this.#isMetered();
    const isOffline = !this.#options.network.isOnline();
    const waits = (task: DownloadTask) =>
      task.wifiOnly && isMetered ? "wifi" : task.waitsFor === "network" && isOffline ? "network" : null;
    const tasks = [...this.#tasks.values()].sort((a, b) => a.serial - b.serial);
    const changed: DownloadTask[] = [];
    for (const task of tasks.filter(isReady)) {
      const waitsFor = waits(task);
      if (waitsFor !== task.waitsFor) changed.push(task.set({ waitsFor }));
      const running = tasks.filter(({ state }) => state === "running").length;
      const hasSlot = running < this.#limit;
      // What the engine has begun and can't continue later doesn't wait for its turn.
      const mustGoOn = task.begun !== null && (!task.isRepeatable || (waitsFor === null && !task.canPause));
      if ((waitsFor === null && hasSlot) || mustGoOn) this.#start(task);
      else if (task.begun !== null) this.#track(task, (signal) => this.#takeBegun(task, signal, false));
    }
    if (changed.length > 0) this.#publish(...changed);
  }

  #start(task: DownloadTask): void {
    task.set({ state: "running", error: null, waitsFor: null });
    this.#track(task, (signal) => this.#runTask(task, signal));
    void this.#changed(task);
  }

  /** Remembers what is done for a task, so that it can be stopped and nothing else begins meanwhile. */
  #track(task: DownloadTask, work: (signal: AbortSignal) => Promise<void>): void {
    const abort = new AbortController();
    const ended = work(abort.signal)
      .catch((error: unknown) => reportError(error, "download"))
      .then(() => {
        task.run = null;
        this.#schedule();
      });
    task.run = { abort, ended };
  }

  async #runTask(task: DownloadTask, signal: AbortSignal): Promise<void> {
    let failures = 0;
    let isRenewed = false;
    while (!signal.aborted) {
      const before = task.received;
      try {
        const extension = await this.#transfer(task, signal);
        if (signal.aborted) break;
        await this.#moveToItsName(task, extension);
        // The app is ending. Its next run finds the file under its name.
        if (this.disposed) return;
        // The task may have been cancelled while the file got its name.
        if (signal.aborted) await this.#folder.delete(task.filePath);
        else {
          this.#complete(task, task.received);
          await this.#changed(task);
          await this.#folder.delete(this.#folder.workOf(task.id));
        }
        return;
      } catch (error) {
        if (signal.aborted || error instanceof DownloadAborted) break;
        const failure = error instanceof DownloadFailure ? error : failureFromFileError(error);
        if (failure.kind === "sourceExpired" && !isRenewed) {
          isRenewed = true;
          const url = await this.#options.network.renewUrl(task).catch(() => null);
          if (signal.aborted) break;
          if (url !== null) {
            task.url = url;
            await this.#changed(task);
            continue;
          }
        }
        task.isMoving = false;
        task.speed = 0;
        failures = task.received > before ? 1 : failures + 1;
        if (failure.retryable && failures < MOST_ATTEMPTS) {
          this.#publish(task);
          await this.#wait(2 ** failures * 1000, signal);
          continue;
        }
        debugPrint(`download failed: ${failure}`);
        const isCutOff = failure.kind === "network" && failure.retryable && !this.#options.network.isOnline();
        if (isCutOff) task.set({ state: "queued", waitsFor: "network" });
        else task.set({ state: "failed", error: failure.kind });
        await this.#changed(task);
        return;
      }
    }
    // The task may go on later, so what the engine has loaded of it is kept.
    if (task.begun !== null && !this.disposed) await this.#takeBegun(task, signal, false);
  }

  /** One attempt. Answers the ending that the file gets, if its content has decided that. */
  async #transfer(task: DownloadTask, signal: AbortSignal): Promise<string | null> {
    const { network } = this.#options;
    const { id, url, kind } = task;
    const source = task.isRepeatable ? await openOrFail(network.openSource(task)) : null;
    try {
      if (task.begun !== null) await this.#takeBegun(task, signal, true);
      if (signal.aborted) throw new DownloadAborted();
      const end = await this.#transfers.run(
        {
          id,
          url,
          kind,
          hints: task.hints,
          gateway: source,
          memo: task.memo,
          outputFile: this.#folder.partOf(id),
          jobDirectory: this.#folder.workOf(id),
        },
        signal,
      );
      if (end.type === "aborted") throw new DownloadAborted();
      if (end.type === "failed") throw new DownloadFailure(end.kind, end.retryable, end.message);
      return end.extension;
    } finally {
      if (source !== null) network.closeSource(source).catch(() => {});
    }
  }

  /**
   * Takes over what the engine has begun of a task: when that is whole or has broken off, or at once. The file engine
   * then finds a part like any other, or the whole file.
   */
  async #takeBegun(task: DownloadTask, signal: AbortSignal, toItsEnd: boolean): Promise<void> {
    const { begun, clock } = this.#options;
    const id = task.begun!;
    const meter = new ProgressMeter(clock, (progress) => this.#progressed(task, progress));
    let progress = await begun.follow(id);
    let movedAt = clock.elapsed();
    try {
      while (toItsEnd && progress?.end === null && !signal.aborted) {
        if (progress.received > task.received) movedAt = clock.elapsed();
        // A new connection may have more luck.
        if (task.canPause && clock.elapsed() - movedAt > PATIENCE_MS) break;
        task.received = progress.received;
        meter.report(progress.received, progress.total ?? task.total);
        progress = await begun.follow(id);
      }
    } finally {
      meter.stop();
    }
    // The app is ending. Its next run takes over what the engine has.
    if (this.disposed) return;
    if (progress?.end === null) {
      await begun.stop(id);
      progress = await begun.follow(id);
    }
    if (progress) {
      const { validator, received, total, end } = progress;
      const isTag = validator?.startsWith('"');
      const size = end === "whole" ? received : total;
      task.memo = {
        ...(validator !== null && { [isTag ? "etag" : "lastModified"]: validator }),
        ...(size !== null && { total: size }),
      };
      task.received = received;
      task.total = size ?? task.total;
      // Saved before the engine hands over the part: the memo, which tells the part's version, and the hint that names
      // the engine's download, in case a kill comes in between.
      await this.#saveNow();
      await begun.take(id, this.#folder.partOf(task.id));
    }
    const { begun: _, canWait: __, ...hints } = task.hints;
    task.hints = hints;
    await this.#changed(task);
  }

  /** Gives the file the first name that is free. The task with that name is saved before the file gets it. */
  async #moveToItsName(task: DownloadTask, extension: string | null): Promise<void> {
    const { files } = this.#options;
    const part = this.#folder.partOf(task.id);
    const info = await files.info(part);
    if (!info) throw new DownloadFailure("writeFailed", false, "the loaded file has gone");
    task.received = info.size;
    for (const name of fileNamesFor(withResultExtension(nameOf(task.filePath), extension))) {
      const target = this.#folder.pathOf(name);
      const wasChosen = task.isMoving && target === task.filePath;
      const earlier = wasChosen ? [] : this.#completedAs(target);
      if (!wasChosen && (await files.info(target))) continue;
      // The finished files of these tasks have been moved or deleted: the new file of that name isn't theirs.
      for (const one of earlier) one.set({ state: "failed", error: "fileMissing" });
      task.filePath = target;
      task.isMoving = true;
      await this.#changed(task, ...earlier);
      if (await files.renameUnlessTaken(part, target)) return;
    }
  }

  /** The tasks whose finished file is supposed to lie there. */
  #completedAs(path: string): DownloadTask[] {
    return [...this.#tasks.values()].filter(({ state, filePath }) => state === "completed" && filePath === path);
  }

  #complete(task: DownloadTask, size: number): void {
    task.set({
      state: "completed",
      error: null,
      finishedAt: this.#options.clock.now(),
      isMoving: false,
      received: size,
      total: size,
      speed: 0,
      memo: {},
    });
  }

  readonly #news: TransferNews = {
    progress: async (id, progress) => {
      const task = this.#tasks.get(id);
      if (task) this.#progressed(task, progress);
    },
    restarted: async (id) => {
      const task = this.#tasks.get(id);
      if (task?.state !== "running") return;
      task.set({ received: 0, memo: {}, restarted: true });
      await this.#changed(task);
    },
    saveMemo: async (id, memo) => {
      const task = this.#tasks.get(id);
      if (task?.state !== "running" || this.disposed) return false;
      task.memo = memo;
      await this.#saveNow();
      return true;
    },
  };

  #progressed(task: DownloadTask, { received, total, speed }: TransferProgress): void {
    if (task.state !== "running") return;
    task.set({ received, total, speed });
    this.#publish(task);
    this.#store.schedule(() => this.#snapshot());
  }

  /** Publishes tasks whose state has changed, and answers when that is on the disk. */
  #changed(...tasks: readonly DownloadTask[]): Promise<void> {
    this.#publish(...tasks);
    return this.#saveNow();
  }

  #publish(...changed: readonly DownloadTask[]): void {
    for (const task of changed) {
      if (task.isRemoved) this.#views.delete(task.id);
      else this.#views.set(task.id, task.view());
    }
    const tasks = [...this.#tasks.values()].sort((a, b) => a.serial - b.serial);
    this.#list = tasks.flatMap(({ id }) => this.#views.get(id) ?? []);
    this.#watchNetwork();
    this.notify();
  }

  /** Several changes at once cost one write; whoever waits for it finds the own change in it. */
  #saveNow(): Promise<void> {
    if (this.#save && !this.#save.hasBegun) return this.#save.written;
    const save = {
      hasBegun: false,
      written: this.#store.flush(() => {
        save.hasBegun = true;
        return this.#snapshot();
      }),
    };
    this.#save = save;
    return save.written;
  }

  #snapshot(): unknown {
    return [...this.#tasks.values()].filter(({ incognito }) => !incognito).map((task) => task.toJson());
  }

  /** Whether the costs of the network matter to any task. */
  get #mindsCosts(): boolean {
    return this.#tasks.values().some(({ wifiOnly, state }) => wifiOnly && (state === "queued" || state === "running"));
  }

  /** Looks at the network from time to time as long as a task cares what it costs. */
  #watchNetwork(): void {
    const isNeeded = this.#mindsCosts;
    if (isNeeded === (this.#networkTimer !== null) || this.disposed) return;
    this.#networkTimer?.cancel();
    const look = () => void this.onNetworkChanged();
    this.#networkTimer = isNeeded ? this.#options.clock.every(LOOK_AT_NETWORK_MS, look) : null;
  }

  /** Whether the network costs money. That is asked only when it matters to a task. */
  async #isMetered(): Promise<boolean> {
    return this.#mindsCosts && (await this.#options.network.isMetered().catch(() => false));
  }

  #wait(ms: number, signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const timer = this.#options.clock.after(ms, resolve);
      signal.addEventListener("abort", () => {
        timer.cancel();
        resolve();
      });
    });
  }

  async #deleteParts(task: DownloadTask): Promise<void> {
    if (task.begun !== null) await this.#options.begun.drop(task.begun).catch(() => {});
    await this.#folder.delete(this.#folder.partOf(task.id));
    await this.#folder.delete(this.#folder.workOf(task.id));
  }
}

async function openOrFail(opening: Promise<string | null>): Promise<string | null> {
  try {
    return await opening;
  } catch (error) {
    throw new DownloadFailure("network", true, errorText(error));
  }
}

function pick(headers: Readonly<Record<string, string>>, names: RegExp): Record<string, string> {
  return Object.fromEntries(Object.entries(headers).filter(([name]) => names.test(name)));
}
