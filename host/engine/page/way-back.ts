import type { Protocol } from "devtools-protocol";

type History = Protocol.Page.GetNavigationHistoryResponse;

/**
 * Tells where "back" leads in the history of a page.
 *
 * A page can add entries to it by itself, and some do so whenever one goes back: nobody would get away from them. So
 * "back" leads past all entries that a page has left while the person did nothing there.
 */
export class WayBack {
  readonly #touchedAt: () => number;
  /** The ids of the entries that pages have left by themselves. */
  readonly #passed = new Set<number>();
  /** The entry where the page is, and since when. */
  #current: { readonly id: number; readonly since: number } | null = null;
  /** Chromium counts the entries, so that a higher id is a new entry. */
  #newest = 0;

  /** `touchedAt` tells when the person has last done something on the page. */
  constructor(touchedAt: () => number) {
    this.#touchedAt = touchedAt;
  }

  /** Takes note of where the page is now; it has come there at `since`. */
  follow({ entries, currentIndex }: History, since: number): void {
    const { id } = entries[currentIndex]!;
    const last = this.#current;
    if (id === last?.id) return;
    const from = entries.findIndex((entry) => entry.id === last?.id);
    // An entry that has taken the place of the last one is still the same step for the person.
    this.#current = { id, since: last && from < 0 ? last.since : since };
    const isNew = id > this.#newest;
    this.#newest = Math.max(this.#newest, id);
    // Chromium keeps only the newest fifty.
    for (const passed of this.#passed) if (entries.every((entry) => entry.id !== passed)) this.#passed.delete(passed);
    if (!last || from < 0 || !isNew) return;
    for (let i = from; i < currentIndex; i++) {
      const isUntouched = this.#touchedAt() < (i === from ? last.since : since);
      const [entry, next] = [entries[i]!, entries[i + 1]!];
      // An address that the person has opened from the app isn't the page's doing. Where only a frame has gone on,
      // Chromium repeats the entry.
      const isOpened = next.transitionType === "typed" && next.url !== entry.url;
      if (isUntouched && !isOpened) this.#passed.add(entry.id);
    }
  }

  /** The person goes to an entry: what the page does there is its own doing. */
  enter(id: number): void {
    this.#current = { id, since: performance.now() };
  }

  /** The entry to which "back" leads, from `first` on. */
  before({ entries, currentIndex }: History, first: number): Protocol.Page.NavigationEntry | undefined {
    return entries.slice(first, currentIndex).findLast(({ id }) => !this.#passed.has(id));
  }
}
