/*
 * Checks the order, limits and duplicate handling of address suggestions.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { suggestionsFor } from "./address-suggestions.ts";

const pages = (kind: string, count: number) =>
  Array.from({ length: count }, (_, i) => ({ title: `${kind} ${i}`, url: `https://${kind}.example/${i}` }));

test("three bookmarks come first, then visited pages, eight in all and none twice", () => {
  const bookmarks = [{ title: "", url: "https://other.example/" }, ...pages("News", 5)];
  // The address of "seen" equals that of bookmark News 1, so it is dropped; three bookmarks and
  // five visited pages make eight.
  const visited = [{ title: "seen", url: "https://News.example/1" }, ...pages("news", 8)];
  const suggestions = suggestionsFor(" NEWS ", bookmarks, visited);
  assert.deepEqual(
    suggestions.map(({ kind, title }) => `${kind}: ${title}`),
    [0, 1, 2].map((i) => `bookmark: News ${i}`).concat([0, 1, 2, 3, 4].map((i) => `history: news ${i}`)),
  );
  // An empty query matches every bookmark, and an empty title is replaced by the address.
  assert.deepEqual(suggestionsFor("", bookmarks, [])[0], {
    kind: "bookmark",
    title: "https://other.example/",
    url: "https://other.example/",
  });
});
