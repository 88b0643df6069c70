import { DriveFileList, type DrivePageRequest, type DrivePageResult } from "../kit/content/lists/drive-file-list.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { DriveApi, DriveFileStats } from "./drive-api.ts";
import type { DriveFile, DriveSortKey, DriveSortOrder } from "./drive-file.ts";

export interface FolderOrder {
  /** Null for the drive's top level. */
  readonly parent: string | null;
  readonly sort: DriveSortKey;
  readonly order: DriveSortOrder;
}

/**
 * The entries of one folder in one order, of which only those around the visible part are in memory.
 *
 * Its stats, which tell how the folder is made up, are asked for once: with them any place is a single request away.
 */
export class DriveFolderListing extends ChangeNotifier {
  readonly files: DriveFileList<DriveFile>;
  readonly #api: DriveApi;
  readonly #folder: FolderOrder;
  readonly #stats: DriveStatsCache;
  readonly #onFailure: (error: unknown) => void;

  constructor(api: DriveApi, folder: FolderOrder, onFailure: (error: unknown) => void) {
    super();
    this.#api = api;
    this.#folder = folder;
    this.#onFailure = onFailure;
    this.#stats = new DriveStatsCache(
      () => api.fileStats(folder.parent, folder.sort, folder.order),
      () => this.notify(),
    );
    this.files = new DriveFileList((request) => this.#load(request));
    this.onDispose(this.files.subscribe(() => this.notify()));
    this.onDispose(() => this.files.dispose());
    this.onDispose(() => this.#stats.reset());
  }

  /** Null until the server has told. */
  get stats(): DriveFileStats | null {
    return this.#stats.value;
  }

  /** How many entries there are, or at least seem to be. */
  get knownExtent(): number {
    return this.#total ?? this.files.count;
  }

  /** Settles when all that can be seen has been read anew, or has failed. */
  reload(): Promise<void> {
    this.#stats.reset();
    return this.files.reload();
  }

  /** The folder has changed, but what is shown of it stays as it is for now. */
  forgetStats(): void {
    this.#stats.reset();
  }

  get #total(): number | null {
    return this.stats && this.stats.folders + this.stats.files;
  }

  async #load({ offset, limit, cursor }: DrivePageRequest): Promise<DrivePageResult<DriveFile>> {
    const query = { ...this.#folder, limit };
    try {
      const { items, nextCursor } = await (cursor !== null
        ? this.#api.listFiles({ ...query, cursor })
        : this.#loadFrom(offset, (place) => this.#api.listFiles({ ...query, ...place })));
      return { items, nextCursor, hasMore: nextCursor !== null, total: this.#total };
    } catch (error) {
      if (!this.disposed) this.#onFailure(error);
      throw error;
    }
  }

  async #loadFrom<T>(offset: number, load: (place: { seek?: string; skip?: number }) => Promise<T>): Promise<T> {
    // The first page can be loaded without the stats, so both are asked for at once.
    if (offset < 1) return (await Promise.all([load({}), this.#stats.get()]))[0];
    const { folders, buckets } = await this.#stats.get();
    const bucket = offset < folders ? undefined : buckets.findLast(({ startIndex }) => startIndex <= offset);
    return load(bucket ? { seek: bucket.seek, skip: offset - bucket.startIndex } : { skip: offset });
  }
}

/** Asks how a folder is made up: once, until it is `reset`. */
export class DriveStatsCache {
  value: DriveFileStats | null = null;
  readonly #load: () => Promise<DriveFileStats>;
  readonly #onArrival: () => void;
  #inFlight: Promise<DriveFileStats> | null = null;

  constructor(load: () => Promise<DriveFileStats>, onArrival: () => void) {
    this.#load = load;
    this.#onArrival = onArrival;
  }

  async get(): Promise<DriveFileStats> {
    if (this.value) return this.value;
    this.#inFlight ??= this.#load();
    const request = this.#inFlight;
    const isCurrent = () => request === this.#inFlight;
    try {
      const stats = await request;
      if (isCurrent()) {
        this.value = stats;
        this.#inFlight = null;
        this.#onArrival();
      }
      return stats;
    } catch (error) {
      if (isCurrent()) this.#inFlight = null;
      throw error;
    }
  }

  /** Forgets the stats. An answer on its way still reaches those who wait for it, but isn't kept. */
  reset(): void {
    this.value = null;
    this.#inFlight = null;
  }
}
