/*
 * Runs DriveFileList against a made-up folder in which every item is its own index, so that
 * reading item 399 as 399 proves that the right page was stored in the right place. The loader
 * logs what it is asked for, and the tests alternate between moving the window, letting the
 * answers arrive and comparing the log with the expected pages.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DriveFileList, type DrivePageRequest, type DrivePageResult } from "./drive-file-list.ts";

/** A folder of `count` numbered files. With `held`, answers wait until the test lets them go. */
function openFolder(count: number, { failing = new Set<number>(), held = false, tellsTotal = true } = {}) {
  const asked: (DrivePageRequest & { page: number })[] = [];
  const waiting: (() => void)[] = [];
  const list = new DriveFileList<number>(async (request): Promise<DrivePageResult<number>> => {
    const page = request.offset / 200;
    asked.push({ ...request, page });
    if (held) await new Promise<void>((resolve) => waiting.push(resolve));
    // Looked up when the answer is due, so a test that clears the set lets the next attempt
    // succeed.
    if (failing.has(page)) throw new Error("no network");
    const end = Math.min(request.offset + request.limit, count);
    const items = Array.from({ length: Math.max(end - request.offset, 0) }, (_, i) => request.offset + i);
    const hasMore = end < count;
    return { items, hasMore, nextCursor: hasMore ? `from ${end}` : null, total: tellsTotal ? count : null };
  });
  const settle = async () => {
    // Only the requests waiting now are let go; a page asked for in consequence waits for the next
    // call.
    for (const release of waiting.splice(0)) release();
    // An immediate runs after the pending promise callbacks, so a page and the one that follows by
    // its cursor both arrive within one call when nothing is held.
    await new Promise(setImmediate);
  };
  // Empties the log as it reads it. A page asked for without a cursor appears as a bare number,
  // one with a cursor as "1 from 200".
  const takePages = () => asked.splice(0).map(({ page, cursor }) => (cursor === null ? page : `${page} ${cursor}`));
  return { list, settle, takePages, failing };
}

test("the page after the window follows by its cursor, and a far one is read without those between", async () => {
  const { list, settle, takePages } = openFolder(100_000);
  assert.deepEqual(takePages(), [0]);
  await settle();
  assert.deepEqual([takePages(), list.count, list.itemAt(399)], [["1 from 200"], 100_000, 399]);

  list.paused = true;
  // While paused this only records the window, so the pages passed on the way are never asked for.
  for (let first = 0; first <= 50_000; first += 1000) list.setWindow(first, first + 12);
  list.fetchVisiblePages();
  await settle();
  assert.deepEqual(takePages(), []);
  list.resume();
  await settle();
  assert.deepEqual([takePages(), list.itemAt(50_012)], [[250, "251 from 50200"], 50_012]);
});

test("without a total there is a little more than what is known, until the end has come", async () => {
  const { list, settle } = openFolder(437, { tellsTotal: false });
  const counts = [list.count];
  for (const first of [0, 390]) {
    list.setWindow(first, first + 12);
    list.resume();
    await settle();
    counts.push(list.count);
  }
  // 200 is one page of allowance before anything is read, 600 is two pages read plus one more, and
  // 437 comes from page 2, which ends the list with 37 items.
  assert.deepEqual(counts, [200, 600, 437]);
});

test("only the pages nearest to the window stay in memory", async () => {
  const { list, settle } = openFolder(100_000);
  for (let first = 0; first < 4000; first += 200) {
    list.setWindow(first, first + 12);
    list.resume();
    await settle();
  }
  const kept = Array.from({ length: 25 }, (_, page) => page).filter((page) => list.itemAt(page * 200) !== undefined);
  assert.equal(kept.length, 8);
  // The last window lies in page 19 and page 20 was read ahead; the eight nearest to 19 are 13 to
  // 20.
  assert.equal(kept.at(-1), 20);
});

test("a reload shows the old items until the new ones are there, and drops what was on its way", async () => {
  const { list, settle, takePages } = openFolder(1000, { held: true });
  await settle();
  await settle();
  takePages();
  const first = list.reload();
  const second = list.reload();
  assert.equal(list.itemAt(5), 5);
  // Each reload asks for page 0 anew. Page 1 has to wait, since its cursor was dropped and it lies
  // beyond the window.
  assert.deepEqual(takePages(), [0, 0]);
  await settle();
  await settle();
  await Promise.all([first, second]);
  // Page 1 is asked for once: the outdated answer to the first reload is ignored, and both calls
  // share one promise.
  assert.deepEqual(takePages(), ["1 from 200"]);
});

test("a failed page can be retried, and is forgotten when one has scrolled away", async () => {
  const { list, settle, failing, takePages } = openFolder(10_000, { failing: new Set([20]) });
  await settle();
  const show = async (first: number) => {
    list.setWindow(first, first + 12);
    list.resume();
    await settle();
  };
  await show(4000);
  assert.ok(list.failureOf(20));
  failing.clear();
  // Coming to rest elsewhere drops the failure of page 20; while it is recorded, the page would be
  // skipped.
  await show(0);
  assert.equal(list.failureOf(20), null);
  await show(4000);
  assert.equal(list.itemAt(4000), 4000);
  takePages();

  const offline = openFolder(10, { failing: new Set([0]) });
  await offline.settle();
  assert.ok(offline.list.firstError);
  offline.failing.clear();
  // After a failed first page nothing more is read until a reload clears the error.
  await offline.list.reload();
  assert.deepEqual([offline.list.firstError, offline.list.count], [null, 10]);
});
