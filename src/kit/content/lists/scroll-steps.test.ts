/*
 * Checks the arithmetic of paging and snapping with plain numbers, without an element.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { pagedOffset, snappedOffset } from "./scroll-steps.ts";

test("a page is most of the view, in whole steps, and never beyond the ends", () => {
  // 80% of 500 is 400, which holds 8 steps of 48, hence 384. A step of 600 doesn't fit even once,
  // so one whole step is taken.
  assert.equal(pagedOffset(0, 5000, 500, 1), 400);
  assert.equal(pagedOffset(0, 5000, 500, 1, 48), 384);
  assert.equal(pagedOffset(0, 5000, 500, 1, 600), 600);
  assert.equal(pagedOffset(100, 5000, 500, -1, 48), 0);
  assert.equal(pagedOffset(4900, 5000, 500, 1, 48), 5000);
});

test("content rests on a whole step, but stays at its ends", () => {
  assert.equal(snappedOffset(130, 1000, 48), 144);
  assert.equal(snappedOffset(144.2, 1000, 48), null);
  assert.equal(snappedOffset(999.8, 1000, 48), null);
  assert.equal(snappedOffset(0.3, 1000, 48), null);
});
