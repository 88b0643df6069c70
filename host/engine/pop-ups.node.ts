import type { EngineTab } from "./engine-tab.node.ts";
import type { TabPage } from "./tab-page.node.ts";

/** The app makes a tab within moments, or never: then the page is closed. */
const PATIENCE_MS = 30_000;

/**
 * Pages that other pages have opened, until the app has made a tab for each.
 *
 * They run from the start, since their openers go on talking with them. The app is told the address and loads it
 * in a new tab, which then gets the waiting page instead of a second request.
 */
export class PopUps {
  readonly #waiting: { readonly page: TabPage; readonly url: string; readonly giveUp: NodeJS.Timeout }[] = [];

  offer(page: TabPage, url: string, opener: EngineTab): void {
    // Whatever a page runs or shows by itself is there already: the app needs no more than a name for it.
    const name = /^(https?|blob):/i.test(url) ? url : "about:blank";
    const giveUp = setTimeout(() => {
      const index = this.#waiting.findIndex((popUp) => popUp.page === page);
      if (index >= 0) this.#waiting.splice(index, 1);
      void page.target.close();
    }, PATIENCE_MS);
    this.#waiting.push({ page, url: name, giveUp });
    opener.run.popUpOpened();
    opener.run.events.onNewTabRequested(opener.id, name);
  }

  take(url: string, incognito: boolean): TabPage | null {
    const index = this.#waiting.findIndex(({ page, url: name }) => {
      return name === url && page.target.incognito === incognito && !page.target.session.ended;
    });
    if (index < 0) return null;
    const [popUp] = this.#waiting.splice(index, 1);
    clearTimeout(popUp!.giveUp);
    return popUp!.page;
  }

  /** Answers the pages that nobody will want any more. */
  end(): TabPage[] {
    return this.#waiting.splice(0).map(({ page, giveUp }) => {
      clearTimeout(giveUp);
      return page;
    });
  }
}
