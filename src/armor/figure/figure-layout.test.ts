/*
 * Checks `computeFigureLayout` against fixed numbers: first where the chips of both columns end
 * up, then the size and the count of chips, also just below the limits.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { computeFigureLayout } from "./figure-layout.ts";

const round = (value: number) => Math.round(value * 100) / 100;

/**
 * The second chip on the left is pushed down to the least distance: 40 in the wide box, 36 in the
 * narrow one.
 */
const columns: [box: string, width: number, height: number, left: number[], right: number[]][] = [
  ["wide", 1000, 600, [41.5, 81.5, 223, 322, 377, 467.2], [80.88, 170.64, 223, 322, 377, 467.2]],
  ["narrow", 600, 400, [33.54, 69.54, 162.49, 232.82, 271.9, 335.98], [61.52, 125.29, 162.49, 232.82, 271.9, 335.98]],
];
for (const [box, width, height, left, right] of columns) {
  test(`in a ${box} box each chip stands beside its plate, or as near as the others let it`, () => {
    const { chips } = computeFigureLayout(false, true, height, width);
    // Nothing is sorted here, so the order within each column, from the top down, is checked too.
    const centresOf = (side: string) => {
      return [...chips.values()].filter((chip) => chip.side === side).map(({ centreY }) => round(centreY));
    };
    assert.deepEqual(centresOf("left"), left);
    assert.deepEqual(centresOf("right"), right);
    assert.deepEqual([...chips.keys()].slice(0, 2), ["media", "ua"]);
  });
}

test("the figure fills its box, and leaves the chips out where they would crowd it", () => {
  const size = (...[isBust, wantsChips, maxHeight, maxWidth]: Parameters<typeof computeFigureLayout>) => {
    const { width, height, chips } = computeFigureLayout(isBust, wantsChips, maxHeight, maxWidth);
    return [round(width), round(height), chips.size];
  };
  const free = Number.POSITIVE_INFINITY;
  assert.deepEqual(size(true, false, free, 56), [56, 54.64, 0]);
  assert.deepEqual(size(true, false, free, free), [198, 193.2, 0]);
  // The scale stops at 1.1, so the height is 28 + 476 × 1.1 = 551.6 and not 600.
  assert.deepEqual(size(false, true, 600, 1000), [1000, 551.6, 12]);
  // One pixel short of the 440 that chips need.
  assert.deepEqual(size(false, true, 600, 439), [439, 526.41, 0]);
  // Here the height is too small for chips, which need 170.8.
  assert.deepEqual(size(false, true, 170, 1000), [1000, 170, 0]);
  assert.deepEqual(size(false, false, 292, 380), [380, 292, 0]);
});
