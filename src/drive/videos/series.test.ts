/*
 * Checks the episode labels, the resume list and how a film's place is settled between this device
 * and the drive. Label tests run file names through the real grouping. The others give hand-made
 * answers for the drive, often held back by a promise, so that a test decides what happens before
 * the answer comes. They share one progress store, so tests that record places use film names of
 * their own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NimbrelDriveLocalizations } from "../../base/localizations.ts";
import { watchProgressKey } from "../../player/watch-progress.ts";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import type { DriveApi } from "../drive-api.ts";
import { DriveFile } from "../drive-file.ts";
import { followPosition } from "../follow-position.ts";
import { episodeChipLabel, episodeLabel, partLabel } from "./series-labels.ts";
import { minutesLeft, VideoResumes } from "./video-resumes.ts";
import { groupVideosIntoSeries } from "./video-series.ts";

const [english, chinese] = [new NimbrelDriveLocalizations("en"), new NimbrelDriveLocalizations("zh")];

/**
 * The columns after the name must keep the order of the four calls they are compared with.
 */
const labels: readonly [name: string, english: string, chinese: string, cell: string, badge: string | null][] = [
  ["Show S01E07.mp4", "Episode 7", "第 7 集", "7", null],
  ["Show S01E01-E03.mp4", "Episodes 1–3", "第 1–3 集", "1–3", null],
  ["Show S01E05 (上).mp4", "Episode 5 · Part 1", "第 5 集 · 上", "5", "Part 1"],
  ["Show S01 Trailer 2.mp4", "Trailer 2", "预告 2", "2", null],
];
for (const [name, ...expected] of labels) {
  test(`an episode is called by what its file's name says: ${name}`, () => {
    // The names serve as the items themselves. Episode 40 is a second file for the series; the
    // wanted one is looked up by name, so its position doesn't matter.
    const { series } = groupVideosIntoSeries(
      (item) => item,
      () => null,
      [name, "Show S01E40.mp4"],
    );
    const episode = series[0]!.episodes.find(({ file }) => file === name)!;
    assert.deepEqual(
      [
        episodeLabel(english, episode),
        episodeLabel(chinese, episode),
        episodeChipLabel(english, episode),
        partLabel(english, episode),
      ],
      expected,
    );
  });
}

test("of two answers about what was begun the one to the later question counts", async () => {
  // Collects the resolvers in the order of the questions, so that they can be answered in another
  // order.
  const answers: ((names: readonly string[]) => void)[] = [];
  const resumes = new VideoResumes({
    async fetchResumeList() {
      const names = await new Promise<readonly string[]>((resolve) => answers.push(resolve));
      return names.map((name) => ({ file: new DriveFile({ name } as DriveFile), position: 0, duration: 0, age: 0 }));
    },
  });
  // Both start before either is answered: the second raises the run to 2, and the first, still
  // holding 1, must leave the entries alone.
  const reads = [resumes.refresh(), resumes.refresh()];
  answers[1]!(["new"]);
  answers[0]!(["old"]);
  await Promise.all(reads);
  assert.deepEqual(
    resumes.entries?.map(({ file }) => file.name),
    ["new"],
  );
});

/**
 * In milliseconds, like the positions and durations.
 */
const MINUTE = 60_000;
const store = WatchProgressStore.instance;
const filmOf = (id: string) => new DriveFile({ id, name: "Film" } as DriveFile);
/** What the server knows of a film that another device has stopped at its tenth minute. */
const stoppedElsewhere = (id: string, minutesAgo: number) => ({
  file: filmOf(id),
  position: 10 * MINUTE,
  duration: 100 * MINUTE,
  age: minutesAgo * MINUTE,
});
/** Notes that this device has shown it so far. */
const watchHere = (showId: string, minute: number, minutesAgo: number) => {
  // The key has to be built as `prepare` builds it, or both would write about different films.
  const source = { progressKey: watchProgressKey(showId), showId };
  // The last argument dates the record: a negative number of minutes puts it into the future.
  store.record(source, 100 * MINUTE, minute * MINUTE, Date.now() - minutesAgo * MINUTE);
};
const minuteOf = (id: string) => store.resumePosition({ progressKey: watchProgressKey(id) })! / MINUTE;

/**
 * Null for the minutes means no local record; the last number is the minute at which the film
 * should go on.
 */
const lastStops: [what: string, minutesAgo: number | null, minute: number][] = [
  ["a device that has never shown it", null, 10],
  ["one that has shown more of it before", 60, 10],
  ["one that has shown less of it since then", 1, 5],
  ["one whose clock was ahead when it showed it", -60, 10],
];
for (const [what, minutesAgo, minute] of lastStops) {
  test(`a film goes on where it was stopped last: ${what}`, async () => {
    // The drive's stop is 30 minutes old each time. A record from 60 minutes ago is at minute 20
    // and should yield to the drive's minute 10; one from a minute ago is at minute 5 and should
    // stay. The one dated ahead is at minute 5, too, but should yield.
    if (minutesAgo !== null) watchHere(what, minutesAgo > 30 ? 20 : 5, minutesAgo);
    const resumes = new VideoResumes({ fetchResumeList: async () => [stoppedElsewhere(what, 30)] });
    await resumes.refresh();
    resumes.prepare(filmOf(what));
    assert.equal(minuteOf(what), minute);
  });
}

test("who heard too late where another device has stopped doesn't put an earlier place over that", async () => {
  const saved: number[] = [];
  const api = { savePosition: async (_: string, position: number) => void saved.push(position) } as unknown as DriveApi;
  const answer = Promise.withResolvers<void>();
  const resumes = new VideoResumes({
    fetchResumeList: () => answer.promise.then(() => [stoppedElsewhere("late", 30)]),
  });
  // Not awaited on purpose: the answer is still held back, so `prepare` finds no entries and
  // changes nothing.
  void resumes.refresh();
  resumes.prepare(filmOf("late"));
  const endFollowing = followPosition(api, filmOf("late"), resumes);
  watchHere("late", 2, 0);
  // Ends the following without awaiting it, because the drive's answer is released only on the
  // next line.
  const ended = endFollowing();
  answer.resolve();
  await ended;
  // Minute 2 must not reach the drive, and this device has to take over minute 10 from there.
  assert.deepEqual([saved, minuteOf("late")], [[], 10]);
  // Once the other place is known, a newer stop is sent as usual.
  watchHere("late", 11, 0);
  await endFollowing();
  assert.deepEqual(saved, [11 * MINUTE]);
});

test("a film that is started over stays at its new place", async () => {
  const saved: number[] = [];
  const api = { savePosition: async (_: string, position: number) => void saved.push(position) } as unknown as DriveApi;
  // The local record is 30 minutes old and the drive's 29.99, so the drive seems newer by 0.6
  // seconds although both mean the same stop.
  watchHere("over", 10, 30);
  // The server has heard of that a moment later, and says so only when the film plays.
  const resumes = new VideoResumes({ fetchResumeList: async () => [stoppedElsewhere("over", 29.99)] });
  void resumes.refresh();
  resumes.prepare(filmOf("over"));
  const endFollowing = followPosition(api, filmOf("over"), resumes);
  watchHere("over", 2, 0);
  await endFollowing();
  // The start-over at minute 2 wins on both sides: it is sent to the drive and stays in the store.
  assert.deepEqual([saved, minuteOf("over")], [[2 * MINUTE], 2]);
});

test("a film that is cleared while the drive is asked for its last place stays cleared", async () => {
  const saved: number[] = [];
  const api = { savePosition: async (_: string, position: number) => void saved.push(position) } as unknown as DriveApi;
  // Run once with a drive that knows nothing and once with one that knows a place, since neither
  // may bring the film back.
  for (const places of [[], [stoppedElsewhere("cleared", 30)]]) {
    const answer = Promise.withResolvers<typeof places>();
    const resumes = new VideoResumes({ fetchResumeList: () => answer.promise });
    void resumes.refresh();
    const endFollowing = followPosition(api, filmOf("cleared"), resumes);
    watchHere("cleared", 5, 0);
    const ended = endFollowing();
    // Clears between the end of playing and the drive's answer; whatever is written after that
    // would undo it.
    store.clearHistory();
    answer.resolve(places);
    await ended;
    assert.deepEqual([saved, store.lastOf("cleared")], [[], null]);
  }
});

test("a film that is cleared while the drive hears of its place stays cleared", async () => {
  const saved: number[] = [];
  // Clearing inside the call puts it in the middle of the saving, before the promise is fulfilled.
  const savePosition = async (_: string, position: number) => {
    saved.push(position);
    store.clearHistory();
  };
  const resumes = new VideoResumes({ fetchResumeList: async () => [] });
  const endFollowing = followPosition({ savePosition } as unknown as DriveApi, filmOf("telling"), resumes);
  watchHere("telling", 5, 0);
  await endFollowing();
  // Two positions are sent: first the place at minute 5, then, after the clearing, the film's full
  // length of 100 minutes.
  assert.deepEqual(saved, [5 * MINUTE, 100 * MINUTE]);
});

test("whoever has seconds left is told of a minute", () => {
  const left = (seconds: number) => minutesLeft({ position: 0, duration: seconds * 1000 });
  // 30 seconds are half a minute and round up to 1; 3661 seconds are a little over 61 minutes and
  // give 62; a position past the end would give zero, which is raised to 1.
  assert.deepEqual([30, 61 * 60 + 1, -5].map(left), [1, 62, 1]);
});
