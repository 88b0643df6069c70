/*
 * Runs `WatchProgressStore` against a settings table in memory and a fake clock. The tests record
 * progress and then look at the store from three sides: what it answers, what it has written to
 * the table, and how often it has notified. Each test opens its own store, so none depends on
 * another.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FeedItem } from "../feed/feed-item.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { watchProgressKey } from "./watch-progress.ts";
import { WatchProgressStore } from "./watch-progress-store.ts";

const MINUTE = 60_000;
/**
 * Takes its key from `watchProgressKey`, which `isFinished` uses for its lookup too; episode 1 of
 * `a` gives `c:a#1`.
 */
const show = (showId: string, episode: number | null = null) => ({
  progressKey: watchProgressKey(showId, episode),
  showId,
  episode,
});
/**
 * Has no `showId`, so the store can resume it but puts it in no list.
 */
const file = { progressKey: "u:file" };

/**
 * `load` comes before `subscribe`, so its own notification isn't counted. `notifiedCount` is a
 * function because the count goes on changing after the return.
 */
async function openStore() {
  const values = new Map<string, string>();
  const table = {
    getSetting: async (key: string) => values.get(key) ?? null,
    async setSetting(key: string, value: string) {
      values.set(key, value);
    },
  };
  const clock = new FakeClock();
  const store = new WatchProgressStore(clock);
  await store.load(table);
  let notified = 0;
  store.subscribe(() => notified++);
  return { store, clock, values, table, notifiedCount: () => notified };
}

/**
 * An hour is finished from 57 minutes on, and 40 ms less is not enough. At 5.55 of 6 minutes only
 * 92.5 % are over, but the 27 seconds left are under the limit of 30. With duration 0 nothing is
 * ever finished.
 */
const records: [what: string, duration: number, position: number, expected: "none" | "begun" | "finished"][] = [
  ["under 5 s", 10 * MINUTE, 4999, "none"],
  ["5 s", 10 * MINUTE, 5000, "begun"],
  ["95 % of an hour", 60 * MINUTE, 57 * MINUTE, "finished"],
  ["just less", 60 * MINUTE, 57 * MINUTE - 40, "begun"],
  ["the last half minute", 6 * MINUTE, 5.55 * MINUTE, "finished"],
  ["a live stream", 0, 90 * MINUTE, "begun"],
];
for (const [what, duration, position, expected] of records) {
  test(`watching ${what} counts as ${expected}`, async () => {
    const { store } = await openStore();
    store.record(show("a", 3), duration, position);
    // `resumePosition` is null both for finished and for unknown entries, so `isFinished` has to
    // be asked first.
    const seen = store.isFinished("a", 3) ? "finished" : store.resumePosition(show("a", 3)) === null ? "none" : "begun";
    assert.equal(seen, expected);
  });
}

test("a watched title for adults stays out of the lists, also when a page names it or many others are looked at", async () => {
  const { store } = await openStore();
  const look = (id: string, adult = false) => store.rememberItem(new FeedItem({ id, title: id, kind: "movie", adult }));
  look("late", true);
  store.record(show("late"), 60 * MINUTE, 10 * MINUTE);
  look("late");
  // Of these 250 unwatched titles the newest 200 stay, `t50` to `t249`. The watched one isn't
  // counted among them and keeps its mark for adults.
  for (let i = 0; i < 250; i++) look(`t${i}`);
  assert.deepEqual([store.history(), store.itemOf("t49"), store.itemOf("t50")?.id], [[], null, "t50"]);
});

test("a file that was watched to its end is forgotten, and never listed", async () => {
  const { store } = await openStore();
  store.record(file, 10 * MINUTE, MINUTE);
  assert.deepEqual([store.resumePosition(file), store.history()], [MINUTE, []]);
  // Reaching the end deletes the entry, as there is no show under which a finished one could be
  // listed.
  store.record(file, 10 * MINUTE, 10 * MINUTE);
  assert.equal(store.resumePosition(file), null);
});

test("the lists have each show once, the newest first, and none for adults", async () => {
  const { store, clock } = await openStore();
  store.rememberItem(new FeedItem({ id: "late", title: "Late", kind: "movie", adult: true }));
  for (const [id, episode, position] of [
    ["a", 1, 10],
    ["late", 1, 10],
    ["b", 1, 10],
    ["a", 2, 60],
    ["c", 1, 60],
  ] as const) {
    // Gives each entry its own `updatedAt`. `restore` sorts by it, and needs it to put `a` back
    // between `c` and `b`.
    await clock.advance(1000);
    store.record(show(id, episode), 60 * MINUTE, position * MINUTE);
  }
  // `c` and episode 2 of `a` are finished and skipped, so `a` appears with its older, unfinished
  // episode.
  assert.deepEqual(
    store.recent().map(({ key }) => key),
    ["c:b#1", "c:a#1"],
  );
  assert.deepEqual(
    store.history().map(({ key }) => key),
    ["c:c#1", "c:a#2", "c:b#1"],
  );
  const removed = store.removeShow("a");
  assert.equal(store.history().length, 2);
  store.restore(removed);
  assert.deepEqual(
    store.history().map(({ key }) => key),
    ["c:c#1", "c:a#2", "c:b#1"],
  );
});

test("everything is there after a restart, beside what was watched before it was read", async () => {
  const { store, clock, values, table } = await openStore();
  const item = new FeedItem({ id: "a", title: "A", kind: "series", episodesTotal: 3, summary: "Left out" });
  store.rememberItem(item);
  store.record({ ...show("a", 3), title: "Three" }, 60 * MINUTE, 59 * MINUTE);
  store.record(file, 60 * MINUTE, MINUTE);
  // Lets the delayed save run, which was scheduled by the first change.
  await clock.advance(5000);
  const stored = JSON.parse(values.get("watch_progress")!);
  // Fields without a value are left out, so the file has only four.
  assert.deepEqual(stored.map(Object.keys), [
    ["k", "p", "d", "t", "c", "e", "n", "f"],
    ["k", "p", "d", "t"],
  ]);
  values.set("watch_progress", JSON.stringify([{ ...stored[0], k: "c:x#", p: 0 }, ...stored]));

  const again = new WatchProgressStore(clock);
  // Recorded before `load`: this newer place of 2 minutes must win over the stored one of 1
  // minute.
  again.record(file, 60 * MINUTE, 2 * MINUTE);
  await again.load(table);
  assert.deepEqual([again.isFinished("a", 3), again.resumePosition(file)], [true, 2 * MINUTE]);
  assert.deepEqual(again.itemOf("a"), new FeedItem({ id: "a", title: "A", kind: "series", episodesTotal: 3 }));
  assert.equal(again.history().length, 1);
});

test("an app that is closed keeps what was watched just then, and nothing that was taken away", async () => {
  const { store, values } = await openStore();
  const stored = () => JSON.parse(values.get("watch_progress")!).map(({ c }: { c: string }) => c);
  for (const id of ["a", "b", "c"]) store.record(show(id), 60 * MINUTE, MINUTE);
  // Writes without the clock moving on, because a save is still waiting.
  await store.saveWaiting();
  assert.deepEqual(stored(), ["a", "b", "c"]);
  for (const id of ["a", "b"]) store.removeShow(id);
  // Removals are saved from a microtask, which has run by the time `setImmediate` calls back. Both
  // are in that one write.
  await new Promise(setImmediate);
  assert.deepEqual(stored(), ["c"]);
  store.rememberItem(new FeedItem({ id: "c", title: "C", kind: "movie", adult: true }));
  assert.deepEqual(store.history(), []);
  // It is no title of the feed, and whoever has it knows the place as well.
  store.record(show("drive"), 60 * MINUTE, MINUTE);
  const cleared: (string | null)[] = [];
  // Gets only shows without a remembered item: `drive` is reported and `c` is not.
  store.clearElsewhere.install((films) => cleared.push(...films.map(({ showId }) => showId)));
  store.clearHistory();
  await new Promise(setImmediate);
  assert.deepEqual([stored(), cleared], [[], ["drive"]]);
});

test("with the history goes where one was in the films of pages", async () => {
  const { store, values } = await openStore();
  store.record(show("a"), 60 * MINUTE, MINUTE);
  store.record({ progressKey: "u:https://site.example/film" }, 60 * MINUTE, MINUTE);
  await store.forgetPages();
  // The show stays, while the entry without a `showId` is gone from the table as well.
  assert.deepEqual([store.history().length, values.get("watch_progress")!.includes("site.example")], [1, false]);
});

test("going on within the same percent tells nobody until the end", async () => {
  const { store, notifiedCount } = await openStore();
  store.record(show("a"), 100 * MINUTE, 10 * MINUTE);
  // 10 and 10.1 of 100 minutes both round to 10 %, so this change is kept quietly.
  store.record(show("a"), 100 * MINUTE, 10.1 * MINUTE);
  assert.equal(notifiedCount(), 1);
  // The first `flush` tells of the quiet change, and the second has nothing left to tell.
  await store.flush();
  await store.flush();
  assert.equal(notifiedCount(), 2);
});

test("a long history pushes out nothing that was only begun", async () => {
  const { store } = await openStore();
  store.record(show("begun"), 100 * MINUTE, MINUTE);
  for (let i = 0; i < 250; i++) store.record(show(`s${i}`), 100 * MINUTE, 100 * MINUTE);
  // The 250 finished entries are cut to 200 on their own, which leaves the begun one in place: 201
  // together.
  assert.deepEqual([store.recent().length, store.history().length], [1, 201]);
  store.clearHistory();
  assert.deepEqual(store.history(), []);
});
