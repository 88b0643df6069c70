import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { NavigatorObserver, Route } from "../toolkit/ui-context.ts";
import { pageIdentityOf } from "./page-identity.ts";
import type { PageStayTracker } from "./page-stay-tracker.ts";

const MAX_VISITS = 100;
const FIRST_PAGE = "main";

interface Visit {
  readonly route: Route<unknown>;
  readonly pageKey: string;
  readonly pageBefore: string;
  readonly enteredAt: number;
}

/** Follows the app's named screens, so that the summary of a session can tell how long each was in front. */
export class PageRouteObserver implements NavigatorObserver {
  /** The screen that was entered last. */
  currentPageKey = FIRST_PAGE;
  readonly #clock: Clock;
  readonly #stays: PageStayTracker;
  readonly #onPageExit: (pageKey: string) => void;
  /** The oldest first. */
  #visits: Visit[] = [];

  constructor(clock: Clock, stays: PageStayTracker, onPageExit: (pageKey: string) => void) {
    this.#clock = clock;
    this.#stays = stays;
    this.#onPageExit = onPageExit;
  }

  didPush(route: Route<unknown>): void {
    // What a private tab opens is nobody's business, and a summary would tell.
    if (route.kind !== "page" || !route.name || isReportingSuppressed()) return;
    if (this.#visits.some((visit) => visit.route === route)) return;
    const pageKey = pageIdentityOf(route.name).key;
    const enteredAt = this.#clock.now();
    const oldest = this.#visits.length >= MAX_VISITS ? this.#visits.shift() : null;
    if (oldest) this.#stays.leavePage(oldest.enteredAt, enteredAt, oldest.pageKey);
    this.#visits.push({ route, pageKey, pageBefore: this.currentPageKey, enteredAt });
    this.currentPageKey = pageKey;
    this.#stays.enterPage(enteredAt, pageKey, pageKey);
  }

  didPop(route: Route<unknown>): void {
    const top = this.#visits.at(-1);
    if (top?.route !== route) return;
    this.didRemove(route);
    this.currentPageKey = top.pageBefore;
  }

  didReplace(route: Route<unknown>, old: Route<unknown>): void {
    if (this.#visits.at(-1)?.route === old) {
      this.didRemove(old);
      this.currentPageKey = this.#visits.at(-1)?.pageKey ?? FIRST_PAGE;
    }
    this.didPush(route);
  }

  didRemove(route: Route<unknown>): void {
    const visit = this.#visits.find((one) => one.route === route);
    if (!visit) return;
    this.#visits = this.#visits.filter((one) => one !== visit);
    this.#stays.leavePage(visit.enteredAt, this.#clock.now(), visit.pageKey);
    this.#onPageExit(visit.pageKey);
  }

  /** The screen in front counts for the new session from its first moment. */
  carryOver(sessionStart: number): void {
    const top = this.#visits.pop();
    if (!top) return;
    this.#visits.push({ ...top, enteredAt: sessionStart });
    this.#stays.enterPage(sessionStart, top.pageKey, top.pageKey);
  }
}
