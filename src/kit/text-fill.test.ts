/*
 * Runs a light yellow, white and a dark blue through `fillBehindTexts`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { luminanceOf } from "../base/color.ts";
import { horizontalGradient } from "../theme/gradients.ts";
import { fillBehindTexts } from "./text-fill.ts";

test("white texts can be read on a gradient of any brand, and dark colours stay as they are", () => {
  const { colors } = fillBehindTexts(horizontalGradient([0xffffe14a, 0xffffffff, 0xff2b3fd9]));
  // White has luminance 1, hence 1.05 on top; a contrast of 4.5 needs a luminance of at most about
  // 0.183.
  const contrasts = colors.map((color) => 1.05 / (luminanceOf(color) + 0.05));
  assert.ok(contrasts.every((contrast) => contrast >= 4.5));
  assert.equal(colors[2], 0xff2b3fd9);
});
