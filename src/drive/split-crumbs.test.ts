/*
 * Checks which crumbs stay visible at widths around the limits, with one letter for each crumb.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { splitCrumbs } from "./split-crumbs.ts";

const sizes = { separator: 22, overflow: 32 };

/**
 * Four names need 4 * 24 + 3 * 22 = 162 pixels, so at 161 just the last stays, behind the overflow
 * mark.
 */
const cases: [way: string, width: number, shown: string][] = [
  ["abcd", 380, "abcd"],
  ["abcde", 380, "a…de"],
  ["abcdefgh", 380, "a…gh"],
  ["abcd", 161, "…d"],
  ["abcde", 169, "…e"],
  ["abcde", 77, "e"],
  ["a", 10, "a"],
  ["", 380, ""],
];
for (const [way, width, expected] of cases) {
  test(`the way "${way}" in ${width} pixels`, () => {
    const { head, hidden, tail } = splitCrumbs([...way], width, sizes);
    assert.equal([...head, hidden.length > 0 ? "…" : "", ...tail].join(""), expected);
    if (hidden.length > 0) assert.equal([...head, ...hidden, ...tail].join(""), way);
  });
}
