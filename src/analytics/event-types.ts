/*
 * Turns the camel-case fields that callers pass into payloads under the server's keys, and hands
 * each with a fixed event name to LibraryEvent. That constructor builds the envelope and hashes
 * the event's id from some envelope fields and a list of parts, in their order. An event that
 * passes no list uses its payload's values, so moving, adding or dropping a payload key there
 * changes the id as well as the JSON. The others pass a list whose order or values differ from the
 * payload's. The helpers at the end build the groups of keys that several payloads share.
 */
import { deviceFacts } from "../toolkit/device-facts.ts";
import type { EnvelopeIdentity } from "./event-envelope.ts";
import { type EventJson, LibraryEvent, stripLeadingSlash } from "./library-event.ts";

/** What screens and pages report, in the words of the server. Each type fixes its name and its payload. */

interface Page {
  readonly pageKey: string;
  readonly pageName: string;
}

interface Referrer {
  readonly referrerPageKey: string;
  readonly referrerPageName: string;
}

interface Ad extends Page {
  readonly adId: string;
  readonly adSlotKey: string;
  readonly adSlotName: string;
  readonly adType: string;
  readonly creativeId: string;
}

export class AdClickEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, ad: Ad) {
    const payload = {
      ...pageOf(ad),
      ad_slot_key: ad.adSlotKey,
      ad_slot_name: ad.adSlotName,
      ad_id: ad.adId,
      ad_type: ad.adType,
      creative_id: ad.creativeId,
    };
    // The id is hashed from the page key as it was passed, while the payload carries it without
    // its leading slash: "/home" is sent as "home" but hashed as "/home". Overwriting `page_key`
    // after the spread keeps its place at the front, so the order of the hashed values stays that
    // of the payload.
    super(identity, "ad_click", payload, Object.values({ ...payload, page_key: ad.pageKey }));
  }
}

export interface AdImpression extends Ad {
  readonly materialSize: string;
  readonly requestId: string;
}

/** `adId` may list several ads, and `creativeId` then has their creatives in the same places. */
export class AdImpressionEvent extends LibraryEvent {
  readonly ad: AdImpression;

  constructor(identity: EnvelopeIdentity, ad: AdImpression) {
    const payload = {
      ...pageOf(ad),
      request_id: ad.requestId,
      ad_slot_key: ad.adSlotKey,
      ad_slot_name: ad.adSlotName,
      ad_id: ad.adId,
      ad_type: ad.adType,
      material_size: ad.materialSize,
      creative_id: ad.creativeId,
    };
    // As for a click, the page key goes into the id unstripped. The request id counts too, so the
    // same ad shown for two requests gets two ids.
    super(identity, "ad_impression", payload, Object.values({ ...payload, page_key: ad.pageKey }));
    // Keeps a copy whose page key is the one that was sent, without the slash. It has to come
    // after `super`, because a derived class has no `this` before that.
    this.ad = { ...ad, pageKey: payload.page_key };
  }
}

/**
 * The keys are also the type VideoBehavior, so a behaviour can't be passed without having a name
 * here: "video_forward" is sent together with "快进".
 */
const videoBehaviors = {
  video_play: "视频播放",
  video_pause: "暂停",
  video_forward: "快进",
  video_rewind: "快退",
  video_complete: "播放完成",
} as const;

export type VideoBehavior = keyof typeof videoBehaviors;

interface Video {
  readonly videoId: string;
  readonly videoTitle: string;
  readonly videoContentType: "short_video" | "video";
  /** Seconds, as `playDuration` is. */
  readonly videoDuration: number;
  readonly playDuration: number;
  /** 0 to 100. */
  readonly playProgress: number;
  readonly videoBehavior: VideoBehavior;
}

export class VideoEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, video: Video) {
    // Stands apart because its place differs: in the payload it comes between `about` and `state`,
    // in the id's parts it comes last.
    const speed = { play_speed: 100 };
    const about = {
      video_id: video.videoId,
      video_title: video.videoTitle,
      video_type_id: "default",
      video_type_name: "默认分类",
      video_tag_key: "default",
      video_tag_name: "默认标签",
      video_duration: video.videoDuration,
      play_duration: video.playDuration,
    };
    const state = {
      play_progress: video.playProgress,
      video_behavior_key: video.videoBehavior,
      video_behavior_name: videoBehaviors[video.videoBehavior],
      video_content_type: video.videoContentType,
      recommend_trace_id: "",
    };
    const parts = [...Object.values({ ...about, ...state }), speed.play_speed];
    // `media_id` is added only to the payload, so it is sent but has no part in the id.
    super(identity, "video_event", { ...about, ...speed, ...state, media_id: "" }, parts);
  }
}

interface Recommendation extends Page {
  readonly recommendContentType: string;
  readonly recommendId: string;
  readonly recommendTraceId: string;
}

export class RecommendListClickEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, item: Recommendation) {
    const payload = recommendationOf(item);
    super(identity, "recommend_list_click", payload, Object.values({ ...payload, page_key: item.pageKey }));
  }
}

export class RecommendListViewEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, item: Recommendation) {
    const name = "recommend_list_view";
    const payload = recommendationOf(item);
    // The payload repeats the event's name as its first key. The id's parts are taken from the
    // payload without it, so they have the same layout as those of RecommendListClickEvent.
    super(identity, name, { event: name, ...payload }, Object.values({ ...payload, page_key: item.pageKey }));
  }
}

export class KeywordClickEvent extends LibraryEvent {
  constructor(
    identity: EnvelopeIdentity,
    click: {
      readonly keyword: string;
      readonly clickItemId: string;
      readonly clickItemType: string;
      readonly clickPosition: number;
      readonly searchTraceId: string;
    },
  ) {
    // Key and name come from one lookup so that they can't disagree: "Movie" gives "movie" and
    // "影片".
    const type = clickItemTypeOf(click.clickItemType);
    super(identity, "keyword_click", {
      keyword: click.keyword,
      click_item_id: click.clickItemId,
      click_item_type_key: type.key,
      click_item_type_name: type.name,
      click_position: click.clickPosition,
      search_trace_id: click.searchTraceId,
    });
  }
}

export class KeywordSearchEvent extends LibraryEvent {
  constructor(
    identity: EnvelopeIdentity,
    search: {
      readonly keyword: string;
      readonly searchContentType: string;
      readonly searchResultCount: number;
      readonly searchTraceId: string;
    },
  ) {
    super(identity, "keyword_search", {
      keyword: search.keyword,
      search_result_count: search.searchResultCount,
      search_trace_id: search.searchTraceId,
      search_id: "",
      search_content_type: search.searchContentType,
    });
  }
}

export class NavigationEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, target: { readonly navigationKey: string; readonly navigationName: string }) {
    super(identity, "navigation", {
      navigation_key: stripLeadingSlash(target.navigationKey),
      navigation_name: target.navigationName,
    });
  }
}

interface PageItem extends Page {
  readonly itemId: string;
  readonly itemName: string;
  readonly itemType: string;
}

/**
 * Both page item events spread this in and hash all their payload's values, so even these empty
 * texts count in the id and can't be dropped without changing it.
 */
const noRecommendation = { recommend_trace_id: "", recommend_id: "", recommend_trace_info: "" };

export class PageItemExposureEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, item: PageItem & Referrer) {
    const payload = { ...itemOf(item), ...pageOf(item), ...referrerOf(item), ...noRecommendation };
    super(identity, "app_pageitem_exposure", payload);
  }
}

export class PageItemClickEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, item: PageItem & { readonly position: number }) {
    // The order matters for the id: `position` is hashed between the item's and the page's values.
    const payload = { ...itemOf(item), position: item.position, ...pageOf(item), ...noRecommendation };
    super(identity, "app_pageitem_click", payload);
  }
}

export class PageViewEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, view: Page & Referrer) {
    const page = { ...pageOf(view), ...referrerOf(view) };
    const current = { current_page_key: page.page_key, current_page_name: page.page_name };
    // A UUID without its dashes, 32 hex digits. As it is also the first of the id's parts, two
    // views of the same page within one millisecond still get different event ids.
    const id = crypto.randomUUID().replaceAll("-", "");
    // Read once, so that the payload and the id's parts hold the same time.
    const enteredAt = identity.now();
    const { width, height } = deviceFacts.value;
    // Sides are rounded to whole numbers, and -1 stands for a side that isn't positive after that:
    // 411.4 becomes 411, while 0.3, 0 and NaN all become -1.
    const size = [width, height].map((side) => (Math.round(side) > 0 ? Math.round(side) : -1));
    const payload = {
      user_type: identity.userType,
      ...page,
      ...current,
      page_load_time: 0,
      page_id: id,
      page_enter_ts: enteredAt,
      page_url: "",
      viewport_width: size[0],
      viewport_height: size[1],
      recommend_trace_id: "",
    };
    // The order here is not the payload's: page id, time, page URL, width, height and user type,
    // then the page, referrer and current page values, and at the end load time and trace id. The
    // literals repeat those in the payload, so a change to one needs the same change to the other.
    const parts = [id, enteredAt, "", ...size, identity.userType, ...Object.values({ ...page, ...current }), 0, ""];
    super(identity, "app_page_view", payload, parts);
  }
}

export class AppInstallEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, install: { readonly traceId: string }) {
    super(identity, "app_install", { trace_id: install.traceId, attribution_flag: 0 });
  }
}

/** What the library knows of the device, once a start. */
export class SdkInitEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, environment: EventJson) {
    // The whole environment is hashed as one JSON text. Taken one by one, values that are objects
    // would all turn into "[object Object]" and no longer tell two environments apart. The order
    // of its keys counts in that text.
    super(identity, "sdk_init", environment, [JSON.stringify(environment)]);
  }
}

/**
 * Only the key loses its slash; the name goes through as it is.
 */
function pageOf({ pageKey, pageName }: Page) {
  return { page_key: stripLeadingSlash(pageKey), page_name: pageName };
}

function referrerOf({ referrerPageKey, referrerPageName }: Referrer) {
  return { referrer_page_key: stripLeadingSlash(referrerPageKey), referrer_page_name: referrerPageName };
}

function itemOf({ itemId, itemType, itemName }: PageItem) {
  return { item_id: itemId, item_type: itemType, item_name: itemName, parent_item_id: "" };
}

function recommendationOf(item: Recommendation) {
  return {
    ...pageOf(item),
    recommend_content_type: normaliseContentKey(item.recommendContentType),
    recommend_trace_id: item.recommendTraceId,
    recommend_id: item.recommendId,
    recommend_trace_info: "",
    client_version: "",
  };
}

/**
 * Each run of other characters becomes one underscore, so "Short Drama" gives "short_drama". An
 * empty text becomes "other"; that is what a kind unknown to the brand event mapping, which
 * arrives here as "", ends up as.
 */
function normaliseContentKey(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9_]+/g, "_") || "other";
}

const itemTypeNames = new Map([
  ["video", "视频"],
  ["novel", "小说"],
  ["comic", "漫画"],
  ["post", "帖子"],
  ["short_drama", "短剧"],
  ["movie", "影片"],
]);

/**
 * A key without an entry in the table serves as its own name, so an empty text gives "other" for
 * both.
 */
function clickItemTypeOf(text: string): { readonly key: string; readonly name: string } {
  const key = normaliseContentKey(text);
  return { key, name: itemTypeNames.get(key) ?? key };
}
