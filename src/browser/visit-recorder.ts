import { trackWebPageEnter } from "../base/brand-events.ts";
import type { AppDatabase } from "../data/app-database.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { informativeTitleOrEmpty, isInternalPageUrl } from "./page-titles.ts";

/**
 * Writes into the history what one tab shows: an address when it has loaded, unless it was the last one
 * already, and the titles that it gets later.
 */
export class VisitRecorder {
  readonly #tab: BrowserTab;
  readonly #database: Pick<AppDatabase, "recordVisit" | "updateHistoryTitle">;
  #wasLoading = false;
  #last: { readonly url: string; readonly title: string } | null = null;

  constructor(tab: BrowserTab, database: Pick<AppDatabase, "recordVisit" | "updateHistoryTitle">) {
    this.#tab = tab;
    this.#database = database;
  }

  /** Called for each new state of the tab. */
  recordVisit(): void {
    const { url, title: pageTitle, loading } = this.#tab.state.value;
    const hasFinished = this.#wasLoading && !loading;
    this.#wasLoading = loading;
    if (this.#tab.closed || url === "" || loading || isInternalPageUrl(url)) return;
    const title = informativeTitleOrEmpty(pageTitle, url);
    if (hasFinished && url !== this.#last?.url) {
      logFailure(this.#database.recordVisit(url, title), "visit not recorded: ");
      if (url.startsWith("http")) trackWebPageEnter();
    } else if (url === this.#last?.url && title !== this.#last.title) {
      logFailure(this.#database.updateHistoryTitle(url, title), "title not recorded: ");
    } else return;
    this.#last = { url, title };
  }
}
