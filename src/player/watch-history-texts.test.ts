/*
 * Checks the English wording of progress and of the time of watching, with a fixed `now` so that
 * no result depends on the day of the run.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { describeProgress, describeWatchedAt } from "./watch-history-texts.ts";
import { WatchProgress } from "./watch-progress.ts";

const MINUTE = 60_000;
const texts = NimbrelPagesLocalizations.delegate.load(new Intl.Locale("en"));
const nothing = { key: "k", updatedAt: 0, showId: "a", episode: null, title: null, finished: false };

/**
 * Minutes are rounded down: 61.5 less 1 leaves 60.5, which counts as 60 and reads 1 h 0 min, and
 * half a minute becomes 0. The last row has no duration, so its position is named.
 */
const places: [expected: string, progress: Partial<WatchProgress> & { position: number; duration: number }][] = [
  ["59 min left", { position: MINUTE, duration: 60 * MINUTE }],
  ["1 h 0 min left", { position: MINUTE, duration: 61.5 * MINUTE }],
  ["Ep. 3 · Less than a minute left", { position: MINUTE, duration: 1.5 * MINUTE, episode: 3 }],
  ["Ep. 3 · Finished", { position: MINUTE, duration: MINUTE, episode: 3, finished: true }],
  ["At 01:00", { position: MINUTE, duration: 0 }],
];
for (const [expected, progress] of places) {
  test(`progress reads "${expected}"`, () => {
    assert.equal(describeProgress(texts, new WatchProgress({ ...nothing, ...progress })), expected);
  });
}

test("yesterday ends at midnight, and older days have dates", () => {
  // Five past midnight on 2 January, as months count from 0. 23:50 on the day before is only 15
  // minutes ago and still yesterday.
  const now = new Date(2027, 0, 2, 0, 5).getTime();
  const at = (...date: [number, number, number, number, number]) =>
    describeWatchedAt(
      texts,
      "en",
      new WatchProgress({ ...nothing, position: 0, duration: 0, updatedAt: new Date(...date).getTime() }),
      now,
    );
  assert.deepEqual(
    [at(2027, 0, 2, 0, 1), at(2027, 0, 1, 23, 50), at(2026, 11, 31, 23, 50)],
    ["Today 00:01", "Yesterday 23:50", "Dec 31, 2026"],
  );
});
