/*
 * Checks how the summary merges overlapping loads and what it keeps when one fails. `openSummary`
 * holds back each quota request until `answer` settles it, and since a load waits for its quota,
 * the tests decide when a run ends and can act in the middle of it.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { ApiException } from "../backend/api-exception.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { DriveHomeSummary } from "./drive-home-summary.ts";
import type { DriveParts } from "./drive-parts.ts";

/** The summary of a drive whose quota is read when `answer` says so. */
function openSummary(t: TestContext) {
  const waiting: PromiseWithResolvers<void>[] = [];
  const queue = Object.assign(new ChangeNotifier(), { completed: { count: 0 }, finishedCount: 0 });
  const api = {
    async fetchQuota() {
      const turn = Promise.withResolvers<void>();
      waiting.push(turn);
      await turn.promise;
      return { usedBytes: 1, limitBytes: 2 };
    },
    categoryUsage: async () => [],
    recentFiles: async () => ({ items: [], nextCursor: null }),
    arrivals: async () => ({ count: 3, items: [] }),
  };
  const summary = new DriveHomeSummary({ api, queue } as unknown as DriveParts);
  t.after(() => summary.dispose());
  let reads = 0;
  const answer = async (failure?: Error) => {
    // Counted before the list is emptied, so `reads` gives answered and waiting requests together.
    reads += waiting.length;
    for (const turn of waiting.splice(0)) failure ? turn.reject(failure) : turn.resolve();
    // Lets the promise callbacks run, including a follow-up load and the arrivals, which `load`
    // itself doesn't wait for.
    await new Promise(setImmediate);
  };
  const finishUpload = () => {
    queue.completed.count++;
    queue.notify();
  };
  return { summary, answer, finishUpload, reads: () => reads + waiting.length };
}

test("uploads that end while the summary is read have it read once more", async (t) => {
  const { answer, finishUpload, reads } = openSummary(t);
  // The constructor's load is still waiting, so three finished uploads merely ask for one more
  // run: two reads in all, not four.
  for (let i = 0; i < 3; i++) finishUpload();
  assert.equal(reads(), 1);
  await answer();
  assert.equal(reads(), 2);
  await answer();
  assert.equal(reads(), 2);
  // Nothing is loading now, so the request goes out at once, without an `answer`.
  finishUpload();
  assert.equal(reads(), 3);
});

test("what has been shown stays when it can't be read anew; signed out is told apart", async (t) => {
  const { summary, answer } = openSummary(t);
  const state = () => [summary.error !== null, summary.needsSignIn, summary.recent !== null, summary.arrivals];
  await answer(new Error("no network"));
  assert.deepEqual(state(), [true, false, false, 0]);
  void summary.retry();
  await answer();
  assert.deepEqual(state(), [false, false, true, 3]);
  // Something is shown already, so this failure leaves `error` null.
  void summary.load();
  await answer(new Error("no network"));
  assert.deepEqual(state(), [false, false, true, 3]);
  void summary.load();
  await answer(new ApiException(401, "signed out", { httpStatus: 401 }));
  assert.deepEqual(state(), [false, true, true, 3]);
});
