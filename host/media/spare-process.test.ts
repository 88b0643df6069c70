/*
 * Plays a watcher's evening in fake time, with numbered fakes whose set shows which processes
 * still run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeClock } from "../../src/toolkit/fake-clock.ts";
import { SpareProcess } from "./spare-process.node.ts";

test("after a film a process waits for the next one, and ends when nobody wants to watch one", async () => {
  const clock = new FakeClock();
  let started = 0;
  const running = new Set<number>();
  const spare = new SpareProcess(() => {
    const id = ++started;
    running.add(id);
    const { promise: exited, resolve } = Promise.withResolvers<void>();
    const end = () => {
      running.delete(id);
      resolve();
    };
    return { id, exited, end };
  }, clock);

  assert.equal(spare.take().id, 1);
  // Process 2 starts after three of these four seconds, so the next film finds it waiting.
  await clock.advance(4_000);
  assert.equal(spare.take().id, 2);
  await clock.advance(4_000);
  assert.deepEqual([...running], [1, 2, 3]);
  // Process 3 ends after five unused minutes; 1 and 2 were taken, so they stay.
  await clock.advance(10 * 60_000);
  assert.deepEqual([...running], [1, 2]);

  spare.prepare();
  assert.equal(spare.take().id, 4);
  // The app ends the spare process before the next one has started.
  spare.end();
  // end() has cancelled the timer set by take(), so no process 5 appears.
  await clock.advance(60_000);
  assert.deepEqual([...running], [1, 2, 4]);
});
