/*
 * Checks that an address kept from a retired plugin leads to the current AI search, while others
 * stay as they are. Brand and search address are shared by the whole process, so they are set anew
 * before each test.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { BrandPack } from "../brand/brand-pack.ts";
import { addressToday, aiSearchOrigins, aiSearchPageUrl } from "./ai-search-page.ts";

const withdrawn = `chrome-extension://${"a".repeat(32)}`;
const today = `chrome-extension://${"b".repeat(32)}`;

beforeEach(() => {
  BrandPack.install(new BrandPack({ retiredPlugins: ["a".repeat(32)] }));
  aiSearchPageUrl.value = `${today}/search.html?mode=ai`;
});

/**
 * In the first row the current address gives the path and `mode=ai`, and the old one adds `q` and
 * `lang`. The last row has a retired id as its host, but stays because its scheme is https.
 */
const addresses: [kept: string, leadsTo: string][] = [
  [`${withdrawn}/index.html?q=red+fox%26&lang=en`, `${today}/search.html?mode=ai&q=red+fox%26&lang=en`],
  [`${withdrawn}/index.html`, `${today}/search.html?mode=ai`],
  [`${today}/index.html?q=x`, `${today}/index.html?q=x`],
  [`chrome-extension://${"c".repeat(32)}/index.html?q=x`, `chrome-extension://${"c".repeat(32)}/index.html?q=x`],
  [`https://${"a".repeat(32)}/?q=x`, `https://${"a".repeat(32)}/?q=x`],
];
for (const [kept, leadsTo] of addresses) {
  test(`${kept} leads to ${leadsTo}`, () => assert.equal(addressToday(kept), leadsTo));
}

test("what is withdrawn gets no rights, and leads nowhere while there is no AI search", () => {
  assert.deepEqual([...aiSearchOrigins().keys()], [today]);
  aiSearchPageUrl.value = null;
  assert.equal(addressToday(`${withdrawn}/?q=x`), `${withdrawn}/?q=x`);
});
