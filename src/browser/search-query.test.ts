/*
 * Checks which typed texts `searchQueryOf` passes on as search terms, trimmed and without a
 * leading question mark, and which it withholds with null because they hold an address or no terms
 * at all.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { searchQueryOf } from "./search-query.ts";

const cases: [typed: string, reported: string | null][] = [
  [" two words ", "two words"],
  ["?forced", "forced"],
  ["?foo.bar", null],
  ["a b.example", null],
  ["see https://a.example/x", null],
  ["1.5 litres", "1.5 litres"],
  ["what is node.js?", "what is node.js?"],
  ["a.example?token=1", null],
  ["login a.example/#token", null],
  ["name:password@host", null],
  ["a.example", null],
  ["?", null],
  ["", null],
];
for (const [typed, reported] of cases) {
  test(`of "${typed}" ${reported === null ? "nothing" : `"${reported}"`} may be reported`, () => {
    assert.equal(searchQueryOf(typed), reported);
  });
}
