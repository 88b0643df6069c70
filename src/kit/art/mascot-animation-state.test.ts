/*
 * Plays the mascot's real animation file with fake frames and checks which frame it shows and when
 * it comes to rest. The helper enables the driver, since a mood set on a disabled one would not
 * move.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { publishAppForeground } from "../../base/app-foreground.ts";
import { AppLifecycle } from "../../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { FakeFrames } from "../../toolkit/fake-frames.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { type AnimationFile, NMascotAnimationState } from "./mascot-animation-state.ts";

/**
 * The path is relative to the working directory. The frame numbers and times below depend on the
 * markers in this file.
 */
const file: AnimationFile = JSON.parse(readFileSync("assets/brand/mascot.json", "utf8"));
const frames = new FakeFrames();
const context = { tickersEnabled: new ValueNotifier(true) } as unknown as UiContext;

function mascot() {
  const state = new NMascotAnimationState(file);
  state.driver.setEnabled(context);
  // Turns the controller's share of the whole back into a frame number.
  const frame = () => Math.round(state.controller.value * file.op);
  return { state, frame };
}

test("each mood plays twice, then the mascot sits still", async () => {
  const { state, frame } = mascot();
  // The times cover both rounds of a mood, and afterwards it rests on the segment's first frame.
  for (const [mood, start, playMs] of [["normal", 0, 8000] as const, ["happy", 120, 4000] as const]) {
    state.playMood(mood);
    await frames.draw(playMs - 500);
    assert.equal(frames.wanted, true);
    await frames.draw(1000);
    assert.deepEqual([frame(), frames.wanted], [start, false]);
  }
  state.flickEar();
  assert.equal(frames.wanted, false, "a happy mascot has no time for its ears");
  state.dispose();
});

test("a tap lets it flick an ear once; leaving the app ends that", async () => {
  const lifecycle = new AppLifecycle();
  const unpublish = publishAppForeground(lifecycle);
  const { state, frame } = mascot();
  state.playMood("normal");
  await frames.draw(1000);
  state.flickEar();
  await frames.draw(300);
  // A second tap during the flick is ignored; otherwise the ear would start over.
  state.flickEar();
  assert.ok(frame() > 180 && frame() < 204, `frame ${frame()}`);
  await frames.draw(700);
  // The flick has ended by now and the normal mood has begun again from frame 0.
  assert.ok(frame() < 30, `frame ${frame()}`);

  state.flickEar();
  await frames.draw(300);
  await lifecycle.pause();
  // Leaving the app drops the flick and puts the normal mood back to its start, where it waits.
  assert.deepEqual([frame(), frames.wanted], [0, false]);
  await lifecycle.resume();
  // The mood has its full 8000 ms again, so it still moves after 7500 and rests after 8500.
  await frames.draw(7500);
  assert.equal(frames.wanted, true);
  await frames.draw(1000);
  assert.equal(frames.wanted, false);
  state.dispose();
  unpublish();
});

test("an animation without the mood says so", () => {
  // Without markers no segment can be found, while the rest of the file stays valid.
  const state = new NMascotAnimationState({ ...file, markers: [] });
  assert.throws(() => state.playMood("happy"), { message: 'mascot animation has no segment "happy"' });
  state.dispose();
});
