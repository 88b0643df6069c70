import { isForOtherApp, webAddressOfAppLink } from "../page/app-links.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import type { EngineTab } from "./engine-tab.node.ts";

/** A page that has no document within this time gets its tab nevertheless. */
const DOCUMENT_MS = 500;
/** How long a page waits for its tab. The app makes one within moments or never, and then the page is closed. */
const PATIENCE_MS = 10_000;

/**
 * Pages that other pages have opened, until the app has made a tab for each.
 *
 * They run from the start, since their openers go on talking with them. The app is told the address and loads it
 * in a new tab, which then gets the waiting page instead of a second request.
 */
export class PopUps {
  readonly #waiting: { readonly page: TabPage; readonly url: string; readonly giveUp: NodeJS.Timeout }[] = [];

  async offer(page: TabPage, link: string, opener: EngineTab): Promise<void> {
    opener.run.popUpOpened();
    const url = isForOtherApp(link) ? webAddressOfAppLink(link) : link;
    if (url === null) {
      opener.page?.surface.refuse("otherApp");
      return page.target.close();
    }
    // Many links open a window for what is a download: such a window closes itself at once, and needs no tab.
    if (/^https?:/i.test(url) && !(await hasDocument(page))) return;
    // The opener's tab has gone on with another identity, and this page would tell sites that both are one person.
    if (page.target.storage !== opener.run.storageOf(opener.incognito)) return page.target.close();
    // The app decides by the address whether it wants the tab. For an address that nothing is loaded from, such as
    // "javascript:", any name will do: the page is there already.
    const name = /^(https?|blob|chrome-extension):/i.test(url) ? url : "about:blank";
    const giveUp = setTimeout(() => {
      const index = this.#waiting.findIndex((popUp) => popUp.page === page);
      if (index >= 0) this.#waiting.splice(index, 1);
      void page.target.close();
    }, PATIENCE_MS);
    this.#waiting.push({ page, url: name, giveUp });
    opener.run.events.onNewTabRequested(opener.id, name);
  }

  take(url: string, storage: string): TabPage | null {
    const index = this.#waiting.findIndex(({ page, url: name }) => {
      // A page that has closed itself counts, too, and leaves its tab empty: to load it again isn't what it wanted.
      return name === url && page.target.storage === storage;
    });
    if (index < 0) return null;
    const [popUp] = this.#waiting.splice(index, 1);
    clearTimeout(popUp!.giveUp);
    return popUp!.page;
  }

  /** Stops waiting for the tabs of all pages, or of those in one storage, and answers these pages. */
  end(storage?: string): TabPage[] {
    const ended = this.#waiting.filter(({ page }) => storage === undefined || page.target.storage === storage);
    return ended.map((popUp) => {
      this.#waiting.splice(this.#waiting.indexOf(popUp), 1);
      clearTimeout(popUp.giveUp);
      return popUp.page;
    });
  }
}

/** False when the page closes without having shown anything. */
function hasDocument({ target }: TabPage): Promise<boolean> {
  return new Promise((resolve) => {
    const late = setTimeout(() => resolve(true), DOCUMENT_MS);
    target.session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === target.id && frame.url !== "about:blank") resolve(true);
    });
    target.session.onEnd(() => {
      clearTimeout(late);
      resolve(false);
    });
  });
}
