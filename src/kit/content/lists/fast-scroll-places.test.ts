/*
 * Pins the arithmetic between heights on the track and items, at its ends and for degenerate
 * sizes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { itemUnder, shownMarks, thumbPlace } from "./fast-scroll-places.ts";

test("the whole track leads to the whole list", () => {
  assert.deepEqual(
    [0, 24, 424, 824, 848].map((y) => itemUnder(y, 848, 100_001)),
    [0, 0, 50_000, 100_000, 100_000],
  );
  assert.deepEqual([itemUnder(500, 848, 1), itemUnder(20, 30, 300), thumbPlace(0, 1)], [0, 0, 0]);
});

test("marks that would lie over the one before are left out", () => {
  // Of 800 pixels of way, item 20 gets 16, less than the 24 a mark takes; item 30 just fits.
  const marks = [0, 20, 30, 500, 1000].map((index) => [index, String(index)] as const);
  assert.deepEqual(
    shownMarks(marks, 848, 1001).map(([index]) => index),
    [0, 30, 500, 1000],
  );
});
