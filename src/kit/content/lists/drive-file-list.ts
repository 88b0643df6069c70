import { ChangeNotifier, ValueNotifier } from "../../../toolkit/change-notifier.ts";

export interface DrivePageRequest {
  readonly offset: number;
  readonly limit: number;
  /** The cursor of this page, which the page before it has told; null when that one hasn't been read. */
  readonly cursor: string | null;
}

export interface DrivePageResult<T> {
  readonly items: readonly T[];
  readonly hasMore: boolean;
  readonly nextCursor: string | null;
  /** How many items the whole list has, when the server tells. */
  readonly total: number | null;
}

export type DrivePageLoader<T> = (request: DrivePageRequest) => Promise<DrivePageResult<T>>;

export const ITEMS_PER_PAGE = 200;
const PAGES_KEPT = 8;
const CURSORS_KEPT = 512;

/**
 * A list of any length, of which only the pages around the visible part are in memory.
 *
 * The view reports what can be seen with `setWindow`, and that it has come to rest with `resume`. A page inside
 * of the window is read wherever it is; the one after it only once the page before it has told its cursor.
 */
export class DriveFileList<T> extends ChangeNotifier {
  /** The index of the first item that can be seen. */
  readonly firstVisible = new ValueNotifier(0);
  /** Scrolls the view that shows the list to an item; null while there is no view. */
  jumpHook: ((index: number) => void) | null = null;
  /** The item at which the next view begins, when one was asked for while there was none. */
  pendingJump: number | null = null;
  /** Whether the view is being scrolled. Nothing is read meanwhile: most pages would only be passed by. */
  paused = false;
  readonly #loader: DrivePageLoader<T>;
  readonly #pages = new Map<number, readonly T[]>();
  readonly #cursors = new Map<number, string>();
  readonly #inFlight = new Set<number>();
  readonly #failures = new Map<number, unknown>();
  /** Pages from before the last reload: they are shown until their successors have come. */
  readonly #stale = new Set<number>();
  #lastVisible = 0;
  #total: number | null = null;
  #loadedExtent = 0;
  #hasMore = true;
  #generation = 0;
  #hasData = false;
  #firstError: unknown = null;
  #reload: PromiseWithResolvers<void> | null = null;

  constructor(loader: DrivePageLoader<T>) {
    super();
    this.#loader = loader;
    this.onDispose(() => this.firstVisible.dispose());
    this.onDispose(() => this.#endReload());
    void this.reload();
  }

  /** How many items there are. Without a total it is one page more than has been read, as long as others may follow. */
  get count(): number {
    return this.#total ?? this.#loadedExtent + (this.#hasMore ? ITEMS_PER_PAGE : 0);
  }

  get hasData(): boolean {
    return this.#hasData;
  }

  /** Why not a single page could be read; null when one was, or while the first is on its way. */
  get firstError(): unknown {
    return this.#firstError;
  }

  get lastVisible(): number {
    return this.#lastVisible;
  }

  /** Undefined while its page isn't in memory. */
  itemAt(index: number): T | undefined {
    return this.#pages.get(Math.floor(index / ITEMS_PER_PAGE))?.[index % ITEMS_PER_PAGE];
  }

  /** Why a page couldn't be read. */
  failureOf(page: number): unknown {
    return this.#failures.get(page) ?? null;
  }

  /** Settles when all that can be seen has been read anew, or has failed. */
  reload(): Promise<void> {
    this.#generation++;
    this.#inFlight.clear();
    this.#failures.clear();
    this.#cursors.clear();
    this.#firstError = null;
    const visible = new Set(this.#visiblePages());
    for (const page of this.#pages.keys()) {
      if (visible.has(page)) this.#stale.add(page);
      else this.#forget(page);
    }
    this.#reload ??= Promise.withResolvers();
    const { promise } = this.#reload;
    this.fetchVisiblePages();
    this.notify();
    return promise;
  }

  setWindow(first: number, last: number): void {
    this.#lastVisible = last;
    this.firstVisible.value = first;
  }

  /** The view has come to rest: reads what it shows. */
  resume(): void {
    this.paused = false;
    const visible = new Set(this.#visiblePages());
    for (const page of this.#failures.keys()) if (!visible.has(page)) this.#failures.delete(page);
    this.#evictFarPages();
    this.fetchVisiblePages();
    this.notify();
  }

  retryPage(page: number): void {
    this.#failures.delete(page);
    this.fetchVisiblePages();
    this.notify();
  }

  jumpTo(index: number): void {
    if (this.jumpHook) this.jumpHook(index);
    else this.pendingJump = index;
  }

  fetchVisiblePages(): void {
    const waits = this.paused || (!this.#hasData && this.#firstError !== null);
    if (!waits && !this.disposed) for (const page of this.#missingPages()) void this.#fetchPage(page);
    if (this.#inFlight.size === 0) this.#endReload();
  }

  *#missingPages(): Iterable<number> {
    const lastInWindow = Math.floor(this.#lastVisible / ITEMS_PER_PAGE);
    for (const page of this.#visiblePages()) {
      const isThere = this.#pages.has(page) && !this.#stale.has(page);
      if (isThere || this.#inFlight.has(page) || this.#failures.has(page)) continue;
      if (this.#hasData && page > 0 && page * ITEMS_PER_PAGE >= this.count) continue;
      const canBeReached = page === 0 || this.#cursors.has(page) || !this.#inFlight.has(page - 1);
      if (canBeReached && (page <= lastInWindow || this.#cursors.has(page))) yield page;
    }
  }

  /** The pages in the window and the one after it, which is wanted next. */
  #visiblePages(): number[] {
    const first = Math.floor(this.firstVisible.value / ITEMS_PER_PAGE);
    const last = Math.floor(this.#lastVisible / ITEMS_PER_PAGE) + 1;
    return Array.from({ length: Math.max(last - first + 1, 0) }, (_, i) => first + i);
  }

  async #fetchPage(page: number): Promise<void> {
    const generation = this.#generation;
    const isOutdated = () => generation !== this.#generation || this.disposed;
    this.#inFlight.add(page);
    const hadItems = this.#pages.has(page);
    try {
      const cursor = this.#cursors.get(page) ?? null;
      const result = await this.#loader({ offset: page * ITEMS_PER_PAGE, limit: ITEMS_PER_PAGE, cursor });
      if (isOutdated()) return;
      this.#keep(page, result);
    } catch (error) {
      if (isOutdated()) return;
      if (!this.#hasData) this.#firstError = error ?? new Error("unknown error");
      else if (!hadItems) this.#failures.set(page, error);
    }
    this.#stale.delete(page);
    this.#inFlight.delete(page);
    this.#evictFarPages();
    this.fetchVisiblePages();
    this.notify();
  }

  #keep(page: number, { items, hasMore, nextCursor, total }: DrivePageResult<T>): void {
    const end = page * ITEMS_PER_PAGE + items.length;
    this.#pages.set(page, items);
    if (nextCursor !== null) this.#cursors.set(page + 1, nextCursor);
    this.#hasMore = hasMore;
    // A total that the list has already reached can't be right while more follows.
    const known = this.#total !== null && this.#total > end ? this.#total : null;
    this.#total = hasMore ? (total ?? known) : end;
    this.#loadedExtent = Math.min(Math.max(this.#loadedExtent, end), this.#total ?? Number.POSITIVE_INFINITY);
    this.#hasData = true;
    this.#firstError = null;
  }

  #evictFarPages(): void {
    const centre = Math.floor((this.firstVisible.value + this.#lastVisible) / (2 * ITEMS_PER_PAGE));
    const farFrom = (pages: Iterable<number>, kept: number) =>
      [...pages].sort((a, b) => Math.abs(a - centre) - Math.abs(b - centre)).slice(kept);
    for (const page of farFrom(this.#pages.keys(), PAGES_KEPT)) this.#forget(page);
    for (const page of farFrom(this.#cursors.keys(), CURSORS_KEPT)) this.#cursors.delete(page);
  }

  #forget(page: number): void {
    this.#pages.delete(page);
    this.#stale.delete(page);
  }

  #endReload(): void {
    this.#reload?.resolve();
    this.#reload = null;
  }
}
