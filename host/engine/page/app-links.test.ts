/*
 * Runs a table of links through `webAddressOfAppLink`, with one named test for each pair of link
 * and expected result.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { webAddressOfAppLink } from "./app-links.ts";

/**
 * A web fallback wins over the scheme, and its own "=" and "&" survive because only ";" parts the
 * details. A fallback to "javascript:" gives null.
 */
const cases: [link: string, address: string | null][] = [
  ["intent://a.example/b?c=1#Intent;scheme=https;package=x;end", "https://a.example/b?c=1"],
  [
    "intent://b#Intent;scheme=maps;S.browser_fallback_url=https%3A%2F%2Fa.example%2F%3Fq%3D1%262;end",
    "https://a.example/?q=1&2",
  ],
  [
    "intent://b#Intent;scheme=https;S.browser_fallback_url=https://a.example/x?a=1&b=2;end",
    "https://a.example/x?a=1&b=2",
  ],
  ["intent://b#Intent;scheme=maps;end", null],
  ["intent:alert(1)#Intent;scheme=javascript;S.browser_fallback_url=javascript%3Aalert(1);end", null],
  ["https://a.example/#Intent;scheme=https;end", null],
];
for (const [link, address] of cases) {
  test(`${link} leads to ${address}`, () => assert.equal(webAddressOfAppLink(link), address));
}
