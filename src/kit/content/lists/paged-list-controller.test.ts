/*
 * Plays a server whose answers are settled by hand, to check which of several overlapping loads
 * may change a paged list. The helper records each call of the loader, and the tests settle these
 * by position, not necessarily in the order of asking. Position 0 is the load that the constructor
 * starts, and until it is answered `loadMore` does nothing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { cursorPagedController } from "./cursor-paged-controller.ts";
import { PagedListController, type PagedListPage } from "./paged-list-controller.ts";

/** A server whose answers the test gives by hand, in the order in which they were asked for. */
function openList() {
  const asked: { page: number; answer: PromiseWithResolvers<PagedListPage<string>> }[] = [];
  const list = new PagedListController<string>((page) => {
    const answer = Promise.withResolvers<PagedListPage<string>>();
    asked.push({ page, answer });
    return answer.promise;
  });
  const answer = async (at: number, items: string | Error, hasMore = true) => {
    if (items instanceof Error) asked[at]!.answer.reject(items);
    else asked[at]!.answer.resolve({ items: items.split(" "), hasMore });
    // Lets the promise callbacks run first, so that the controller has taken the answer in before
    // the test looks.
    await new Promise(setImmediate);
  };
  const state = () => [list.items.join(" "), list.isLoading ? "loading" : list.error ? "failed" : "idle"];
  return { list, answer, state, pages: () => asked.map(({ page }) => page) };
}

test("pages are appended, and one at a time", async () => {
  const { list, answer, state, pages } = openList();
  void list.loadMore();
  await answer(0, "a b");
  void list.loadMore();
  void list.loadMore();
  assert.deepEqual(state(), ["a b", "loading"]);
  await answer(1, "c", false);
  // The second page said that no more follow, so this asks for nothing.
  void list.loadMore();
  assert.deepEqual(
    [state(), pages()],
    [
      ["a b c", "idle"],
      [1, 2],
    ],
  );
});

test("the newest refresh wins over everything that comes late, answers and failures", async () => {
  const { list, answer, state } = openList();
  await answer(0, "old");
  void list.loadMore();
  void list.refresh();
  void list.refresh();
  // Position 1 is page 2 from before the refreshes, and 2 is the first refresh. Both are outdated,
  // and neither may end the loading state of the newest.
  await answer(1, "late page");
  await answer(2, new Error("late failure"));
  assert.deepEqual(state(), ["old", "loading"]);
  await answer(3, "new");
  assert.deepEqual(state(), ["new", "idle"]);
});

test("a failure keeps the items, stops further pages, and retrying repeats what failed", async () => {
  const { list, answer, state, pages } = openList();
  await answer(0, "a");
  void list.loadMore();
  await answer(1, new Error("no network"));
  void list.loadMore();
  assert.deepEqual(state(), ["a", "failed"]);
  // The failed page never counted, so page 2 is asked for again.
  void list.retry();
  await answer(2, "b", false);
  assert.deepEqual(state(), ["a b", "idle"]);

  void list.refresh();
  await answer(3, new Error("no network"));
  // With `hasMore` false, retrying starts over at page 1.
  void list.retry();
  await answer(4, "c", false);
  assert.deepEqual(
    [state(), pages()],
    [
      ["c", "idle"],
      [1, 2, 2, 1, 1],
    ],
  );
});

test("a list goes on where its own page ends, whatever still comes of an older one", async () => {
  const asked: { cursor: string | null; answer: PromiseWithResolvers<string> }[] = [];
  const list = cursorPagedController(async (cursor) => {
    const answer = Promise.withResolvers<string>();
    asked.push({ cursor, answer });
    const nextCursor = await answer.promise;
    return { items: [nextCursor], nextCursor };
  });
  void list.refresh();
  // The refresh is answered before the constructor's load, whose late cursor must not replace the
  // newer one.
  for (const at of [1, 0]) {
    asked[at]!.answer.resolve(`end ${at}`);
    await new Promise(setImmediate);
  }
  void list.loadMore();
  assert.equal(asked[2]!.cursor, "end 1");
});
