/*
 * Checks the rounding and both limits of `thumbDecodeWidth`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { thumbDecodeWidth } from "./file-kinds.ts";

test("thumbnails are decoded in steps of 16 pixels, up to 2048", () => {
  // 137.5 rounds up to 9 steps, 3000 is capped, and 2 is raised to one step.
  assert.deepEqual([thumbDecodeWidth(50, 2.75), thumbDecodeWidth(1000, 3), thumbDecodeWidth(2, 1)], [144, 2048, 16]);
});
