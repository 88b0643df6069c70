/*
 * Checks curves, frame tickers and the animation controller against frames that are drawn by hand,
 * so that the outcome doesn't depend on real time. All tests share one `frames`, so each has to
 * leave its tickers stopped.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AnimationController } from "./animation-controller.ts";
import { ValueNotifier } from "./change-notifier.ts";
import { cubicBezier } from "./curves.ts";
import { FakeFrames } from "./fake-frames.ts";
import { FrameTicker, onNextFrame, paintSoon } from "./frame-ticker.ts";

const frames = new FakeFrames();

test("a curve follows its control points, beyond the end too", () => {
  const ease = cubicBezier(0.25, 0.1, 0.25, 1);
  assert.ok(Math.abs(ease(0.5) - 0.8024) < 1e-3);
  // The last control point lies above 1, which lets the curve pass 1 before its end. Times outside
  // 0 to 1 still give exactly 0 or 1.
  const overshoot = cubicBezier(0.2, 0.9, 0.25, 1.15);
  assert.ok(overshoot(0.6) > 1);
  assert.deepEqual([overshoot(0), overshoot(1), overshoot(-1), overshoot(2)], [0, 1, 0, 1]);
});

test("tickers stand still while they are off, and nothing asks for frames at rest", async () => {
  const enabled = new ValueNotifier(true);
  const ticks: number[] = [];
  const ticker = new FrameTicker((elapsed) => ticks.push(elapsed), enabled);
  assert.equal(frames.wanted, false);
  ticker.start();
  await frames.draw(20);
  enabled.value = false;
  assert.equal(frames.wanted, false);
  await frames.draw(1000);
  enabled.value = true;
  await frames.draw(10);
  ticker.stop();
  // Frames come every 10 here. The 1000 that pass while the ticker is off aren't counted: it goes
  // on at 20, which therefore appears twice.
  assert.deepEqual(ticks, [0, 10, 20, 20, 30]);
  assert.equal(frames.wanted, false);
});

test("what is painted follows everything that moves in the same frame", async () => {
  const order: string[] = [];
  const ticker = new FrameTicker(() => {
    paintSoon(() => order.push("paint"));
    order.push("move");
  });
  ticker.start();
  onNextFrame(() => order.push("once"));
  const dropped = onNextFrame(() => order.push("never"));
  dropped();
  await frames.draw();
  ticker.stop();
  // Painting was asked for before "move" was noted, yet comes after it.
  assert.deepEqual(order, ["once", "move", "paint"]);
});

test("an animation tells whether it came to its end, and part of the way takes part of the time", async () => {
  const animation = new AnimationController({ durationMs: 100 });
  const cut = animation.forward();
  await frames.draw(50);
  assert.equal(animation.value, 0.5);
  // From 0.5 back to 0 is half of the way and takes 50 of the 100: still running after 40, done
  // after 10 more.
  const back = animation.reverse();
  assert.equal(await cut, false);
  await frames.draw(40);
  assert.equal(animation.status, "reverse");
  await frames.draw(10);
  assert.equal(await back, true);
  assert.deepEqual([animation.value, animation.status, frames.wanted], [0, "dismissed", false]);
  const disposed = animation.forward();
  animation.dispose();
  assert.equal(await disposed, false);
});

test("repeating goes on from where it is, forth and back, for its count of periods", async () => {
  const animation = new AnimationController({ durationMs: 100, value: 0.5 });
  const seen: number[] = [];
  animation.subscribe(() => seen.push(animation.value));
  const done = animation.repeat({ reverse: true, count: 2 });
  await frames.draw(200, 25);
  assert.equal(await done, true);
  // The first entry, dropped here, is the notification at the start. Half a period already lies
  // behind, so two periods end after 150, and frames of 25 move the value by 0.25 each.
  assert.deepEqual(seen.slice(1), [0.5, 0.75, 1, 0.75, 0.5, 0.25, 0]);
});
