/*
 * Runs sample texts through `readAgentNews` and compares strictly, so a surplus key such as `more`
 * would fail its case.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readAgentNews } from "./agent-news.ts";

/**
 * `{"length":9}` has no `map`, so reading it as a list throws, which gives null; "constructor" is
 * inherited by plain objects, so only an own-key check turns it down.
 */
const cases: [what: string, text: string, expected: unknown][] = [
  ["news as they are meant", '{"type":"copied"}', { type: "copied" }],
  ["a field that may be missing", '{"type":"field","field":null}', { type: "field", field: null }],
  ["only what belongs to them", '{"type":"leave","backwards":true,"more":1}', { type: "leave", backwards: true }],
  ["no value of another kind", '{"type":"leave","backwards":{"html":"a"}}', null],
  ["no list that isn't one", '{"type":"color","native":true,"label":"","value":"","suggestions":{"length":9}}', null],
  ["no unknown news", '{"type":"constructor"}', null],
  ["no broken text", "{", null],
];
for (const [what, text, expected] of cases) {
  test(`agents' news: ${what}`, () => assert.deepEqual(readAgentNews(text), expected));
}
