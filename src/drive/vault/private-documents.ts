import { fileInDir } from "../../base/file-in-dir.ts";
import type { DownloadManager } from "../../downloads/download-manager.ts";
import type { Files } from "../../platform/files.ts";
import { logFailure } from "../../toolkit/error-reporter.ts";

/**
 * Files of the private space that were downloaded to be looked at. They go when it is locked.
 *
 * Where they lie is written down for as long as they are there: an app that is killed deletes them when it starts again.
 */
export class PrivateDocuments {
  readonly #files: Files;
  readonly #directory: string;
  readonly #list: string;
  /** Settles when nothing of the last run is left. */
  readonly ready: Promise<void>;
  readonly #open = new Map<string, { path: string | null; readonly remove: () => Promise<void> }>();
  #written: Promise<void> = Promise.resolve();

  constructor(files: Files, directory: string) {
    this.#files = files;
    this.#directory = directory;
    this.#list = fileInDir(directory, "private-documents");
    this.ready = this.#deleteLeftovers();
    logFailure(this.ready, "private documents of the last run: ");
  }

  /** Follows a download: it has its last name only when it is there, and loses it when somebody moves its file away. */
  async add(manager: DownloadManager, id: string): Promise<void> {
    const follow = () => {
      const document = this.#open.get(id);
      const view = manager.taskViews.find((task) => task.id === id);
      if (!document || !view) return end();
      // Until it is there, a file of that name is another one, which must stay.
      const path = view.isMoving || view.state === "completed" ? view.filePath : null;
      if (path === document.path) return;
      document.path = path;
      void this.#write();
    };
    const end = manager.subscribe(follow);
    this.#open.set(id, {
      path: null,
      remove: async () => {
        end();
        await manager.removeTask(id, { deleteFile: true });
      },
    });
    follow();
    await this.#written;
  }

  /** Deletes them all, also those that are still on their way. */
  async deleteAll(): Promise<void> {
    const documents = [...this.#open];
    if (documents.length === 0) return;
    await Promise.all(documents.map(([, { remove }]) => remove()));
    for (const [id] of documents) this.#open.delete(id);
    await this.#write();
  }

  #write(): Promise<void> {
    this.#written = Promise.all([this.#written, this.ready.catch(() => {})]).then(async () => {
      // People may move all that the app keeps, so only the place in it is written down.
      const inApp = `${this.#directory}/`;
      const paths = [...this.#open.values()].flatMap(({ path }) => path?.replace(inApp, "") ?? []);
      await (paths.length > 0
        ? this.#files.writeAtomic(this.#list, JSON.stringify(paths))
        : this.#files.remove(this.#list));
    });
    logFailure(this.#written, "list of private documents: ");
    this.#written = this.#written.catch(() => {});
    return this.#written;
  }

  async #deleteLeftovers(): Promise<void> {
    const text = await this.#files.readText(this.#list);
    if (text === null) return;
    for (const path of JSON.parse(text) as string[]) {
      await this.#files.remove(path.startsWith("/") ? path : fileInDir(this.#directory, path));
    }
    await this.#files.remove(this.#list);
  }
}
