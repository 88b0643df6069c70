import type { Files } from "../platform/files.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { NetCacheTarget } from "./net-worker.ts";

/** Every so many writes into a directory the files that were used least recently are deleted. */
const WRITES_PER_PRUNING = 20;

/** Bodies in files. A cache that can't be read or written is like one that is empty. */
export class NetFileCache {
  readonly #files: Files;
  readonly #clock: Clock;
  readonly #running = new Set<Promise<void>>();
  readonly #writeCounts = new Map<string, number>();

  constructor(files: Files, clock: Clock) {
    this.#files = files;
    this.#clock = clock;
  }

  async read(target: NetCacheTarget): Promise<Uint8Array | null> {
    const path = pathOf(target);
    const body = await this.#files.read(path).catch(() => null);
    if (body === null || body.length === 0) return null;
    // The time of the file says when it was last used.
    this.#files.setModified(path, this.#clock.now()).catch(() => {});
    return body;
  }

  write(target: NetCacheTarget, body: Uint8Array): void {
    const work = this.#write(target, body).catch(() => {});
    this.#running.add(work);
    void work.then(() => this.#running.delete(work));
  }

  /** Waits for the writes that are running now. */
  async flush(): Promise<void> {
    await Promise.all(this.#running);
  }

  async #write(target: NetCacheTarget, body: Uint8Array): Promise<void> {
    await this.#files.writeAtomic(pathOf(target), body);
    const count = this.#writeCounts.get(target.directory) ?? 0;
    this.#writeCounts.set(target.directory, count + 1);
    if (count % WRITES_PER_PRUNING === 0) await this.#prune(target);
  }

  async #prune({ directory, maxFiles }: NetCacheTarget): Promise<void> {
    const entries = await this.#files.list(directory);
    const finished = entries.filter((entry) => entry.kind === "file" && !/\.(tmp|part)$/.test(entry.name));
    const newestFirst = finished.sort((a, b) => b.modified - a.modified);
    await Promise.allSettled(newestFirst.slice(maxFiles).map(({ name }) => this.#files.remove(`${directory}/${name}`)));
  }
}

function pathOf({ directory, fileName }: NetCacheTarget): string {
  return `${directory}/${fileName}`;
}
