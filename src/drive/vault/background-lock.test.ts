/*
 * Checks on a fake clock that a minute out of sight locks and that a shorter absence does not.
 * Each case pauses the app, lets time pass in its own way and resumes.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AppLifecycle } from "../../toolkit/app-lifecycle.ts";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { lockInBackground } from "./background-lock.ts";

const cases: [what: string, leave: (clock: FakeClock) => Promise<void> | void, locks: boolean][] = [
  ["59 seconds away keep it open", (clock) => clock.advance(59_000), false],
  ["a minute away locks it", (clock) => clock.advance(60_000), true],
  ["a minute in which the device slept does too", (clock) => clock.setNow(clock.now() + 60_000), true],
];
for (const [what, leave, expected] of cases) {
  test(what, async () => {
    const [lifecycle, clock] = [new AppLifecycle(), new FakeClock()];
    let isLocked = false;
    const end = lockInBackground({ lifecycle, clock, delayMs: 60_000 }, () => {
      isLocked = true;
    });
    await lifecycle.pause();
    await leave(clock);
    await lifecycle.resume();
    // Two more minutes in sight: after 59 seconds away, a timer that was still running would lock
    // here, so this proves that the return cancels it.
    await clock.advance(120_000);
    end();
    assert.equal(isLocked, expected);
    assert.equal(clock.pendingTimers, 0);
  });
}
