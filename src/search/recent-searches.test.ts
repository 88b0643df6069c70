/*
 * Checks how recent searches are read, merged, limited, written back and cleared, using a fake
 * settings table that returns a fixed text and collects what is written. The last test goes
 * through recordSearchSubmission and the app-wide store, which keeps its items between tests, so
 * it relies on no other test here filling that store.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { memberEventRecorder } from "../base/member-events.ts";
import { RecentSearchStore, recordSearchSubmission } from "./recent-searches.ts";

const tableWith = (stored: string | null) => {
  const written: string[] = [];
  return {
    written,
    getSetting: async () => stored,
    setSetting: async (_key: string, value: string) => void written.push(value),
  };
};

/**
 * A single item that isn't a string empties the whole list.
 */
const stored: [text: string | null, items: string[]][] = [
  [null, []],
  ["not json", []],
  ['{"a":1}', []],
  ['["a",3]', []],
  ['["x","x","y"]', ["x", "y"]],
];
for (const [text, items] of stored) {
  test(`reading ${text}`, async () => {
    const store = new RecentSearchStore();
    await store.load(tableWith(text));
    assert.deepEqual(store.items, items);
  });
}

test("the last ten different searches are kept, the newest first", async () => {
  const store = new RecentSearchStore();
  store.add(" early ");
  const table = tableWith('["a","b"]');
  await store.load(table);
  let told = 0;
  store.subscribe(() => told++);
  // "early" already leads the list and the blank query is dropped, so neither notifies. "b" moves
  // to the front and "B" counts as a different search, which makes two.
  for (const query of ["early", "  ", "b", "B"]) store.add(query);
  assert.deepEqual([store.items, told], [["B", "b", "early", "a"], 2]);
  for (let i = 0; i < 9; i++) store.add(`${i}`);
  assert.deepEqual([store.items.length, store.items.at(-1)], [10, "B"]);
  // add doesn't wait for its write, so pending ones get a turn before the table is checked.
  await new Promise(setImmediate);
  assert.equal(table.written.at(-1), JSON.stringify(store.items));
  await store.clear();
  assert.deepEqual([store.items, table.written.at(-1)], [[], "[]"]);
});

test("an address is no search, and one in incognito is neither remembered nor rewarded", (t) => {
  const events: string[] = [];
  t.after(memberEventRecorder.install((name) => events.push(name)));
  recordSearchSubmission("web", true, "secret");
  recordSearchSubmission("web", false, "open");
  recordSearchSubmission("ai", false, "mr.moon");
  for (const address of ["site.example/path", "https://site.example", "page:downloads"]) {
    recordSearchSubmission("web", false, address);
  }
  // "mr.moon" looks like an address but stays, because opensPage is asked only for web searches.
  assert.deepEqual(RecentSearchStore.instance.items, ["mr.moon", "open"]);
  // The addresses record events too, hence the comparison of just the first two.
  assert.deepEqual(events.slice(0, 2), ["search_submitted", "ai_asked"]);
});
