/*
 * Checks how bookmarks and visited pages merge, with inputs that overlap.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { mergeSuggestions } from "./address-suggestions.ts";

const pages = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ title: `News ${i}`, url: `https://n/${i}` }));

test("bookmarks come before visited pages, eight in all and none twice", () => {
  const bookmarks = [{ title: "", url: "https://untitled/" }, ...pages(2)];
  const suggestions = mergeSuggestions(bookmarks, pages(8)).map(({ kind, title }) => `${kind}: ${title}`);
  // Three bookmarks leave five places: News 0 and 1 of the history are repeats, and News 7 falls
  // to the limit.
  assert.deepEqual(suggestions, [
    "bookmark: https://untitled/",
    "bookmark: News 0",
    "bookmark: News 1",
    ...[2, 3, 4, 5, 6].map((i) => `history: News ${i}`),
  ]);
});
