import type { Protocol } from "devtools-protocol";
import type { PageTarget } from "../chromium/page-target.node.ts";

type Entry = Protocol.Page.NavigationEntry;

/** Where a page is now, and where it can go from there. */
interface Place {
  readonly entries: readonly Entry[];
  readonly currentIndex: number;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
}

/** Where a page's addresses are longer, taken together, nobody can go back to them. */
const LONGEST_HISTORY = 5_000_000;
/** Where they are longer than this, a page can move much faster than Chromium tells where it is. */
const LONG_HISTORY = 500_000;

/**
 * Tells where a page is in its history, and takes it back and forward there.
 *
 * A page can add entries to it by itself, and some do so whenever one goes back: nobody would get away from them. So
 * "back" leads past all entries that a page has left while the person did nothing there.
 */
export class PageHistory {
  readonly #target: PageTarget;
  readonly #touchedAt: () => number;
  /** The ids of the entries that pages have left by themselves. */
  readonly #passed = new Set<number>();
  /** The entry where the page is, and since when. */
  #current: { readonly id: number; readonly since: number } | null = null;
  /** Chromium counts the entries, so that a higher id is a new entry. */
  #newest = 0;
  /** When the page has last gone somewhere. */
  #movedAt = 0;
  /** The entry to which the person has gone back or forward, until there is another document. */
  #heading: number | null = null;
  /** How long all addresses were in the last answer of Chromium. */
  #length = 0;
  /** While they are long: that answer, and the next one, for which Chromium isn't asked yet. */
  #last: Promise<unknown> = Promise.resolve();
  #next: Promise<Place | null> | null = null;

  /** `touchedAt` tells when the person has last done something on the page. */
  constructor(target: PageTarget, touchedAt: () => number) {
    this.#target = target;
    this.#touchedAt = touchedAt;
  }

  /** To be called when the page has another document or another address. */
  hasMoved(): void {
    this.#movedAt = performance.now();
    this.#heading = null;
  }

  /** "Back" begins again from the document that is there. */
  stay(): void {
    this.#heading = null;
  }

  /** Null before the first document, and when the next one is about to come. */
  look(): Promise<Place | null> {
    // At once, since the page may soon go on by itself.
    if (this.#length < LONG_HISTORY) return this.#ask();
    this.#next ??= this.#last.then(() => {
      const place = this.#ask();
      this.#last = Promise.allSettled([place]);
      this.#next = null;
      return place;
    });
    return this.#next;
  }

  async #ask(): Promise<Place | null> {
    const since = this.#movedAt;
    const history = await this.#target.session.send("Page.getNavigationHistory").catch(() => null);
    if (!history) return null;
    let { entries, currentIndex } = history;
    // Nobody wants to go back to the empty document in which the engine has opened the page.
    const beginsEmpty = this.#target.isOwn && entries[0]?.url === "about:blank" && (currentIndex > 0 || since === 0);
    if (beginsEmpty) [entries, currentIndex] = [entries.slice(1), currentIndex - 1];
    if (!entries[currentIndex]) return null;
    this.#follow(entries, currentIndex, since);
    // Each further answer would hold up Chromium and the host.
    this.#length = entries.reduce((length, { url }) => length + url.length, 0);
    if (this.#length > LONGEST_HISTORY || (beginsEmpty && entries.length === 1))
      this.#target.session.send("Page.resetNavigationHistory").catch(() => {});
    const canGoBack = this.#before(entries, currentIndex) !== undefined;
    return { entries, currentIndex, canGoBack, canGoForward: currentIndex < entries.length - 1 };
  }

  /** False when there is nowhere to go, or nobody could say from where. */
  async go(direction: "back" | "forward"): Promise<boolean> {
    const { entries, currentIndex } = (await this.look()) ?? { entries: [], currentIndex: 0 };
    // Pressed again while a slow page is awaited, it leads on from there, or waits for that page anew.
    const awaited = entries.findIndex(({ id }) => id === this.#heading);
    const from = awaited < 0 ? currentIndex : awaited;
    const entry = (direction === "back" ? this.#before(entries, from) : entries[from + 1]) ?? entries[awaited];
    if (!entry) return false;
    this.#heading = entry.id;
    // What the page does there is its own doing.
    this.#current = { id: entry.id, since: performance.now() };
    await this.#target.session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
    return true;
  }

  /** Takes note of where the page is now; it has come there at `since`. */
  #follow(entries: readonly Entry[], currentIndex: number, since: number): void {
    const { id } = entries[currentIndex]!;
    const last = this.#current;
    if (id === last?.id) return;
    // A page may have gone on before Chromium tells of it for the first time.
    const from = last ? entries.findIndex((entry) => entry.id === last.id) : 0;
    // An entry that has taken the place of the last one is still the same step for the person.
    this.#current = { id, since: last && from < 0 ? last.since : since };
    const isNew = id > this.#newest;
    this.#newest = Math.max(this.#newest, id);
    // Chromium keeps only the newest fifty.
    for (const passed of this.#passed) if (entries.every((entry) => entry.id !== passed)) this.#passed.delete(passed);
    if (from < 0 || !isNew) return;
    for (let i = from; i < currentIndex; i++) {
      const isUntouched = this.#touchedAt() < (last && i === from ? last.since : since);
      const [entry, next] = [entries[i]!, entries[i + 1]!];
      // An address that the person has opened from the app isn't the page's doing. Where only a frame has gone on,
      // Chromium repeats the entry.
      const isOpened = next.transitionType === "typed" && next.url !== entry.url;
      if (isUntouched && !isOpened) this.#passed.add(entry.id);
    }
  }

  #before(entries: readonly Entry[], index: number): Entry | undefined {
    return entries.slice(0, index).findLast(({ id }) => !this.#passed.has(id));
  }
}
