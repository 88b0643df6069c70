/*
 * Pins the rounding of decode sizes, what decodedSize makes of them, and the colours derived from
 * a title.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { decodedSize } from "../../../toolkit/picture-cache.ts";
import { coverColors, coverResized } from "./covers.ts";

test("a picture is decoded for its box, in steps", () => {
  const sizes = [
    coverResized({ width: 120, height: 180 }, 3),
    coverResized({ width: 120, height: 180 }, 3, 1.1),
    coverResized({ width: 0, height: 180 }, 3),
    coverResized({ width: 120, height: Number.POSITIVE_INFINITY }, 3),
  ];
  // 120 * 3 = 360 goes up to 384, the next multiple of 32; with the scale of 1.1, 396 becomes 416.
  // Empty or endless boxes give undefined.
  assert.deepEqual(sizes, [{ width: 384, height: 544 }, { width: 416, height: 608 }, undefined, undefined]);
  assert.deepEqual(decodedSize({ width: 2000, height: 3000 }, sizes[0]!), { width: 384, height: 576 });
  // Only 500 high where 544 is wanted, the picture keeps its size and isn't enlarged.
  assert.deepEqual(decodedSize({ width: 1000, height: 500 }, sizes[0]!), { width: 1000, height: 500 });
});

test("a title without a picture has its own two colours of the brand", () => {
  const hex = (title: string) => coverColors(title).map((color) => color.toString(16));
  assert.deepEqual(hex(""), ["ff8865fc", "ff5a5dca"]);
  assert.deepEqual(hex("a")[0], "ffb36ffc");
  assert.notDeepEqual(hex("夜行列车"), hex("夜行列車"));
});
