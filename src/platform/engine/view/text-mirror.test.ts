/*
 * Checks how a TextMirror turns what an input method did to a field into the edit for the page.
 * Fields are written as strings with bars for the caret or selection; one helper parses them,
 * another starts a mirror from the result. A table covers finished changes, and the last two tests
 * follow compositions, where a call's result depends on the calls before it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TextMirror } from "./text-mirror.ts";
import type { PageField } from "./view-messages.ts";

/** A text with its caret at "|", or a selection between two of them. */
function read(marked: string) {
  const start = marked.indexOf("|");
  const end = marked.lastIndexOf("|");
  // The first bar shifts the second by one: "a|bc|d" has bars at 1 and 4, so the selection runs
  // from 1 to 3.
  return { text: marked.replaceAll("|", ""), start, end: end === start ? start : end - 1 };
}

function mirrorOf(marked: string): TextMirror {
  const mirror = new TextMirror();
  mirror.follow(read(marked) as PageField);
  return mirror;
}

/** before, after and text of the change; null for none */
const changes: [what: string, from: string, to: string, expected: [number, number, string] | null][] = [
  ["typed", "ab|cd", "abx|cd", [0, 0, "x"]],
  ["typed where the same letter follows", "a|a", "aa|a", [0, 0, "a"]],
  ["typed over a selection", "a|bc|d", "ax|d", [0, 0, "x"]],
  ["corrected behind the caret", "teh |", "the |", [3, 0, "he "]],
  ["corrected with more behind it", "I haev| it", "I have| it", [2, 0, "ve"]],
  ["corrected far from the caret", "teh cat|", "the| cat", [6, -4, "he"]],
  ["deleted behind the caret", "a|bc", "a|c", [0, 1, ""]],
  ["deleted", "ab|c", "a|c", [1, 0, ""]],
  ["deleted by words", "one two| three", "one | three", [3, 0, ""]],
  ["deleted where the same letter comes before", "aa|a", "a|a", [1, 0, ""]],
  ["replaced by an emoji of the same family", "😀|", "😃|", [2, 0, "😃"]],
  ["left alone", "ab|c", "ab|c", null],
];
for (const [what, from, to, expected] of changes) {
  test(`text that was ${what}`, () => {
    const { text, start } = read(to);
    // For "teh cat|" the unchanged " cat" puts the end of the change at 3, and the shared "t" its
    // beginning at 1. Counted from the old caret at 7, that is 6 before and -4 after.
    const change = mirrorOf(from).changed(text, start);
    assert.deepEqual(change && [change.before, change.after, change.text], expected);
  });
}

test("a composition that takes up a word replaces it once, then only itself", () => {
  const mirror = mirrorOf("say hallo| now");
  assert.deepEqual(mirror.composing("say hallo! now", 10, "hallo!"), {
    type: "text",
    before: 5,
    after: 0,
    text: "hallo!",
    composing: 6,
  });
  // The composition is already under way, so the new text replaces the composed one and nothing
  // around it.
  assert.deepEqual(mirror.composing("say hello now", 9, "hello"), {
    type: "text",
    before: 0,
    after: 0,
    text: "hello",
    composing: 5,
  });
  assert.deepEqual(mirror.composed("hello"), { type: "text", before: 0, after: 0, text: "hello", composing: null });
});

test("a composition over a selection, and one that is given up", () => {
  const mirror = mirrorOf("a|bc|d");
  assert.deepEqual(mirror.composing("anid", 3, "ni"), {
    type: "text",
    before: 0,
    after: 0,
    text: "ni",
    composing: 2,
  });
  // Giving up yields 0, not null, which would mark the text as final.
  assert.equal(mirror.composed("").composing, 0);
  assert.equal(mirror.isComposing, false);
});
