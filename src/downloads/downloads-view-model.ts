import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, systemClock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { DownloadManager } from "./download-manager.ts";
import type { DownloadTaskView } from "./download-task.ts";
import { type TransferPace, TransferPaces } from "./transfer-pace.ts";

export type DownloadFilter = "all" | "active" | "done";

/** What the downloads page shows: which tasks, in which order, and which of them are selected. */
export class DownloadsViewModel extends ChangeNotifier {
  readonly manager: DownloadManager;
  readonly #showsIncognito: boolean;
  readonly #paces: TransferPaces;
  #filter: DownloadFilter = "all";
  #searchText = "";
  #views: readonly DownloadTaskView[] = [];
  #active: readonly DownloadTaskView[] = [];
  #done: readonly DownloadTaskView[] = [];
  #isSelecting = false;
  #selected: ReadonlySet<string> = new Set();

  constructor(
    manager: DownloadManager,
    { incognito = false }: { incognito?: boolean } = {},
    clock: Clock = systemClock,
  ) {
    super();
    this.manager = manager;
    this.#showsIncognito = incognito;
    this.#paces = new TransferPaces(clock);
    this.onDispose(manager.subscribe(() => this.#update()));
    this.#update();
    logFailure(manager.verifyCompletedFiles(), "finished files not checked: ");
  }

  /** All tasks that may be seen here. */
  get views(): readonly DownloadTaskView[] {
    return this.#views;
  }

  /** The tasks that aren't finished, the newest first. */
  get active(): readonly DownloadTaskView[] {
    return this.#filter === "done" ? [] : this.#active;
  }

  /** The finished ones, also when their files are gone. */
  get done(): readonly DownloadTaskView[] {
    return this.#filter === "active" ? [] : this.#done;
  }

  /** Without the filter, for screens that have room for both. */
  get allActive(): readonly DownloadTaskView[] {
    return this.#active;
  }

  get allDone(): readonly DownloadTaskView[] {
    return this.#done;
  }

  get filter(): DownloadFilter {
    return this.#filter;
  }

  set filter(filter: DownloadFilter) {
    this.#filter = filter;
    this.#update();
  }

  /** Whether there are tasks of both kinds: else there is nothing to filter. */
  get canFilter(): boolean {
    return this.#views.some(isDone) && this.#views.some((view) => !isDone(view));
  }

  get searchText(): string {
    return this.#searchText;
  }

  set searchText(text: string) {
    this.#searchText = text.trim();
    this.#update();
  }

  get totalSpeed(): number {
    return this.#paces.totalSpeed;
  }

  paceOf(id: string): TransferPace | null {
    return this.#paces.of(id);
  }

  get isSelecting(): boolean {
    return this.#isSelecting;
  }

  /** Only what can be seen counts. */
  get selected(): readonly DownloadTaskView[] {
    return this.#visible().filter(({ id }) => this.#selected.has(id));
  }

  isSelected(id: string): boolean {
    return this.#selected.has(id);
  }

  beginSelection(id: string | null = null): void {
    this.#isSelecting = true;
    this.#selected = new Set(id === null ? [] : [id]);
    this.notify();
  }

  toggle(id: string): void {
    const selected = new Set(this.#selected);
    if (!selected.delete(id)) selected.add(id);
    this.#selected = selected;
    this.notify();
  }

  /** Selects everything that can be seen, or nothing when all of it is selected. */
  toggleAll(): void {
    const ids = this.#visible().map(({ id }) => id);
    this.#selected = new Set(ids.every((id) => this.#selected.has(id)) ? [] : ids);
    this.notify();
  }

  endSelection(): void {
    if (!this.#isSelecting) return;
    this.#isSelecting = false;
    this.#selected = new Set();
    this.notify();
  }

  async removeRecords(ids: readonly string[]): Promise<void> {
    await Promise.all(ids.map((id) => this.manager.removeTask(id)));
    this.#deselect(ids);
  }

  async deleteFiles(ids: readonly string[]): Promise<void> {
    await Promise.all(ids.map((id) => this.manager.removeTask(id, { deleteFile: true })));
    this.#deselect(ids);
  }

  cancelSelected(): Promise<void> {
    return this.#forSelected((id) => this.manager.cancel(id));
  }

  pauseSelected(): Promise<void> {
    return this.#forSelected((id) => this.manager.pause(id));
  }

  resumeSelected(): Promise<void> {
    return this.#forSelected((id) => this.manager.resume(id));
  }

  async pauseAllActive(): Promise<void> {
    for (const { id } of this.active.filter(isUnderWay)) await this.manager.pause(id);
  }

  async resumeAllPaused(): Promise<void> {
    for (const { id } of this.active.filter(({ state }) => state === "paused")) await this.manager.resume(id);
  }

  /** Has `show` open a finished file; false when it has gone, or can't be shown. */
  async openFile(id: string, show: (file: DownloadTaskView) => Promise<boolean>): Promise<boolean> {
    await this.manager.verifyCompletedFiles();
    const view = this.manager.taskViews.find((one) => one.id === id);
    return view?.state === "completed" && (await show(view));
  }

  async #forSelected(act: (id: string) => Promise<void>): Promise<void> {
    for (const { id } of this.selected) await act(id);
    this.endSelection();
  }

  #visible(): DownloadTaskView[] {
    return [...this.active, ...this.done];
  }

  #deselect(ids: readonly string[]): void {
    this.#selected = new Set([...this.#selected].filter((id) => !ids.includes(id)));
    this.notify();
  }

  #update(): void {
    this.#views = shownOf(this.manager.taskViews, this.#showsIncognito);
    this.#paces.follow(this.#views);
    const wanted = this.#searchText.toLowerCase();
    const found = this.#views.filter((view) => titleOf(view).toLowerCase().includes(wanted));
    this.#active = found.filter((view) => !isDone(view)).reverse();
    this.#done = found.filter(isDone).sort((a, b) => b.finishedAt! - a.finishedAt!);
    this.notify();
  }
}

/** The tasks that may be seen: those of incognito tabs only in incognito. */
export function shownOf(views: readonly DownloadTaskView[], showsIncognito: boolean): readonly DownloadTaskView[] {
  return views.filter(({ incognito }) => showsIncognito || !incognito);
}

/** Whether a download has finished, also when its file has gone since: it keeps its place in the list. */
export function isDone({ state, finishedAt }: DownloadTaskView): boolean {
  return finishedAt !== null && (state === "completed" || state === "failed");
}

export function isUnderWay({ state }: DownloadTaskView): boolean {
  return state === "queued" || state === "running";
}

/** The name of a task's file. That of a stream gets its ending when it is there. */
export function titleOf({ filePath }: DownloadTaskView): string {
  return filePath.slice(filePath.lastIndexOf("/") + 1).replace(/\.(m3u8?|mpd)$/i, "");
}
