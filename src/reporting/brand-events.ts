import { HookSlot } from "../base/hook-slot.ts";
import { isReportingSuppressed } from "../base/reporting-suppression.ts";
import { membersOf } from "../formats/json.ts";
import { debugPrint, errorName } from "../toolkit/error-reporter.ts";

export type BrandEventType =
  | "pageEnter"
  | "pageLeave"
  | "navigate"
  | "click"
  | "impression"
  | "search"
  | "searchResultClick"
  | "feedImpression"
  | "feedClick"
  | "adImpression"
  | "adClick"
  | "contentPlay"
  | "contentPause"
  | "contentComplete"
  | "contentSeek"
  | "contentError"
  | "login"
  | "register"
  | "logout"
  | "appInstall";

/** One thing that happened, as a screen tells it. */
export interface BrandEvent {
  readonly type: BrandEventType;
  /** Where: "web", "new_tab", "player", "account/home" … */
  readonly page?: string | null;
  readonly element?: string | null;
  readonly contentId?: string | null;
  readonly contentType?: string | null;
  readonly title?: string | null;
  readonly position?: number | null;
  readonly query?: string | null;
  readonly accountId?: string | null;
  /** Milliseconds, as `progress` is. */
  readonly duration?: number | null;
  readonly progress?: number | null;
  readonly episode?: string | number | null;
  readonly extra?: Readonly<Record<string, unknown>>;
  /** Milliseconds since 1970; the time of reporting when absent. */
  readonly at?: number;
}

/** What the analytics take: the event's fields that are set, then always "extra" and "at". */
export type BrandEventMap = BrandEvent & Required<Pick<BrandEvent, "extra" | "at">>;

/** The receiver of all events, which the analytics install. Until then no event is even built. */
export const BrandEventSink = new HookSlot<(event: BrandEventMap) => void>();

/** The only events that are reported in incognito: they concern the account or the app, and no tab. */
const allowedIncognito: readonly BrandEventType[] = ["login", "register", "logout", "appInstall"];

/**
 * The one way in which the app's own code reports what happened. It never throws.
 *
 * `incognito` says that the event belongs to an incognito tab; otherwise the current tab decides.
 */
export function emitBrandEvent(build: () => BrandEvent, { incognito = false } = {}): void {
  const send = BrandEventSink.current;
  if (send === null) return;
  try {
    const isIncognito = incognito || isReportingSuppressed();
    const event = build();
    if (!isIncognito || allowedIncognito.includes(event.type)) send(mapOf(event, isIncognito));
  } catch (error) {
    debugPrint(`brand event sink failed: ${errorName(error)}`);
  }
}

/** No scheme is longer, and to look further would take long where a text is one endless word. */
const address = /[a-z][a-z0-9+.-]{0,30}:\/\//i;

/** Leaves out every text that contains an address: which pages are visited is never reported. */
function mapOf(event: BrandEvent, incognito: boolean): BrandEventMap {
  const scrub = (text: string | null | undefined) => (text && address.test(text) ? null : text);
  const extra = Object.entries(event.extra ?? {}).filter(
    ([, value]) => typeof value !== "string" || scrub(value) !== null,
  );
  const fields: BrandEventMap = {
    type: event.type,
    page: scrub(event.page),
    element: scrub(event.element),
    contentId: scrub(event.contentId),
    contentType: event.contentType,
    title: scrub(event.title),
    position: event.position,
    query: scrub(event.query),
    accountId: event.accountId,
    duration: event.duration && Math.trunc(event.duration),
    progress: event.progress && Math.trunc(event.progress),
    episode: event.episode,
    extra: { ...Object.fromEntries(extra), incognito },
    at: Math.floor(event.at ?? Date.now()),
  };
  const set = Object.entries(fields).filter(([, value]) => value !== null && value !== undefined);
  return Object.fromEntries(set) as unknown as BrandEventMap;
}

/** The tab that an event belongs to: it may be in incognito although an ordinary tab is in front by now. */
interface Reporter {
  readonly incognito?: boolean;
}

interface Item extends Reporter {
  readonly position?: number;
  readonly itemType?: string;
}

export function trackWebPageEnter(): void {
  emitBrandEvent(() => ({ type: "pageEnter", page: "web" }));
}

export function trackSearchEvent(page: string, query: string, reporter: Reporter = {}): void {
  emitBrandEvent(() => ({ type: "search", page, query, contentType: "web" }), reporter);
}

export function trackNavigateToTabs(page: string): void {
  emitBrandEvent(() => ({ type: "navigate", page, element: "tabs" }));
}

export function trackAction(page: string, element: string, item: Item = {}): void {
  emitBrandEvent(() => ({ type: "click", page, element, position: item.position, extra: extraOf(item) }), item);
}

export function trackImpression(page: string, element: string, position: number, item: Item = {}): void {
  emitBrandEvent(() => ({ type: "impression", page, element, position, extra: extraOf(item) }), item);
}

export function trackInstallAttribution(traceId: string | null): void {
  emitBrandEvent(() => ({ type: "appInstall", extra: traceId === null ? {} : { traceId } }));
}

function extraOf({ itemType }: Item): Record<string, unknown> {
  return itemType === undefined ? {} : { item_type: itemType };
}

/** Reports what a web page says of itself; false when it isn't well formed. */
export function trackWebPageEvent(item: unknown): boolean {
  const { event, payload } = membersOf(item) ?? {};
  if (typeof event !== "string" || event.trim() === "" || event.length > 64) return false;
  const details = membersOf(payload ?? {});
  if (!details) return false;
  emitBrandEvent(() => ({ type: webEventType(event), extra: { event, payload: { ...details } } }));
  return true;
}

function webEventType(event: string): BrandEventType {
  const name = event.toLowerCase();
  if (name.includes("search")) return "search";
  if (/impression|exposure|show/.test(name)) return "impression";
  return name.includes("play") ? "contentPlay" : "click";
}

/** Limits how often in a second each page may do something, such as report events. */
export class WebEventRateLimiter {
  readonly #second: () => number;
  readonly #most: number;
  readonly #counts = new Map<string, { count: number; second: number }>();

  /** `second` gives the current whole second since 1970. */
  constructor(second: () => number, most = 20) {
    this.#second = second;
    this.#most = most;
  }

  allow(key: string): boolean {
    const second = this.#second();
    const known = this.#counts.get(key);
    const count = known?.second === second ? known.count + 1 : 1;
    this.#counts.set(key, { count, second });
    if (this.#counts.size > 256) {
      for (const [other, entry] of this.#counts) if (entry.second !== second) this.#counts.delete(other);
    }
    return count <= this.#most;
  }
}
