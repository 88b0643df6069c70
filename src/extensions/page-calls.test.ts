/*
 * Plays the page's side of three exchanges with the app: opening a feed title, reporting an event
 * and taking over a picture. Each test hands in a method, an origin and a payload, or a
 * make-believe tab, and looks at what comes out. A fake clock stands in for time, so pauses and
 * deadlines can be checked to the millisecond.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { BrandEventSink } from "../reporting/brand-events.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { handleBridgeReport, openReportBridge } from "./bridge-report.ts";
import { FeedPageBridge } from "./feed-page-bridge.ts";
import { handOffImageToAiSearch } from "./hand-off-image.ts";

setLineSink(() => {});

const PAGE = "chrome-extension://abcdefghijklmnopabcdefghijklmnop";
const OTHER = "chrome-extension://ponmlkjihgfedcbaponmlkjihgfedcba";

test("the AI search opens a title a second, and nobody else opens any", async () => {
  const clock = new FakeClock();
  const bridge = new FeedPageBridge(clock);
  bridge.gate.origins.update(new Map([[`${PAGE}/index.html`, "ai-search"]]));
  const opened: string[] = [];
  const open = (payload: string, { method = "open", origin = PAGE as string | null } = {}) =>
    bridge.handleFeedOpen({ method, origin, payload }, ({ id }, mode) => opened.push(`${mode} ${id}`));
  const good = JSON.stringify([{ id: "a", mode: "play" }]);
  // Trailing spaces leave the JSON valid, so length alone decides between 16,384 characters,
  // accepted below, and 16,385, refused.
  const long = (length: number) => JSON.stringify([{ id: "b" }]).padEnd(length);
  assert.equal(open(good, { origin: OTHER }), false);
  assert.equal(open(good, { origin: null }), false);
  assert.equal(open(good, { method: "close" }), false);
  for (const bad of ["", "[]", "{}", "[1]", '[{"id":""}]', '["{"]', long(16_385)]) assert.equal(open(bad), false);
  assert.equal(open(good), true, "what was refused begins no pause");
  // The pause is 1,000 ms from the last accepted call: refused at 999, open again one millisecond
  // later.
  await clock.advance(999);
  assert.equal(open(good), false);
  await clock.advance(1);
  assert.equal(open(long(16_384)), true);
  assert.deepEqual(opened, ["play a", "detail b"]);
});

test("only pages that may report are heard, and nothing that is too long", (t) => {
  const events: unknown[] = [];
  t.after(BrandEventSink.install(({ type }) => events.push(type)));
  const bridge = openReportBridge(new FakeClock());
  bridge.origins.update(new Map([[PAGE, PAGE]]));
  const report = (payload: string, { method = "report", origin = PAGE as string | null } = {}) =>
    handleBridgeReport(bridge, { method, origin, payload });
  const good = JSON.stringify([JSON.stringify({ event: "keyword_click" })]);
  assert.equal(report(good, { origin: OTHER }), false);
  assert.equal(report(good, { origin: null }), false);
  assert.equal(report(good, { method: "open" }), false);
  // 5,500 of these characters take 16,500 bytes in UTF-8, so a text that is short when counted in
  // characters is still too long.
  assert.equal(report(JSON.stringify([{ event: "a", payload: { text: "长".repeat(5_500) } }])), false);
  assert.equal(report("[null]"), false);
  assert.deepEqual([report(good), events], [true, ["click"]]);
  // The clock stands still, so no allowance comes back: after the report accepted above, 18 of 30
  // more get through.
  assert.equal(Array.from({ length: 30 }, () => report(good)).filter(Boolean).length, 18);
});

test("a picture reaches the AI search alone, as soon as that can take it", async (t) => {
  // The address is shared by the whole module and would otherwise leak into later tests.
  t.after(() => {
    aiSearchPageUrl.value = null;
  });
  aiSearchPageUrl.value = `${PAGE}/index.html`;
  const clock = new FakeClock();
  const taken: unknown[] = [];
  const page = { origin: PAGE, hostAiSearchImage: null as unknown };
  const tab = {
    closed: false,
    state: { value: { loading: true, url: aiSearchPageUrl.value } },
    api: {
      // Runs the script as an expression that sees `page` as its `window`, and hands the result
      // back as JSON.
      evaluateJavascript: async (script: string) =>
        JSON.stringify(new Function("location", "window", `return ${script}`)({ origin: page.origin }, page)),
    },
  };
  let isOver: boolean | null = null;
  // Doesn't wait, because the hand-off goes on only when the test moves the clock; `isOver` stays
  // null until it has settled.
  const give = () =>
    void handOffImageToAiSearch(() => tab as unknown as BrowserTab, "data:,x", 'a "cat"', clock).then((isThere) => {
      isOver = isThere;
    });
  give();
  await clock.advance(1_000);
  tab.state.value.loading = false;
  await clock.advance(1_000);
  page.hostAiSearchImage = (...given: unknown[]) => taken.push(given);
  // The tab has gone elsewhere, and the app doesn't know it yet.
  page.origin = "https://site.test";
  await clock.advance(1_000);
  assert.deepEqual([taken, isOver], [[], null]);
  page.origin = PAGE;
  await clock.advance(1_000);
  assert.deepEqual([taken, isOver], [[["data:,x", 'a "cat"']], true]);

  tab.state.value.url = "https://site.test/";
  give();
  // The page itself could take the picture, but the tab's address is another one, so the hand-off
  // gives up with false and `taken` keeps its single entry.
  await clock.advance(15_000);
  assert.deepEqual([taken.length, isOver], [1, false]);
});
