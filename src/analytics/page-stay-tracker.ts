import type { EventJson, EventObserver } from "./library-event.ts";

const MAX_STAYS = 100;
const MAX_PATH = 200;

/** Events that the library makes by itself, or that only follow the person around. */
const ownEvents = new Set([
  "sdk_init",
  "app_lifecycle",
  "network_state_change",
  "app_session_summary",
  "app_page_view",
  "navigation",
]);

interface Stay {
  readonly pageKey: string;
  readonly pageName: string;
  readonly enteredAt: number;
  readonly leftAt: number;
}

/** What has happened in one session, in numbers. */
class SessionCounts {
  events = 0;
  businessEvents = 0;
  foregrounds = 0;
  backgrounds = 0;
  pageViews = 0;
  networkChanges = 0;
  lastEventName = "";
  readonly visitedPages = new Set<string>();
  /** Which events, and on which pages. */
  readonly path: string[] = [];
}

/** Which screens were in front in this session, for how long, and what happened there. */
export class PageStayTracker implements EventObserver {
  counts = new SessionCounts();
  #sessionId = "";
  #open: Omit<Stay, "leftAt"> | null = null;
  #stays: Stay[] = [];

  resetForSession(id: string): void {
    this.#sessionId = id;
    this.counts = new SessionCounts();
    this.#open = null;
    this.#stays = [];
  }

  /** The page covers the one before, whose stay ends. */
  enterPage(enteredAt: number, pageKey: string, pageName: string): void {
    this.#close(enteredAt);
    this.#open = { pageKey, pageName, enteredAt };
    this.counts.visitedPages.add(pageKey);
  }

  /** Ends the stay on a page, unless another page has covered it and ended it before. */
  leavePage(enteredAt: number, leftAt: number, pageKey: string): void {
    this.counts.visitedPages.add(pageKey);
    if (this.#open?.pageKey === pageKey && this.#open.enteredAt === enteredAt) this.#close(leftAt);
  }

  observeEvent({ event, sid, payload }: EventJson): void {
    const name = String(event);
    if (name === "app_session_summary") return;
    if (sid !== this.#sessionId) this.resetForSession(String(sid));
    const { counts } = this;
    const { page_key: page, lifecycle_event_key: lifecycleKey } = payload as EventJson;
    const pageKey = typeof page === "string" ? page.trim() : "";
    counts.events++;
    counts.lastEventName = name;
    counts.path.push(pageKey === "" ? name : `${name}:${pageKey}`);
    if (counts.path.length > MAX_PATH) counts.path.shift();
    if (!ownEvents.has(name)) counts.businessEvents++;
    if (lifecycleKey === "foreground") counts.foregrounds++;
    if (lifecycleKey === "background") counts.backgrounds++;
    if (name === "network_state_change") counts.networkChanges++;
    if (name === "app_page_view") {
      counts.pageViews++;
      if (pageKey !== "") counts.visitedPages.add(pageKey);
    }
  }

  /** All stays until then, the earliest first. */
  exportStays(until: number): readonly EventJson[] {
    const stays = [...this.#stays, ...(this.#open ? [{ ...this.#open, leftAt: until }] : [])];
    return stays.slice(-MAX_STAYS).map(({ pageKey, pageName, enteredAt, leftAt }) => ({
      page_key: pageKey,
      page_name: pageName,
      stay_duration_ms: Math.max(leftAt - enteredAt, 0),
      enter_time: Math.floor(enteredAt / 1000),
      // Nobody counts the taps on a page.
      has_interaction: false,
    }));
  }

  #close(leftAt: number): void {
    if (this.#open) this.#stays = [...this.#stays, { ...this.#open, leftAt }].slice(-MAX_STAYS);
    this.#open = null;
  }
}
