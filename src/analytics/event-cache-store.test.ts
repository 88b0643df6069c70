/*
 * Writes with one store and reads back with another on the same directory, the way the next start
 * of the app would. Nothing that the first store still holds in memory can therefore make a test
 * pass. The writer's clock is a fake one, so its flush timer fires only when a test advances it.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { fileInDir } from "../base/file-in-dir.ts";
import { NodeFiles } from "../platform/files.node.ts";
import type { Files } from "../platform/files.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { type Clock, systemClock } from "../toolkit/clock.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { EventCacheStore } from "./event-cache-store.ts";
import { queuedEventOf } from "./queued-event.ts";

function open(t: TestContext) {
  const { files, directories } = openTestPlatform(t);
  const clock = new FakeClock();
  const path = fileInDir(directories.documents, "vexel_events_cache.jsonl");
  const run = (time: Clock = clock) => new EventCacheStore(files, time, directories.documents);
  /** As the next run of the app finds it. */
  const load = async () => {
    await NodeFiles.settled();
    // Reading needs a clock that moves by itself: `load` pauses at the 200th line, and nobody
    // would advance a fake one.
    return (await run(systemClock).load(() => true)).map(({ id }) => id);
  };
  return { files, clock, path, run, load };
}

const event = (id: string, length = 0, name = "click") =>
  queuedEventOf({ event: name, event_id: id, payload: { text: "x".repeat(length) } });

test("what was cut off costs only itself, and no more than five seconds are lost", async (t) => {
  const { files, clock, path, run, load } = open(t);
  // The torn line has no line break behind it. A new store starts its first write with one, so "b"
  // isn't glued to the torn half.
  await files.append(path, `${event("a").text}\n${event("torn").text.slice(0, 30)}`);
  run().append(event("b"));
  await clock.advance(5_000);
  assert.deepEqual(await load(), ["a", "b"]);
});

test("nine long events and those behind them are kept by an app that ends at once", async (t) => {
  const { run, load } = open(t);
  const store = run();
  // One fewer than the ten that start a flush, so all nine still wait in memory when `flush` is
  // called.
  const ids = Array.from({ length: 9 }, (_, i) => `long${i}`);
  for (const id of ids) store.append(event(id, 60_000));
  void store.flush();
  void store.appendSync(event("summary"));
  assert.deepEqual(await load(), [...ids, "summary"]);
});

test("what the server has goes from the disk, and nothing else does", async (t) => {
  const { files, path, run, load } = open(t);
  const store = run();
  const sent = Array.from({ length: 200 }, (_, i) => `sent${i}`);
  for (const id of [...sent, "kept"]) store.append(event(id));
  await store.flush();
  // 199 ids are one short of compaction: the lines stay in the file, and `load` leaves them out by
  // their tombstones.
  await store.addTombstones(sent.slice(0, 199));
  assert.deepEqual(await load(), ["sent199", "kept"]);
  // The 200th id starts the rewrite. It isn't awaited yet, so that the late events are appended
  // while it runs.
  const compacting = store.addTombstones(["sent199"]);
  for (let i = 0; i < 30; i++) {
    await store.appendSync(event(`late${i}`));
  }
  await compacting;
  assert.deepEqual(await load(), ["kept", ...Array.from({ length: 30 }, (_, i) => `late${i}`)]);
  assert.doesNotMatch((await files.readText(path))!, /sent/);
});

test("the newest two megabytes stay", async (t) => {
  const { files, path, run, load } = open(t);
  const store = run();
  for (let i = 0; i < 30; i++) store.append(event(`e${i}`, 100_000));
  await store.flush();
  // Some 100,000 bytes a line: 20 lines fit into 2,097,152 bytes, 21 don't, so e10 to e29 remain.
  assert.deepEqual(
    await load(),
    Array.from({ length: 20 }, (_, i) => `e${i + 10}`),
  );
  assert.ok((await files.info(path))!.size <= 2 * 1024 * 1024);
});

test("a file that can't be read now isn't given up", async (t) => {
  const { files, path, run, load } = open(t);
  await files.append(path, `${event("a").text}\n`);
  const busy = { readText: () => Promise.reject(new Error("busy")) } as unknown as Files;
  const store = new EventCacheStore(busy, new FakeClock(), path.slice(0, path.lastIndexOf("/")));
  assert.deepEqual(await store.load(() => true), []);
  await assert.rejects(store.forget(new Set(["click"])), /busy/);
  assert.deepEqual(await load(), ["a"]);
  await run().forget(new Set(["click"]));
  assert.deepEqual(await load(), []);
});
