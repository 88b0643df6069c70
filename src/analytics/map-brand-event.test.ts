/*
 * Checks which library request a brand event turns into, and with which parameters. A table covers
 * events that can be judged alone, each with a context of its own. Two further tests send a series
 * of events through one shared context, because page views and played time depend on what came
 * before.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AdInfoRegistry } from "../feed/ads/partner-ads.ts";
import type { BrandEvent } from "../reporting/brand-events.ts";
import { AnalyticsPageContext, mapBrandEvent } from "./map-brand-event.ts";

/**
 * The page that is expected when an event names none.
 */
const unknown = { pageKey: "unknown", pageName: "" };
const web = { pageKey: "web_page", pageName: "网页" };
/**
 * What an element "x" without title or content type gives: it serves as both id and name, and the
 * type falls back to "element".
 */
const item = { itemId: "x", itemType: "element", itemName: "x" };

// The registry is shared by the whole process, so this has to run before the ad cases. They find
// the ad only by the pair of slot and id: content "7" matches, "8" doesn't.
AdInfoRegistry.shared.put("newtab.sites", "7", {
  code: "sites",
  page: "new_tab",
  name: "Sites",
  requestId: "r",
  materialSize: "2x1",
  creativeId: "c",
  adType: "t",
});

/**
 * A name of null means that nothing is reported. Where the parameters are left out, only the name
 * is compared.
 */
const cases: [what: string, event: BrandEvent, name: string | null, parameters?: unknown][] = [
  ["a click", { type: "click", element: "x", position: 0 }, "app_pageitem_click", { ...unknown, ...item, position: 1 }],
  [
    "an address anywhere",
    { type: "click", page: "https://a.example/b", element: "a.example/b", title: "a.cn" },
    "app_pageitem_click",
    { ...web, itemId: "", itemType: "element", itemName: "", position: 0 },
  ],
  ["a click in incognito", { type: "click", element: "x", extra: { incognito: true } }, null],
  [
    "the first impression",
    { type: "impression", page: "www.a.example", element: "x" },
    "app_pageitem_exposure",
    { ...web, ...item, referrerPageKey: "direct", referrerPageName: "" },
  ],
  [
    "a name that every object has",
    { type: "navigate", element: "constructor" },
    "navigation",
    { navigationKey: "constructor", navigationName: "" },
  ],
  ["a user without a usable number", { type: "login", accountId: "u_lab" }, "@logout"],
  ["a user", { type: "register", accountId: " 1234 " }, "@login", { uid: "1234", vip: false }],
  [
    "an install code of another kind",
    { type: "appInstall", extra: { traceId: "F00" } },
    "app_install",
    { traceId: "" },
  ],
  ["an ad that isn't the partner's", { type: "adClick", element: "newtab.sites", contentId: "8" }, null],
  [
    "the partner's ad",
    { type: "adClick", element: "newtab.sites", contentId: "7" },
    "ad_click",
    {
      pageKey: "main_page",
      pageName: "首页",
      adSlotKey: "sites",
      adSlotName: "Sites",
      adId: "7",
      creativeId: "c",
      adType: "t",
      requestId: "r",
      materialSize: "2x1",
    },
  ],
  [
    "a feed's title",
    { type: "feedClick", page: "new_tab", contentId: "9", contentType: " Drama" },
    "recommend_list_click",
    {
      pageKey: "main_page",
      pageName: "首页",
      recommendContentType: "short_drama",
      recommendId: "9",
      recommendTraceId: "",
    },
  ],
  ["a film whose id is an address", { type: "contentPlay", contentId: "http://a.example/film" }, null],
  [
    "a web page's own click",
    { type: "click", extra: { event: "app_pageitem_click", payload: { item_name: "watch", page_key: "x/y" } } },
    "app_pageitem_click",
    { pageKey: "x_y", pageName: "", itemId: "", itemType: "", itemName: "去看", position: 0 },
  ],
  [
    "anything else that a web page tells",
    { type: "click", extra: { event: "ad_click", payload: { ad_id: "1" } } },
    null,
  ],
];
for (const [what, event, name, parameters] of cases) {
  test(`${what} becomes ${name}`, () => {
    // A fresh context for each case keeps the rows independent of their order. It has no previous
    // page, which is why the impression expects the referrer "direct".
    const request = mapBrandEvent(event, new AnalyticsPageContext());
    assert.equal(request?.name ?? null, name);
    // When the request is null or has no parameters, the expression gives null or false, which
    // then fails the comparison instead of passing unnoticed.
    if (parameters) assert.deepEqual(request && "parameters" in request && request.parameters, parameters);
  });
}

test("a page counts when it is another one than before", () => {
  const context = new AnalyticsPageContext();
  // The calls run in order on one context: the second "web" finds its page already current, and
  // "tabs" then gets the web page as its referrer.
  const views = ["web", "web", "tabs"].map((page) => mapBrandEvent({ type: "pageEnter", page }, context));
  assert.deepEqual(views[1], null);
  assert.deepEqual(views[2], {
    name: "app_page_view",
    parameters: {
      pageKey: "tab_switcher",
      pageName: "标签管理",
      referrerPageKey: "web_page",
      referrerPageName: "网页",
    },
  });
});

test("the time that a film has really played leaves out what was skipped", () => {
  const context = new AnalyticsPageContext();
  // Two minutes, in milliseconds as brand events count; the reports have whole seconds.
  const film = { contentId: "f", duration: 120_000 };
  const events: BrandEvent[] = [
    { type: "contentPlay", ...film, progress: 0 },
    { type: "contentSeek", ...film, extra: { from_ms: 10_000, to_ms: 60_000 } },
    { type: "contentPause", ...film, progress: 70_000 },
    { type: "contentComplete", ...film, progress: 1 },
  ];
  const reported = events.map((event) => {
    const request = mapBrandEvent(event, context);
    assert.ok(request?.name === "video_event");
    const { videoBehavior, playDuration, playProgress } = request.parameters;
    return [videoBehavior, playDuration, playProgress];
  });
  // Played from 0 to 10 s, skipped to 60 s, played on to 70 s: 10 + 10 = 20 s at the pause, though
  // the position is 70 of 120 s, which is 58 percent. The skip itself reports no time. The pause
  // has closed the account, so completing adds 0 s, and its progress is 100 because the full
  // duration replaces the passed position of 1.
  assert.deepEqual(reported, [
    ["video_play", 0, 0],
    ["video_forward", 0, 50],
    ["video_pause", 20, 58],
    ["video_complete", 0, 100],
  ]);
});
