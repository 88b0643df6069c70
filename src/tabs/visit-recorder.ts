import { isInternalPageUrl } from "../addresses/page-kinds.ts";
import type { AppDatabase } from "../data/app-database.ts";
import { trackWebPageEnter } from "../reporting/brand-events.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { informativeTitleOrEmpty } from "./page-titles.ts";

/** Addresses may have millions of characters, and lists read hundreds of them at once. */
const LONGEST_URL = 16_000;

/**
 * Writes into the history what one tab shows: an address when its page has loaded, unless it was the last one
 * already, and the titles that it gets later. Pages that couldn't be loaded leave no trace.
 */
export class VisitRecorder {
  readonly #tab: BrowserTab;
  readonly #database: Pick<AppDatabase, "recordVisit" | "updateHistoryTitle">;
  #last: { readonly url: string; readonly title: string } | null = null;

  constructor(tab: BrowserTab, database: Pick<AppDatabase, "recordVisit" | "updateHistoryTitle">) {
    this.#tab = tab;
    this.#database = database;
  }

  /** Called when a page has loaded. */
  recordVisit(): void {
    const { url, title: pageTitle } = this.#tab.state.value;
    if (this.#tab.closed || url === "" || url === this.#last?.url || isInternalPageUrl(url)) return;
    if (url.length > LONGEST_URL) return;
    const title = informativeTitleOrEmpty(pageTitle, url);
    this.#last = { url, title };
    logFailure(this.#database.recordVisit(url, title), "visit not recorded: ");
    if (url.startsWith("http")) trackWebPageEnter();
  }

  /** Called for each new state of the tab. */
  recordTitle(): void {
    const { url, title: pageTitle, loading } = this.#tab.state.value;
    if (this.#tab.closed || loading || url !== this.#last?.url) return;
    const title = informativeTitleOrEmpty(pageTitle, url);
    if (title === this.#last.title) return;
    this.#last = { url, title };
    logFailure(this.#database.updateHistoryTitle(url, title), "title not recorded: ");
  }
}
