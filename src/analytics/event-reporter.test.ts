/*
 * Drives the reporter with a fake clock, a disk that does nothing and a server whose answers the
 * test gives by hand. Each request stays open in `requests` until its `answer` or `fail` is
 * called, so a test decides what happens while one is under way. Retries and the upload timer move
 * only with the clock, whereas promises settle by themselves and are waited for with
 * `setImmediate`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { HttpRequest, HttpResponse } from "../platform/http.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import type { EventCacheStore } from "./event-cache-store.ts";
import { EnvelopeIdentity } from "./event-envelope.ts";
import { EventReporter } from "./event-reporter.ts";
import { EventTypeFilter } from "./event-type-filter.ts";
import { type QueuedEvent, queuedEventOf } from "./queued-event.ts";

/** `kept` is what earlier runs have left on the disk. */
function open(kept: readonly QueuedEvent[] = []) {
  const clock = new FakeClock();
  const identity = new EnvelopeIdentity(clock);
  const requests: {
    readonly events: readonly Record<string, unknown>[];
    answer(status: number): void;
    fail(code: string): void;
  }[] = [];
  const http = {
    send: ({ body }: HttpRequest) =>
      new Promise<HttpResponse>((resolve, reject) => {
        const answer = (status: number) => resolve({ status, close() {} } as HttpResponse);
        const fail = (code: string) => reject(new PlatformCallError(code));
        requests.push({ events: JSON.parse(String(body)), answer, fail });
      }),
  };
  // A disk takes time that this clock knows nothing of.
  const disk = {
    append() {},
    async flush() {},
    async addTombstones() {},
    load: async () => kept,
  } satisfies Partial<EventCacheStore>;
  const store = disk as unknown as EventCacheStore;
  const filter = new EventTypeFilter();
  const reporter = new EventReporter({ http, clock, identity, store, filter, observers: [] });
  const add = (id: string, length = 0) =>
    reporter.enqueue({ event: "click", event_id: id, payload: { text: "x".repeat(length) } });
  /** The next request, as soon as it is sent. */
  const next = async () => {
    // Lets promises settle without moving the clock, so a request that depends on a timer doesn't
    // come by waiting here. If none is ever sent, this doesn't end.
    for (; requests.length === 0; await new Promise(setImmediate));
    return requests.shift()!;
  };
  return { clock, identity, filter, reporter, requests, add, next };
}

test("the queue takes 5,000 events, none of them twice at once, too long or unwanted", async () => {
  const { clock, filter, reporter, add } = open();
  filter.enable(["click"]);
  // The text alone has the 300 KiB that an event may have, so its other fields push "long" over
  // the limit.
  assert.deepEqual([add("a"), add("a"), add("long", 300 * 1024), add("b")], [true, false, false, true]);
  assert.equal(reporter.enqueue({ event: "other", event_id: "c", payload: {} }), false);
  // An id counts as a repeat up to and including 1,100 ms after it was taken.
  await clock.advance(1_101);
  assert.equal(add("a"), true);
  const taken = Array.from({ length: 5_000 }, (_, i) => add(`e${i}`));
  // "a", "b" and the second "a" are queued already, so 4,997 more fit and the one at index 4,997
  // is the first refused.
  assert.deepEqual([taken.indexOf(false), reporter.queueLength], [4_997, 5_000]);
});

test("what is too much for one request goes in two, and events from before the key are signed then", async () => {
  const { identity, reporter, add, next } = open();
  // Together about 5.9 million bytes, over the 5 MiB of one body. The batch is halved from 20 to
  // 10, which fits.
  for (let i = 0; i < 20; i++) add(`e${i}`, 290 * 1024);
  identity.signingKey = "key";
  reporter.reportUrl = "https://reports.example/";
  void reporter.uploadPending();
  const first = await next();
  assert.deepEqual([first.events.length, first.events[0]!.event_id], [10, "e0"]);
  assert.match(String(first.events[0]!.event_sig), /^[0-9a-f]{64}$/);
  add("late");
  first.answer(200);
  const second = await next();
  // Success sets the batch size back to 500, so the ten that remain and "late" go together.
  assert.deepEqual([second.events.length, second.events[0]!.event_id], [11, "e10"]);
});

test("an event of a damaged file that no request can carry stops nobody", async () => {
  // Built directly, since `enqueue` would refuse the long one. If restoring kept it, it would
  // stand first in the queue, and halving a batch of one gives one again.
  const event = (id: string, length: number) => queuedEventOf({ event: "click", event_id: id, x: "x".repeat(length) });
  const { reporter, next } = open([event("long", 6_000_000), event("good", 1)]);
  await reporter.restoreFromCache();
  reporter.reportUrl = "https://reports.example/";
  void reporter.uploadPending();
  assert.deepEqual(
    (await next()).events.map(({ event_id }) => event_id),
    ["good"],
  );
});

test("while a request hangs nothing piles up behind it, and without a network each event tries again", async () => {
  const { reporter, requests, add, next } = open();
  reporter.reportUrl = "https://reports.example/";
  for (let i = 0; i < 10; i++) add(`e${i}`);
  const hanging = await next();
  // Each of these asks for an upload, but all share the single one that waits behind the hanging
  // request.
  for (let i = 10; i < 50; i++) add(`e${i}`);
  hanging.fail("unreachable");
  (await next()).fail("unreachable");
  await new Promise(setImmediate);
  // The retry timer is set but the clock stands still, so only a new event can cause the next
  // request.
  assert.equal(requests.length, 0);
  add("more");
  assert.equal((await next()).events.length, 51);
});

test("what the server refuses comes again later and later, whatever else happens", async () => {
  const { clock, reporter, requests, add, next } = open();
  reporter.startUploadTimer();
  reporter.reportUrl = "https://reports.example/";
  for (let i = 0; i < 10; i++) add(`e${i}`);
  const waits: number[] = [];
  // Anything but 200 counts as refused, even 204. Unlike "unreachable", these failures block
  // uploads until the retry timer fires.
  for (const refuse of [500, 404, "failed", "timeout", 204, 503]) {
    const request = await next();
    add(`while ${refuse}`);
    if (typeof refuse === "string") request.fail(refuse);
    else request.answer(refuse);
    // The reporter must have seen the failure and set its retry timer before the clock moves, or
    // the measured wait would be wrong.
    await new Promise(setImmediate);
    const start = clock.elapsed();
    for (; requests.length === 0; await new Promise(setImmediate)) {
      // With more than ten queued, each event asks for an upload, as the five-second timer does.
      // Neither may shorten the wait.
      add(`at ${clock.elapsed()}`);
      await clock.advance(1_000);
    }
    waits.push((clock.elapsed() - start) / 1_000);
  }
  // 2 s times 2, 4, 8 and 16, then 64 s cut to 60. The step stops at five, so it stays there.
  assert.deepEqual(waits, [4, 8, 16, 32, 60, 60]);
  // By now 196 events are queued, 10 at first, 6 during requests and 180 during the waits: few
  // enough for one batch, so this answer empties the queue.
  (await next()).answer(200);
  await new Promise(setImmediate);
  assert.equal(reporter.queueLength, 0);
});
