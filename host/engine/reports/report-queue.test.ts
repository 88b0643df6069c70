/*
 * Fills a `ReportQueue` while the app's answer is held back by a promise, then lets it go and
 * checks which reports were told.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ReportQueue } from "./report-queue.ts";

test("reports keep their order, wait for the app, and leave out the oldest when there are far too many", async () => {
  const queue = new ReportQueue();
  const told: number[] = [];
  let take = () => {};
  const taken = new Promise<void>((resolve) => {
    take = resolve;
  });
  for (let report = 0; report < 50_000; report++) queue.add(() => taken.then(() => void told.push(report)));
  assert.deepEqual(told, []);
  take();
  while (told.at(-1) !== 49_999) await new Promise(setImmediate);
  // Reports 0 to 19 were on their way at once. Of the 49,980 after them the newest 20,000 could
  // wait, so 30,000 comes next.
  assert.deepEqual(told.slice(0, 21), [...Array(20).keys(), 30_000]);
  assert.equal(told.length, 20_020);
});

test("of reports with long texts fewer wait", async () => {
  const queue = new ReportQueue();
  const told: number[] = [];
  const { promise: taken, resolve: take } = Promise.withResolvers<void>();
  for (let report = 0; report < 1000; report++) queue.add(() => taken.then(() => void told.push(report)), 2 ** 20);
  take();
  while (told.at(-1) !== 999) await new Promise(setImmediate);
  // At 2 ** 20 each, 64 reports just fill the limit for texts: 20 + 64 = 84, and the oldest that
  // waited is 1000 - 64 = 936.
  assert.deepEqual([told.length, told[20]], [84, 936]);
});
