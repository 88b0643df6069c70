/*
 * Checks `NCountdown` against a fake clock and a lifecycle of its own. One group shifts the wall
 * clock while the app is paused, the last test lets the timer tick to the end, and both look at
 * the timers left over.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AppLifecycle } from "../../../toolkit/app-lifecycle.ts";
import { FakeClock } from "../../../toolkit/fake-clock.ts";
import { NCountdown } from "./countdown.ts";

/**
 * On resume the deadline decides: 60 - 45 leaves 15, and 60 - 120 is below zero and becomes 0. A
 * clock set back by 30 s would leave 90, which is more than the count shows, so 60 stays.
 */
const cases: [what: string, clockJumpMs: number, left: number][] = [
  ["a while in the background", 45_000, 15],
  ["longer than it had left", 120_000, 0],
  ["a clock that was set back", -30_000, 60],
];
for (const [what, clockJumpMs, left] of cases) {
  test(`a countdown of 60 s after ${what} shows ${left}`, async () => {
    const clock = new FakeClock();
    const lifecycle = new AppLifecycle();
    const countdown = new NCountdown(60, { clock, lifecycle });
    await lifecycle.pause();
    clock.setNow(clock.now() + clockJumpMs);
    await lifecycle.resume();
    assert.equal(countdown.remaining, left);
    assert.equal(clock.pendingTimers, left > 0 ? 1 : 0);
    countdown.dispose();
  });
}

test("it tells every second, the last one too, and then keeps no timer", async () => {
  const clock = new FakeClock();
  const countdown = new NCountdown(3, { clock, lifecycle: new AppLifecycle() });
  const seen: number[] = [];
  countdown.subscribe(() => seen.push(countdown.remaining));
  // Two seconds more than needed: a timer that outlived the count would add further zeros to
  // `seen`. The 3 is missing there because the constructor starts the count before anyone has
  // subscribed.
  await clock.advance(5000);
  assert.deepEqual([seen, clock.pendingTimers], [[2, 1, 0], 0]);
});
