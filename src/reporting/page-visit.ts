import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import { BrandEventSink, emitBrandEvent } from "./brand-events.ts";

/**
 * Reports when a page comes into sight and when it leaves it again, with the time in between.
 *
 * Each stay has exactly one enter and one leave. Changes count a moment later, since while developing React removes a
 * new component and puts it back at once.
 */
export class PageVisit {
  readonly #pageName: string;
  readonly #now: () => number;
  /** Without a receiver at the start nothing is reported for the life of the page. */
  readonly #active = BrandEventSink.current !== null;
  #stay: { readonly since: number; readonly incognito: boolean } | null = null;
  #visible = false;

  constructor(pageName: string, now: () => number = Date.now) {
    this.#pageName = pageName;
    this.#now = now;
  }

  setVisible(visible: boolean): void {
    if (!this.#active || visible === this.#visible) return;
    this.#visible = visible;
    queueMicrotask(() => this.#update());
  }

  #update(): void {
    if (this.#visible && this.#stay === null) {
      this.#stay = { since: this.#now(), incognito: isReportingSuppressed() };
      emitBrandEvent(() => ({ type: "pageEnter", page: this.#pageName }));
    } else if (!this.#visible && this.#stay !== null) {
      const { since, incognito } = this.#stay;
      this.#stay = null;
      const duration = this.#now() - since;
      emitBrandEvent(() => ({ type: "pageLeave", page: this.#pageName, duration }), { incognito });
    }
  }
}
