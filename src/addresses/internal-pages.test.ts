/*
 * Checks both ways to name a page of the app: by the address that the engine serves, and by a text
 * such as "page:history". Served addresses depend on the local origins and the AI search address,
 * which are set before each test; typed ones depend on the brand's scheme and features.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { BrandPack } from "../brand/brand-pack.ts";
import { aiSearchPageUrl } from "./ai-search-page.ts";
import { parseInternalPageUrl, resolveActivityPage } from "./internal-addresses.ts";
import { InternalPageRegistry, internalPageIdOf } from "./internal-pages.ts";
import { setLocalPageOrigins } from "./page-kinds.ts";

beforeEach(() => {
  setLocalPageOrigins(["http://127.0.0.1:9/"]);
  aiSearchPageUrl.value = "chrome-extension://ABC/index.html";
});

/**
 * A port other than 9 makes the address foreign, and "9x" is no id because ids begin with a
 * letter. For the extension only the origin counts, not the file.
 */
const ids: [url: string, id: string | null][] = [
  ["http://127.0.0.1:9/Activity/index.html#/hub", "activity"],
  ["http://127.0.0.1:9/newtab", "home"],
  ["http://127.0.0.1:9/9x", null],
  ["http://127.0.0.1:8/activity", null],
  ["chrome-extension://abc/other.html", "ai-search"],
  ["chrome-extension://other/index.html", null],
  ["page:history", null],
];
for (const [url, id] of ids)
  test(`${url} shows ${id ?? "no page of the app"}`, () => assert.equal(internalPageIdOf(url), id));

/**
 * The four parts are joined by spaces, so empty ones leave spaces at the end: "history" is
 * followed by three. The brand's own scheme needs its slashes, "page" and "about" don't.
 */
const addresses: [text: string, expected: string | null][] = [
  [" about:Activity/Welfare/?x=1#top", "activity Welfare ?x=1 #top"],
  ["about://history", "history   "],
  ["nimbrel://drive/a/b", "drive a/b  "],
  ["nimbrel:drive", null],
  [":history", null],
  ["history", null],
  ["https://history/", null],
];
for (const [text, expected] of addresses) {
  test(`"${text}" is read as ${expected ?? "no address of the app"}`, () => {
    const address = parseInternalPageUrl(text, new BrandPack());
    assert.equal(address && Object.values(address).join(" "), expected);
  });
}

test("an address with endless slashes is read, too", () => {
  // The "x" keeps the slashes from being trailing ones, so all must stay. The trimming pattern may
  // start only at the first slash of a run; if it tried each of the three million, the time would
  // grow with their square.
  const slashes = "/".repeat(3_000_000);
  assert.equal(parseInternalPageUrl(`page:history/${slashes}x`, new BrandPack())?.subPath.length, slashes.length + 1);
});

test("only pages that exist and are switched on open", () => {
  // "drive" closes its page and "activity_limited" the streak section. The unknown section "x"
  // becomes "" and falls under the flag of the activity centre, which isn't switched off here.
  const features = new Map(["drive", "activity_limited"].map((name) => [name, false]));
  const registry = new InternalPageRegistry(new BrandPack({ features }));
  const opens = (text: string) => resolveActivityPage(registry, text)?.section ?? null;
  assert.deepEqual(
    [
      "page:settings",
      "about:blank",
      "page:drive",
      "page:activity/Welfare",
      "page:activity/streak",
      "page:activity/x",
    ].map(opens),
    ["", null, null, "welfare", null, ""],
  );
});
