/*
 * Translates brand events into requests that name a library event and hold the second argument of
 * its constructor, so they can wait until an identity exists. An event passes the incognito check
 * first; then one that wraps a web page's own event goes to mapWebPageEvent, and the rest go by
 * type through the table of mappers. The context passed in is the only state that mapping changes:
 * page entries move its current and previous page, content events its playing times. Values of
 * unsure type go through the small converters at the end, which give "" or 0 rather than throw on
 * a missing value.
 */
import { AdInfoRegistry } from "../feed/ads/partner-ads.ts";
import { membersOf } from "../formats/json.ts";
import type { BrandEvent, BrandEventType } from "../reporting/brand-events.ts";
import {
  AdClickEvent,
  AdImpressionEvent,
  AppInstallEvent,
  KeywordClickEvent,
  KeywordSearchEvent,
  NavigationEvent,
  PageItemClickEvent,
  PageItemExposureEvent,
  PageViewEvent,
  RecommendListClickEvent,
  RecommendListViewEvent,
  type VideoBehavior,
  VideoEvent,
} from "./event-types.ts";
import { type PageIdentity, pageIdentityOf } from "./page-identity.ts";

/**
 * The types below are derived from this table: an entry added here also becomes a request that
 * LibraryEventRequest allows.
 */
export const requestedEvents = {
  app_install: AppInstallEvent,
  app_page_view: PageViewEvent,
  app_pageitem_click: PageItemClickEvent,
  app_pageitem_exposure: PageItemExposureEvent,
  navigation: NavigationEvent,
  keyword_search: KeywordSearchEvent,
  keyword_click: KeywordClickEvent,
  recommend_list_view: RecommendListViewEvent,
  recommend_list_click: RecommendListClickEvent,
  video_event: VideoEvent,
  ad_impression: AdImpressionEvent,
  ad_click: AdClickEvent,
} as const;

type RequestedEvents = typeof requestedEvents;

/**
 * Builds one name and parameters pair for each entry and then joins the pairs into a union, so
 * that checking `name` also narrows `parameters`. Index 1 is the constructor's argument after the
 * identity.
 */
type EventRequest = {
  [Name in keyof RequestedEvents]: {
    readonly name: Name;
    readonly parameters: ConstructorParameters<RequestedEvents[Name]>[1];
  };
}[keyof RequestedEvents];

/** What the library shall do about a brand event. It waits in this form until the library has started. */
export type LibraryEventRequest =
  | EventRequest
  | { readonly name: "@login"; readonly parameters: { readonly uid: string; readonly vip: boolean } }
  | { readonly name: "@logout" };

/**
 * One shared object, returned for a logout and also for a sign-in without a usable account.
 */
const logout: LibraryEventRequest = { name: "@logout" };

/** What must be remembered between events: the current page and the one before, and what has been played. */
export class AnalyticsPageContext {
  /**
   * The empty key means that no page has been entered yet. It must be declared before `previous`,
   * whose initial value reads it.
   */
  current: PageIdentity = { key: "", name: "" };
  previous: PageIdentity = this.current;
  /** By video: where it goes on from, and what was played before that, in ms. */
  readonly playing = new Map<string, { readonly start: number; readonly played: number }>();

  /** Goes to a page; null when one is there already. */
  enter(page: PageIdentity): LibraryEventRequest | null {
    // Only keys are compared, so the same page under another name is no new view. Returning early
    // also keeps `previous`, which would otherwise become the page itself.
    if (page.key === this.current.key) return null;
    this.previous = this.current;
    this.current = page;
    const referrer = { referrerPageKey: this.previous.key, referrerPageName: this.previous.name };
    return { name: "app_page_view", parameters: { ...pageOf(page), ...referrer } };
  }
}

/** Null for what the server doesn't want to know. */
export function mapBrandEvent(event: BrandEvent, context: AnalyticsPageContext): LibraryEventRequest | null {
  const { extra = {} } = event;
  // Comes before the web page branch and the mappers, so an incognito event changes neither the
  // current page nor the playing times. Only the value `true` counts, not a text such as "true".
  if (extra.incognito === true && !accountEvents.includes(event.type)) return null;
  // A wrapped event is mapped by its own name, and the type of the brand event around it no longer
  // matters. A payload without members is read as an empty one.
  if (typeof extra.event === "string" && extra.event !== "") {
    return mapWebPageEvent(extra.event, membersOf(extra.payload) ?? {}, context);
  }
  // Types with null in the table, such as `pageLeave`, end here as null.
  return mappers[event.type]?.(event, extra, context) ?? null;
}

/** These are also reported in incognito: an account belongs to no tab. */
const accountEvents: readonly BrandEventType[] = ["login", "register", "logout", "appInstall"];

type Fields = Readonly<Record<string, unknown>>;
type Mapper = (event: BrandEvent, extra: Fields, context: AnalyticsPageContext) => LibraryEventRequest | null;

/**
 * The record type demands an entry for each brand event type, so a new type has to be given a
 * mapper or an explicit null.
 */
const mappers: Readonly<Record<BrandEventType, Mapper | null>> = {
  pageEnter: ({ page }, _, context) => context.enter(pageIdentityOf(textOf(page))),
  click: (event, extra) => {
    // Brand events count positions from 0, the reports from 1, which leaves 0 for a click without
    // a position: 0 becomes 1, a missing field stays 0.
    const position = "position" in event ? intOf(event.position) + 1 : 0;
    return { name: "app_pageitem_click", parameters: { ...itemOf(event, extra), position } };
  },
  impression: (event, extra, { previous }) => {
    // The page of an impression comes from the event, but its referrer from the context. With no
    // page before, it is "direct", whereas the page view in `enter` sends an empty key.
    const referrer = { referrerPageKey: previous.key || "direct", referrerPageName: previous.name };
    return { name: "app_pageitem_exposure", parameters: { ...itemOf(event, extra), ...referrer } };
  },
  // The element is looked up as if it were a page, so targets are reported under the page names.
  navigate: ({ element }) => {
    const { key, name } = pageIdentityOf(textOf(element));
    return { name: "navigation", parameters: { navigationKey: key, navigationName: name } };
  },
  search: ({ query, contentType }, extra) => ({
    name: "keyword_search",
    parameters: {
      keyword: scrubbedText(query),
      searchResultCount: 0,
      searchContentType: normalizedContentType(contentType),
      searchTraceId: textOf(extra.trace_id),
    },
  }),
  // Unlike a click, a missing position is counted as the first one here: 0 + 1 = 1.
  searchResultClick: (event, extra) => ({
    name: "keyword_click",
    parameters: {
      keyword: scrubbedText(event.query),
      clickItemId: scrubbedText(event.contentId),
      clickItemType: normalizedContentType(event.contentType),
      clickPosition: intOf(event.position) + 1,
      searchTraceId: textOf(extra.trace_id),
    },
  }),
  feedImpression: (event, extra) => ({ name: "recommend_list_view", parameters: recommendationOf(event, extra) }),
  feedClick: (event, extra) => ({ name: "recommend_list_click", parameters: recommendationOf(event, extra) }),
  adImpression: (event) => {
    const ad = adOf(event);
    // When `adOf` finds nothing, its null is passed on and the event isn't reported.
    return ad && { name: "ad_impression", parameters: ad };
  },
  adClick: (event) => {
    const ad = adOf(event);
    return ad && { name: "ad_click", parameters: ad };
  },
  login: mapSignIn,
  register: mapSignIn,
  logout: () => logout,
  appInstall: (_, extra) => {
    // Only 32 hex digits are taken as a trace id, after trimming and lower-casing. Anything else,
    // such as "F00", is replaced by "", but the install itself is still reported.
    const traceId = textOf(extra.traceId).trim().toLowerCase();
    return { name: "app_install", parameters: { traceId: /^[0-9a-f]{32}$/.test(traceId) ? traceId : "" } };
  },
  contentPlay: mapContentEvent,
  contentPause: mapContentEvent,
  contentComplete: mapContentEvent,
  contentSeek: mapContentEvent,
  pageLeave: null,
  contentError: null,
};

/** Accounts of those who test the servers. */
const idsWithoutUser = ["u_1001", "stress_user", "u_lab"];

/**
 * An id that isn't 4 to 32 letters, digits or underscores, or that is on the list above, gives a
 * logout instead of null. The spaces around " 1234 " are dropped first, and `vip` needs the value
 * `true`.
 */
function mapSignIn({ accountId }: BrandEvent, { vip }: Fields): LibraryEventRequest {
  const uid = textOf(accountId).trim();
  if (!/^[A-Za-z0-9_]{4,32}$/.test(uid) || idsWithoutUser.includes(uid)) return logout;
  return { name: "@login", parameters: { uid, vip: vip === true } };
}

/** Only the partner's own ads are reported, in the partner's words. */
function adOf({ element, contentId, page }: BrandEvent) {
  // An empty id can't name an ad, so the registry isn't asked for it.
  const adId = textOf(contentId).trim();
  const ad = adId === "" ? null : AdInfoRegistry.shared.get(textOf(element), adId);
  if (!ad || ad.code === "") return null;
  const { code: adSlotKey, name: adSlotName, requestId, materialSize, creativeId, adType } = ad;
  // The page stored with the ad wins; the event's own page is used only where the ad has none.
  const shownOn = pageOf(pageIdentityOf(ad.page || textOf(page)));
  return { ...shownOn, adSlotKey, adSlotName, adId, creativeId, adType, requestId, materialSize };
}

/**
 * Keeps an account for each video in `playing`: a play opens it, a seek moves it on, and a pause
 * or completion closes it and reports the time. Times are in ms until `request` turns them into
 * whole seconds.
 */
function mapContentEvent(
  event: BrandEvent,
  extra: Fields,
  { playing }: AnalyticsPageContext,
): LibraryEventRequest | null {
  // An id that looks like an address is scrubbed to "", so such a video is neither reported nor
  // remembered.
  const videoId = scrubbedText(event.contentId).trim();
  if (videoId === "") return null;
  const duration = intOf(event.duration);
  // Progress is cut to a whole percent and held within 0 to 100: 70,000 of 120,000 ms gives 58.
  // Without a duration it is 0, which also avoids dividing by zero. The played time defaults to 0,
  // as for plays and seeks.
  const request = (videoBehavior: VideoBehavior, position: number, playedMs = 0): LibraryEventRequest => ({
    name: "video_event",
    parameters: {
      videoId,
      videoTitle: scrubbedText(event.title),
      videoContentType: normalizedContentType(event.contentType) === "short_drama" ? "short_video" : "video",
      videoDuration: Math.trunc(duration / 1000),
      playDuration: Math.trunc(playedMs / 1000),
      playProgress: duration >= 1 ? Math.min(Math.max(Math.trunc((position * 100) / duration), 0), 100) : 0,
      videoBehavior,
    },
  });
  // Read before the branches below change the map. `playedUntil` works on this entry, so it still
  // gives the right time after the entry has been deleted.
  const known = playing.get(videoId);
  /** How much of the video has been played when it is left at `position`, in ms. */
  const playedUntil = (position: number) => (known ? known.played + Math.max(position - known.start, 0) : 0);

  if (event.type === "contentSeek") {
    if (!("from_ms" in extra && "to_ms" in extra)) return null;
    const [from, to] = [intOf(extra.from_ms), intOf(extra.to_ms)];
    // A seek that goes nowhere is dropped before it touches the account.
    if (from === to) return null;
    // Banks the time up to where the seek began and counts on from its target: an entry starting
    // at 0 with a seek from 10,000 to 60,000 becomes start 60,000, played 10,000. The skipped 50 s
    // are never counted.
    playing.set(videoId, { start: to, played: playedUntil(from) });
    return request(from < to ? "video_forward" : "video_rewind", to);
  }
  const progress = intOf(event.progress);
  if (event.type === "contentPlay") {
    // A play starts the account anew, even if the video already had one.
    playing.set(videoId, { start: progress, played: 0 });
    return request("video_play", progress);
  }
  // Closing the account keeps the same stretch from being reported twice: a completion right after
  // a pause finds no entry and reports 0 s.
  playing.delete(videoId);
  const isComplete = event.type === "contentComplete";
  // A completed video counts as played to its end, whatever progress came with it. Without a
  // duration the progress is all there is.
  const position = isComplete && duration > 0 ? duration : progress;
  return request(isComplete ? "video_complete" : "video_pause", position, playedUntil(position));
}

/** What a page calls its buttons, and what the reports do. */
const buttonNames = new Map([
  ["open", "打开详情"],
  ["watch", "去看"],
  ["web_search", "全网搜"],
  ["want", "想看"],
]);

/**
 * Accepts just the four names below; other names give null, even those that the library has an
 * event for, such as "ad_click".
 */
function mapWebPageEvent(name: string, payload: Fields, context: AnalyticsPageContext): LibraryEventRequest | null {
  const page = pageIdentityOf(textOf(payload.page_key));
  const search = { keyword: scrubbedText(payload.keyword), searchTraceId: textOf(payload.search_trace_id) };
  switch (name) {
    case "app_page_view":
      // Shares the context with `pageEnter`, so a page that was already entered that way isn't
      // counted again when the web page tells of it.
      return context.enter(page);
    case "keyword_search": {
      const searchContentType = normalizedContentType(payload.search_content_type);
      return {
        name,
        parameters: { ...search, searchContentType, searchResultCount: intOf(payload.search_result_count) },
      };
    }
    case "keyword_click":
      return {
        name,
        parameters: {
          ...search,
          clickItemId: scrubbedText(payload.click_item_id),
          clickItemType: normalizedContentType(payload.click_item_type_key),
          clickPosition: Math.max(intOf(payload.click_position), 1),
        },
      };
    case "app_pageitem_click":
      return {
        name,
        parameters: {
          ...pageOf(page),
          itemId: scrubbedText(payload.item_id),
          itemType: textOf(payload.item_type),
          itemName: buttonNames.get(textOf(payload.item_name)) ?? scrubbedText(payload.item_name),
          position: intOf(payload.position),
        },
      };
    default:
      return null;
  }
}

function pageOf({ key, name }: PageIdentity) {
  return { pageKey: key, pageName: name };
}

/**
 * Falls back only on null or undefined: an empty element stays the item's id, even if there is a
 * content id. The id prefers the element, the name prefers the title.
 */
function itemOf({ page, element, contentId, contentType, title }: BrandEvent, extra: Fields) {
  return {
    ...pageOf(pageIdentityOf(textOf(page))),
    itemId: scrubbedText(element ?? contentId),
    itemType: textOf(extra.item_type ?? contentType ?? "element"),
    itemName: scrubbedText(title ?? element),
  };
}

function recommendationOf({ page, contentId, contentType }: BrandEvent, extra: Fields) {
  return {
    ...pageOf(pageIdentityOf(textOf(page))),
    recommendContentType: normalizedContentType(contentType),
    recommendId: textOf(contentId),
    recommendTraceId: textOf(extra.trace_id),
  };
}

/**
 * Maps the accepted spellings to the kinds that are reported: the first five stand for themselves,
 * "film" becomes "video" and "drama" becomes "short_drama".
 */
const contentKinds = new Map([
  ...["video", "novel", "comic", "post", "short_drama"].map((kind) => [kind, kind] as const),
  ...["movie", "film", "series", "tv"].map((kind) => [kind, "video"] as const),
  ...["drama", "shortdrama"].map((kind) => [kind, "short_drama"] as const),
]);

/** "" for a kind that the server doesn't know. */
function normalizedContentType(value: unknown): string {
  return contentKinds.get(textOf(value).trim().toLowerCase()) ?? "";
}

/** A text that may be reported; "" in place of an address, which would tell where the person has been. */
function scrubbedText(value: unknown): string {
  const text = textOf(value);
  return looksLikeAddress(text.trim()) ? "" : text;
}

const addresses = [
  /:\/\/|^www\./i,
  /^(localhost|\d{1,3}(\.\d{1,3}){3})([/:?]|$)/i,
  /^([\p{L}\p{N}-]+\.)+\p{L}{2,}[/:?]/u,
  /^([\p{L}\p{N}-]+\.)+(com|cn|net|org|io|tv|me|cc|co|top|xyz|info|app|dev|vip|club|site|online|shop|store|live|fun|link|ai|hk|tw|mo|jp|kr|sg|my|th|vn|id|ph|in|uk|us|ca|au|nz|de|fr|it|es|nl|ru|br|mx|eu|中国|公司|网络)$/iu,
];

function looksLikeAddress(text: string): boolean {
  return addresses.some((pattern) => pattern.test(text));
}

/**
 * Only null and undefined become ""; 0 and false are kept as "0" and "false".
 */
function textOf(value: unknown): string {
  return value === null || value === undefined ? "" : String(value);
}

/**
 * A text must be a whole decimal number: " 7 " gives 7, but "12.5" and "7px" give 0. Numbers lose
 * their fraction towards zero, and NaN and the infinities become 0.
 */
function intOf(value: unknown): number {
  if (typeof value === "string") return /^\s*[+-]?\d+\s*$/.test(value) ? Number(value) : 0;
  return typeof value === "number" && Number.isFinite(value) ? Math.trunc(value) : 0;
}
