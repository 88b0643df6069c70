import type { PageTarget } from "../chromium/page-target.node.ts";

/**
 * Chromium's idea of which page can be seen.
 *
 * Only the page that the app shows may run at full speed, and none while the app itself is hidden. Within a window
 * Chromium shows one page; incognito pages and some of those that pages open have windows of their own.
 */
export class VisiblePage {
  #wanted: PageTarget | null = null;
  #seen: { readonly target: PageTarget; readonly window: number } | null = null;
  #turn: Promise<void> = Promise.resolve();

  show(target: PageTarget | null): Promise<void> {
    this.#wanted = target;
    this.#turn = this.#turn.then(() => this.#update()).catch(() => {});
    return this.#turn;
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
    await target.setWindowState(window, "normal");
    await target.session.send("Page.bringToFront");
    if (last && last.window !== window) await last.target.setWindowState(last.window, "minimized");
  }
}
