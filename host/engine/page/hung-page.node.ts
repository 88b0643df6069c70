import type { PageTarget } from "../chromium/page-target.node.ts";

/** No page works that long without a pause, unless it never ends. */
const HUNG_MS = 1500;

/**
 * Ends scripts that never end by themselves: a page that runs one can't even make room for the next one.
 *
 * Chromium passes nothing on to a page that is about to leave, so this has to be done before.
 */
export class HungPage {
  readonly #target: PageTarget;
  #hasProcess = true;

  constructor(target: PageTarget) {
    this.#target = target;
    target.session.on("Inspector.targetCrashed", () => {
      this.#hasProcess = false;
    });
    target.session.on("Page.frameNavigated", () => {
      this.#hasProcess = true;
    });
  }

  async free(): Promise<void> {
    if (!this.#hasProcess) return;
    const { session } = this.#target;
    const isHung = await new Promise<boolean>((resolve) => {
      const limit = setTimeout(() => resolve(true), HUNG_MS);
      const end = () => {
        clearTimeout(limit);
        resolve(false);
      };
      session.send("Runtime.evaluate", { expression: "0" }).then(end, end);
    });
    if (isHung) session.send("Runtime.terminateExecution").catch(() => {});
  }
}
