import assert from "node:assert/strict";
import { test } from "node:test";
import { ScrollScale } from "./scroll-scale.ts";

test("a list of ten million rows scrolls pixel by pixel and reaches both ends", () => {
  const scale = new ScrollScale();
  const [rows, viewport] = [10_000_000 * 72, 800];
  scale.resize(rows, viewport);
  const highest = scale.height - viewport;
  assert.ok(scale.height < 33_000_000);

  // The scroll bar leads to the middle, and then a finger scrolls a little.
  scale.follow(highest / 2);
  assert.equal(scale.offset, (rows - viewport) / 2);
  scale.follow(highest / 2 + 5);
  assert.equal(scale.offset, (rows - viewport) / 2 + 5);

  scale.follow(highest);
  assert.equal(scale.offset, rows - viewport);
  // One fling after the other, each with a rest at its end, from the last row far up and back.
  for (const distance of [-300_000, -3_000_000, -3_000_000, 3_000_000, 3_300_000]) {
    const top = scale.settle();
    const start = scale.offset;
    for (let step = 1; step <= 1500; step++) scale.follow(top + (distance * step) / 1500);
    assert.ok(top + distance >= 0 && top + distance <= highest, "there was room to scroll");
    assert.ok(Math.abs(scale.offset - start - distance) < 1);
  }
  assert.ok(Math.abs(scale.offset - (rows - viewport)) < 1);
});
