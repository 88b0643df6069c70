/*
 * Checks what an installed receiver gets when events go through `emitBrandEvent` and the helpers
 * built on it: which are held back, which fields are cut out or rounded, and how a web page's own
 * reports are sorted. Receivers and the incognito state are hooks shared by the whole module, so
 * `collect` installs them for one test and `afterEach` takes them out again.
 */
import assert from "node:assert/strict";
import { afterEach, test } from "node:test";
import { reportingSuppression } from "../base/reporting-suppression.ts";
import {
  type BrandEvent,
  type BrandEventMap,
  BrandEventSink,
  emitBrandEvent,
  trackAction,
  trackSearchEvent,
  trackWebPageEvent,
  WebEventRateLimiter,
} from "./brand-events.ts";

/**
 * `splice(0)` empties the list while handing it over, so an undo function never runs again after a
 * later test.
 */
const cleanUp: (() => void)[] = [];
afterEach(() => {
  for (const undo of cleanUp.splice(0)) undo();
});

function collect({ incognito = false } = {}): BrandEventMap[] {
  const events: BrandEventMap[] = [];
  cleanUp.push(BrandEventSink.install((event) => events.push(event)));
  cleanUp.push(reportingSuppression.install(() => incognito));
  return events;
}

test("without a receiver nothing is built", () => {
  emitBrandEvent(() => assert.fail("built"));
});

test("addresses are cut out of what is reported", () => {
  const events = collect();
  // The capital HTTPS still matches, so the title goes, as does `link`, while a bare host without
  // "://" stays. 1.999 and 5.7 lose their fractions, and the real incognito flag overwrites the
  // "no" because it is spread in last.
  const event: BrandEvent = {
    type: "contentPlay",
    title: "see HTTPS://secret.example",
    page: "secret.example",
    duration: 1.999,
    extra: { link: "x://y", count: 3, incognito: "no" },
    at: 5.7,
  };
  emitBrandEvent(() => event);
  assert.deepEqual(events, [
    { type: "contentPlay", page: "secret.example", duration: 1, extra: { count: 3, incognito: false }, at: 5 },
  ]);
});

test("incognito tabs report neither searches nor actions, also when another tab is in front by then", () => {
  const events = collect();
  trackSearchEvent("web", "fox", { incognito: true });
  trackAction("web", "share", { incognito: true });
  assert.deepEqual(events, []);

  // Now the current tab is the incognito one: the search carries no flag of its own and is still
  // dropped, while "logout" is on the list of allowed types.
  const inFront = collect({ incognito: true });
  trackSearchEvent("web", "fox");
  emitBrandEvent(() => ({ type: "logout", accountId: "7", at: 0 }));
  assert.deepEqual(inFront, [{ type: "logout", accountId: "7", extra: { incognito: true }, at: 0 }]);
});

/**
 * "autoPlayShown" contains both "show" and "play"; impressions are tested first and win. A name
 * may have 64 characters but not 65, and a payload must be an object, not a list.
 */
const reports: [item: unknown, type: string | null][] = [
  [{ event: "autoPlayShown" }, "impression"],
  [{ event: "Search done", payload: { 5: 1 } }, "search"],
  [{ event: "x".repeat(64) }, "click"],
  [{ event: "x".repeat(65) }, null],
  [{ event: " " }, null],
  [{ event: "play", payload: [1] }, null],
  ["play", null],
];
for (const [item, type] of reports) {
  test(`a page that reports ${JSON.stringify(item).slice(0, 40)} gives ${type}`, () => {
    const events = collect();
    assert.equal(trackWebPageEvent(item), type !== null);
    assert.deepEqual(
      events.map((event) => event.type),
      type === null ? [] : [type],
    );
  });
}

// The 21st call counts to 21, which is over 20, so the first refusal has index 20. Another key has
// its own count, and a new second starts again at 1.
test("a page may report 20 events a second", () => {
  let second = 1;
  const limiter = new WebEventRateLimiter(() => second);
  const allowed = Array.from({ length: 21 }, () => limiter.allow("https://a.example"));
  assert.equal(allowed.indexOf(false), 20);
  assert.ok(limiter.allow("https://b.example"));
  second = 2;
  assert.ok(limiter.allow("https://a.example"));
});
