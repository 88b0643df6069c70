/*
 * Checks, with a table of titles and addresses, when a title says more than its address, and then
 * which names internal pages and blob addresses get. Each row becomes a test of its own, so a
 * failure names its pair. The local page origins are state that outlives a test, so the test that
 * sets them empties them at its end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isInternalPageUrl, setLocalPageOrigins } from "../addresses/page-kinds.ts";
import { internalPageDisplayText } from "../browser/tab-title.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { addressDisplayHost, isInformativeTitle } from "./page-titles.ts";

const page = "https://www.shop.example/";
const file = "https://shop.example/files/my%20plan.pdf";
const cases: [title: string, url: string, informative: boolean][] = [
  ["  ", page, false],
  ["Shop", page, true],
  ["Nim Brel", page, false],
  [page, page, false],
  ["www.shop.example", page, false],
  ["Shop.example/", page, false],
  ["www.shop.example", "https://shop.example/", true],
  ["shop.example/files", "https://shop.example/files/all", false],
  ["shop.example/other", "https://shop.example/files/all", true],
  ["files", "https://shop.example/files", true],
  ["my plan.pdf", file, false],
  ["my%20plan.pdf", file, false],
  ["shop.example/files/my plan.pdf", file, false],
  ["about:blank", "", false],
  ["about: us", "", true],
  ["你好", "https://shop.example/%zz", true],
  ["Shop", "http://[broken", true],
];
for (const [title, url, informative] of cases) {
  test(`"${title}" ${informative ? "says more than" : "only repeats"} "${url}"`, () => {
    // "Nim Brel" matches this name once case and spaces are dropped.
    assert.equal(isInformativeTitle(title, ["Nimbrel"], url), informative);
  });
}

function contextIn(locale: string) {
  return { read: () => new Intl.Locale(locale) } as unknown as UiContext;
}

test("internal pages show their own name unless their title says more", () => {
  setLocalPageOrigins(["http://127.0.0.1:8123/activity/"]);
  const activity = "http://127.0.0.1:8123/activity/index.html#/welfare?from=home";
  assert.ok(isInternalPageUrl(activity));
  assert.ok(isInternalPageUrl("Chrome-Extension://abc/index.html"));
  // Without port 8123 it is another origin, so not a page of the app.
  assert.ok(!isInternalPageUrl("http://127.0.0.1/activity/"));
  assert.equal(internalPageDisplayText(contextIn("zh-Hant-TW"), "activity", "index.html", activity), "福利中心");
  assert.equal(internalPageDisplayText(contextIn("en"), "activity", "Prizes", activity), "Prizes");
  assert.equal(internalPageDisplayText(contextIn("zh-Hans"), "ai-search", "", "chrome-extension://abc/"), "AI 搜片");
  setLocalPageOrigins([]);
});

test("a page that another one has made is named by the host of that one", () => {
  assert.equal(addressDisplayHost("blob:https://www.bank.example.evil.example/0f8fad5b"), "bank.example.evil.example");
  assert.equal(addressDisplayHost("blob:null/0f8fad5b"), null);
});
