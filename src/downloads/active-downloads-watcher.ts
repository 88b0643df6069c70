import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { DownloadManager } from "./download-manager.ts";
import type { DownloadTaskView } from "./download-task.ts";

/** For a badge: which downloads aren't finished yet, and how many have finished since the watcher began. */
export class ActiveDownloadsWatcher extends ChangeNotifier {
  #tasks: readonly DownloadTaskView[] = [];
  #ids: ReadonlySet<string> = new Set();
  #completedCount = 0;

  constructor(manager: DownloadManager) {
    super();
    this.#follow(manager);
    this.onDispose(
      manager.subscribe(() => {
        this.#follow(manager);
        this.notify();
      }),
    );
  }

  /** Queued, running or paused. Downloads of incognito tabs are left out. */
  get tasks(): readonly DownloadTaskView[] {
    return this.#tasks;
  }

  get ids(): ReadonlySet<string> {
    return this.#ids;
  }

  get completedCount(): number {
    return this.#completedCount;
  }

  #follow({ taskViews }: DownloadManager): void {
    this.#completedCount += taskViews.filter(({ id, state }) => state === "completed" && this.#ids.has(id)).length;
    this.#tasks = taskViews.filter(
      ({ state, incognito }) => !incognito && (state === "queued" || state === "running" || state === "paused"),
    );
    this.#ids = new Set(this.#tasks.map(({ id }) => id));
  }
}
