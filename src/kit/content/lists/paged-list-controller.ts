import { ChangeNotifier } from "../../../toolkit/change-notifier.ts";

export interface PagedListPage<T> {
  readonly items: readonly T[];
  readonly hasMore: boolean;
}

/** Gives a page of the list; the first one has the number 1. */
export type PageLoader<T> = (page: number) => Promise<PagedListPage<T>>;

/**
 * A list that a server gives page by page. It loads its first page at once.
 *
 * A refresh leaves the old items in place until the new ones are there. Answers to earlier loads are ignored from then
 * on: only the newest load may change the list.
 */
export class PagedListController<T> extends ChangeNotifier {
  readonly #loader: PageLoader<T>;
  #items: readonly T[] = [];
  #hasMore = true;
  #isLoading = false;
  #hasLoaded = false;
  #error: unknown = null;
  #page = 0;
  #generation = 0;

  constructor(loader: PageLoader<T>) {
    super();
    this.#loader = loader;
    void this.refresh();
  }

  /** The items of all pages so far, in their order. */
  get items(): readonly T[] {
    return this.#items;
  }

  get hasMore(): boolean {
    return this.#hasMore;
  }

  get isLoading(): boolean {
    return this.#isLoading;
  }

  /** Whether a first page has ever come. */
  get hasLoaded(): boolean {
    return this.#hasLoaded;
  }

  /** Why the last load failed; null when it didn't. */
  get error(): unknown {
    return this.#error;
  }

  /** Reads the list anew from its first page. Never fails: look at `error`. */
  refresh(): Promise<void> {
    this.#generation++;
    return this.#load(1);
  }

  /** Reads the next page, unless there is none, something is on its way or the last load has failed. */
  async loadMore(): Promise<void> {
    if (this.#isLoading || !this.#hasMore || !this.#hasLoaded || this.#error !== null) return;
    await this.#load(this.#page + 1);
  }

  /** Goes on after a failure. */
  async retry(): Promise<void> {
    // Without further pages only a refresh can have failed.
    if (!this.#hasLoaded || !this.#hasMore) return this.refresh();
    this.#error = null;
    await this.loadMore();
  }

  /** For changes that the app has made itself, such as a deleted item. */
  replaceItems(items: readonly T[]): void {
    this.#items = items;
    this.notify();
  }

  async #load(page: number): Promise<void> {
    const generation = this.#generation;
    this.#isLoading = true;
    this.#error = null;
    this.notify();
    try {
      const { items, hasMore } = await this.#loader(page);
      if (generation !== this.#generation) return;
      this.#items = page === 1 ? [...items] : [...this.#items, ...items];
      this.#page = page;
      this.#hasMore = hasMore;
      this.#hasLoaded = true;
    } catch (error) {
      if (generation !== this.#generation) return;
      this.#error = error ?? new Error("unknown error");
    }
    this.#isLoading = false;
    this.notify();
  }
}
