/*
 * Runs the event queue against a real file, a fake clock and a scripted server. Each test takes a
 * queue from one helper or calls the id functions directly, and the queue tests compare what
 * reached the server with what should have. Opening another queue on the same file plays a
 * restart. Retries hang on the fake clock while file writes take real time, so a test that needs
 * both has to wait for each in turn.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { ApiException, NO_REPLY } from "../backend/api-exception.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { MemberEventQueue, normaliseEventId, shareEventId } from "./member-event-queue.ts";

/** A queue of somebody who is signed in. `answer` stands in for the server. */
async function openQueue(t: TestContext) {
  const { directories, files } = openTestPlatform(t);
  const clock = new FakeClock("2027-05-09T12:00:00");
  const currentUser = new ValueNotifier<string | null>("mira");
  const file = path.join(directories.support, "member_events.json");
  const sent: string[] = [];
  const server: { answer: () => unknown } = { answer: () => {} };
  // An event gets into `sent` only once the answer has come without an error, so failed tries
  // leave no trace there.
  const send = async (event: string, id: string) => {
    await server.answer();
    sent.push(`${event} ${id}`);
  };
  // Each call is a restart: the new queue knows only what the file holds. All of them share
  // `sent`, so an event sent again by a later queue would show up twice.
  const open = () => MemberEventQueue.open(file, { files, clock, lifecycle: new AppLifecycle(), currentUser, send });
  const stored = async () => JSON.parse(await readFile(file, "utf8"));
  return { queue: await open(), open, clock, currentUser, sent, server, stored };
}

/**
 * The queue decides by `httpStatus` whether to drop an event or try it again, so the status has to
 * be in the options as well.
 */
function refusal(httpStatus: number): () => never {
  return () => {
    throw new ApiException(httpStatus, "", { httpStatus });
  };
}

/** Lets writes and answers come that no clock decides about. */
async function until(isTrue: () => boolean | Promise<boolean>): Promise<void> {
  // This polls in real time, because moving the fake clock doesn't finish a file write or a
  // pending promise.
  while (!(await isTrue())) await new Promise((resolve) => setTimeout(resolve, 2));
}

test("what happens without a network is sent days later, after a restart, and once", async (t) => {
  const { queue, open, clock, sent, server, stored } = await openQueue(t);
  server.answer = () => {
    throw new ApiException(NO_REPLY, "no network");
  };
  for (const day of [1, 2]) {
    // Numbers count per event and day, so both days give 1 and 2, and the date keeps the four ids
    // apart.
    for (let i = 0; i < 2; i++) await queue.add("search_submitted", queue.makeId("search_submitted"));
    await queue.add("media_played", normaliseEventId(`film ${day}`));
    // The same id is still waiting in the queue, so this second call adds nothing.
    await queue.add("media_played", normaliseEventId(`film ${day}`));
    await clock.advance(86_400_000);
  }
  server.answer = () => {};
  const next = await open();
  await next.sendOnce();
  const { install, queue: left, sent: known, counter } = await stored();
  assert.deepEqual(sent, [
    `search_submitted 2027-05-09_${install}_1`,
    `search_submitted 2027-05-09_${install}_2`,
    `media_played ${normaliseEventId("film 1")}`,
    `search_submitted 2027-05-10_${install}_1`,
    `search_submitted 2027-05-10_${install}_2`,
    `media_played ${normaliseEventId("film 2")}`,
  ]);
  // Nothing waits any more and six ids are remembered. The clock has reached 11 May, but the
  // counter keeps the day on which an id was last made.
  assert.deepEqual([left, known.length, counter], [[], 6, { date: "2027-05-10", search_submitted: 2 }]);
  // This queue finds the film among the sent ids in the file, so it doesn't ask the server at all.
  await (await open()).add("media_played", normaliseEventId("film 2"));
  assert.equal(sent.length, 6);
});

test("a refused event is dropped, and all others wait longer each time", async (t) => {
  const { queue, clock, currentUser, sent, server } = await openQueue(t);
  server.answer = refusal(404);
  await queue.add("drive_opened", "refused-for-good");
  const tries: number[] = [];
  const start = clock.elapsed();
  server.answer = () => {
    tries.push((clock.elapsed() - start) / 1000);
    // Odd tries get a 401 and even ones a 429. Neither counts as a refusal while somebody is
    // signed in, so the event stays and the wait grows.
    return refusal(tries.length % 2 === 0 ? 429 : 401)();
  };
  await queue.add("drive_opened", "comes-later");
  for (const wait of [30, 120, 600, 600]) {
    const before = tries.length;
    // The clock may only move once the failed try has set its timer; otherwise the wait would pass
    // with nothing to wake.
    await until(() => clock.pendingTimers > 0);
    await clock.advance(wait * 1000);
    await until(() => tries.length > before);
  }
  // These are sums of the waits: 30, 30 + 120 = 150, then 600 more each time, which is where the
  // waits stop growing.
  assert.deepEqual(tries, [0, 30, 150, 750, 1350]);

  // A session that ends on the way isn't the event's fault.
  server.answer = () => {
    // The user is gone before the 401 arrives, so the queue stops without dropping the event or
    // setting a timer.
    currentUser.value = null;
    return refusal(401)();
  };
  await queue.sendOnce();
  // With nobody signed in, this is neither kept nor sent later.
  await queue.add("drive_opened", "nobody-is-there");
  server.answer = () => {};
  // The queue listens to the user, so the new sign-in alone starts the sending.
  currentUser.value = "noah";
  await until(() => sent.length > 0);
  await queue.sendOnce();
  assert.deepEqual(sent, ["drive_opened comes-later"]);
});

test("of what piles up the newest 200 are kept, and what joins while others are sent goes too", async (t) => {
  const { queue, sent, server } = await openQueue(t);
  const asked = Promise.withResolvers<void>();
  const gate = Promise.withResolvers<void>();
  server.answer = () => {
    asked.resolve();
    return gate.promise;
  };
  const add = (number: number) => queue.add("content_shared", `event-number-${number}`);
  const first = add(0);
  await asked.promise;
  // Each call joins the queue before its first wait, so all 205 are in line while the first event
  // is still held at the gate.
  const others = Array.from({ length: 205 }, (_, i) => add(i + 1));
  gate.resolve();
  await Promise.all([first, ...others]);
  // The first was on its way already.
  const numbers = sent.map((line) => Number(/\d+$/.exec(line)));
  // Events 0 to 205 make 206, and keeping 200 drops 0 to 5. Event 0 arrives all the same, then 6
  // to 205: 1 + 200 = 201.
  assert.deepEqual([numbers[0], numbers[1], numbers.length], [0, 6, 201]);
});

test("the same thing shared twice a day counts once", () => {
  // Times without a zone are read as local ones, which suits ids that carry the local day.
  const [morning, evening, tomorrow] = ["2027-05-09T08:00", "2027-05-09T20:00", "2027-05-10T08:00"].map(Date.parse);
  const share = (time: number) => shareEventId("https://a.example/", time);
  assert.equal(share(morning!), share(evening!));
  // With 16 + 1 + 10 = 27 permitted characters the id already has the server's form, so it isn't
  // hashed again and the day stays readable.
  assert.match(share(tomorrow!), /^[0-9a-f]{16}_2027-05-10$/);
});
