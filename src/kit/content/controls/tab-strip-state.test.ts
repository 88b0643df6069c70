/*
 * Checks how `NTabStripState` takes its rectangle from item to item, with frames drawn by hand,
 * and the shape of `pulseOf`. The items form a column 60 pixels apart, so the expected places are
 * easy to work out. The frames are shared, so each state is disposed at the end of its test.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeFrames } from "../../../toolkit/fake-frames.ts";
import { NTabStripState, pulseOf, type Rect } from "./tab-strip-state.ts";

const frames = new FakeFrames();
const elastic = { amount: 0.45, durationMs: 170 };
const rigid = { amount: 0, durationMs: 0 };
const place = (index: number, height = 60): Rect => ({ left: 0, top: index * 60, width: 68, height });

test("an elastic indicator reaches out for the new item, then draws itself together there", async () => {
  const state = new NTabStripState();
  // The first selection has nowhere to come from, so the indicator is there at once and wants no
  // frame.
  state.select(0, place(0), "vertical", elastic);
  assert.deepEqual([state.currentRect, frames.wanted], [place(0), false]);

  // The way is 180 pixels, so the stretched box is 60 + 180 * 0.45 = 141 high. The move takes 170
  // + 500 = 670 ms, which the two draws together exceed.
  state.select(3, place(3), "vertical", elastic);
  await frames.draw(170);
  assert.ok(state.currentRect!.height > 80, `${state.currentRect!.height}`);
  assert.ok(state.currentRect!.top < 60);
  await frames.draw(600);
  assert.deepEqual([state.currentRect, frames.wanted], [place(3), false]);
  state.dispose();
});

test("another choice on the way starts from where the indicator is", async () => {
  const state = new NTabStripState();
  state.select(0, place(0), "vertical", rigid);
  state.select(3, place(3), "vertical", rigid);
  await frames.draw(60);
  const onTheWay = state.currentRect!;
  assert.ok(onTheWay.top > 0 && onTheWay.top < 180);
  // The current box becomes the new start and `move` goes back to 0, so nothing jumps.
  state.select(1, place(1), "vertical", rigid);
  assert.deepEqual(state.currentRect, onTheWay);
  state.select(1, place(1, 90), "vertical", rigid);
  assert.deepEqual(state.currentRect, place(1, 90), "an item that only grows takes its indicator along at once");
  state.select(-1, null, "vertical", rigid);
  assert.equal(state.currentRect, null);
  state.dispose();
});

test("a pulse is strongest after two fifths of its time", () => {
  // At 0.4 the falling branch applies: (1 - 0.4) / 0.6 is 1, the peak.
  assert.deepEqual([0, 0.4, 1].map(pulseOf), [0, 1, 0]);
});
