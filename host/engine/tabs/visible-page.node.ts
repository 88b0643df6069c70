import type { PageTarget } from "../chromium/page-target.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";

/**
 * Tells Chromium which page can be seen.
 *
 * Only the page that the app shows may run at full speed, and none while the app itself is hidden. Within a window
 * Chromium shows one page; incognito pages and some of those that pages open have windows of their own. Each Chromium
 * counts its own windows.
 */
export class VisiblePage {
  #wanted: PageTarget | null = null;
  #seen: { readonly target: PageTarget; readonly window: number } | null = null;
  #turn: Promise<void> = Promise.resolve();

  /** Settles when Chromium knows of the page that was shown last. */
  get settled(): Promise<void> {
    return this.#turn;
  }

  show(target: PageTarget | null): Promise<void> {
    this.#wanted = target;
    this.#turn = this.#turn.then(() => this.#update()).catch(() => {});
    return this.#turn;
  }

  /** Hides a page that Chromium has brought to the front by itself; false when it hasn't. */
  async putBack({ target, frames }: TabPage): Promise<boolean> {
    const window = await target.window().catch(() => null);
    // When another page is shown while this one is asked, the answer is out of date, and the page is asked again.
    for (let turn: Promise<void> | null = null; turn !== this.#turn; ) {
      turn = this.#turn;
      await turn;
      const isAhead = frames.top && (await frames.ask(frames.top, "appearing.isAhead()"));
      if (window === null || !isAhead || target === this.#wanted) return false;
    }
    this.#seen = { target, window: window! };
    // Soon after its load a page may appear in a window that counts as minimised, and that can't be minimised again.
    if (!this.#wanted) await target.setWindowState(window!, "normal").catch(() => {});
    await this.show(this.#wanted);
    return true;
  }

  async #update(): Promise<void> {
    const target = this.#wanted;
    const last = this.#seen;
    if (!target) {
      this.#seen = null;
      if (last) await last.target.setWindowState(last.window, "minimized");
      return;
    }
    const window = await target.window();
    this.#seen = { target, window };
    // In this order, or the page that was last in the window would appear for a moment, and wake if it stands still.
    await target.session.send("Page.bringToFront");
    await target.setWindowState(window, "normal");
    if (last && (last.window !== window || last.target.browser !== target.browser))
      await last.target.setWindowState(last.window, "minimized");
  }
}
