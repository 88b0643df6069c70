/*
 * Checks how long the driver plays and when it stops asking for frames, using fake frames instead
 * of real time. Each test starts a driver through `play`, draws some milliseconds and then looks
 * at the controller, the `done` flag and whether a frame is still wanted. Foreground and device
 * facts are shared by the tests, so those that change them put them back.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { publishAppForeground } from "../../base/app-foreground.ts";
import { AnimationController } from "../../toolkit/animation-controller.ts";
import { AppLifecycle } from "../../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { updateDeviceFacts } from "../../toolkit/device-facts.ts";
import { FakeFrames } from "../../toolkit/fake-frames.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { LoopingAnimationDriver } from "./looping-animation-driver.ts";

const frames = new FakeFrames();
/**
 * The driver reads nothing but `tickersEnabled` from the context.
 */
const context = { tickersEnabled: new ValueNotifier(true) } as unknown as UiContext;

function play(durationMs: number, options: ConstructorParameters<typeof LoopingAnimationDriver>[1] = {}) {
  const controller = new AnimationController({ durationMs });
  const driver = new LoopingAnimationDriver(controller, options);
  driver.setEnabled(context);
  return { controller, driver };
}

/**
 * With `reverse` a period is one leg, so 3000 * 2 * 2 makes 12,000. A budget is rounded up to
 * whole periods: 10,000 / 1400 gives 8, which is 11,200.
 */
const lengths: [what: string, periodMs: number, options: Parameters<typeof play>[1], totalMs: number][] = [
  ["two repetitions", 1000, {}, 2000],
  ["two repetitions forth and back", 3000, { reverse: true }, 12_000],
  ["whole periods of a budget", 1400, { budgetMs: 10_000 }, 11_200],
];
for (const [what, periodMs, options, totalMs] of lengths) {
  test(`it plays ${what}, then asks for no more frames`, async () => {
    const { controller, driver } = play(periodMs, options);
    // Stops 100 ms before the end, and the next draw goes 100 ms past it.
    await frames.draw(totalMs - 100);
    assert.equal(driver.done.value, false);
    await frames.draw(200);
    assert.deepEqual([driver.done.value, controller.value, frames.wanted], [true, 0, false]);
    driver.restart();
    assert.equal(frames.wanted, true);
    driver.dispose();
    controller.dispose();
  });
}

test("in the background it stands still and keeps the time that it has left", async () => {
  const lifecycle = new AppLifecycle();
  const unpublish = publishAppForeground(lifecycle);
  const { controller, driver } = play(3000, { reverse: true });
  await frames.draw(5000);
  const frame = controller.value;
  await lifecycle.pause();
  assert.deepEqual([frames.wanted, controller.value], [false, frame]);
  await lifecycle.resume();
  // Of 12,000 ms 7000 are left, which round up to three legs or 9000 ms. So it still runs after
  // 6000 and has ended after 10,000.
  await frames.draw(6000);
  assert.equal(driver.done.value, false);
  await frames.draw(4000);
  assert.equal(driver.done.value, true);
  driver.dispose();
  unpublish();
});

test("a wish for less motion puts it to rest at once", async () => {
  const { controller, driver } = play(1000);
  driver.configureSegment(500, 0.4, 0.8);
  await frames.draw(200);
  // After 200 of 500 ms the value is on its way from 0.4 to 0.8.
  assert.ok(controller.value > 0.5);
  updateDeviceFacts({ reducedMotion: true });
  driver.setEnabled(context);
  // It rests at the segment's start, not at 0, and isn't done because its time wasn't used up.
  assert.deepEqual([controller.value, frames.wanted, driver.done.value], [0.4, false, false]);
  updateDeviceFacts({ reducedMotion: false });
  driver.dispose();
});
