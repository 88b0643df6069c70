/*
 * Checks `placeMenu` with plain numbers, each axis by itself: unchanged, turned or clamped.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { placeMenu } from "./place-menu.ts";

test("a menu turns to the side where there is room", () => {
  const menu = { width: 250, height: 200 };
  const screen = { width: 412, height: 900 };
  assert.deepEqual(placeMenu({ x: 100, y: 100 }, menu, screen), { x: 100, y: 100 });
  assert.deepEqual(placeMenu({ x: 402, y: 890 }, menu, screen), { x: 152, y: 690 });
  // Only y turns from `top`: 846 - 200 = 646, while x stays 402 - 250 = 152.
  assert.deepEqual(placeMenu({ x: 402, y: 890, top: 846 }, menu, screen), { x: 152, y: 646 });
  // Turning gives -50 and -650, so both are clamped to 0.
  assert.deepEqual(placeMenu({ x: 200, y: 150 }, { width: 250, height: 800 }, screen), { x: 0, y: 0 });
  // The button has been scrolled away.
  assert.deepEqual(placeMenu({ x: 100, y: 1500 }, menu, screen), { x: 100, y: 700 });
  assert.deepEqual(placeMenu({ x: 100, y: -500 }, menu, screen), { x: 100, y: 0 });
});
