import assert from "node:assert/strict";
import { test } from "node:test";
import { readAgentNews } from "./agent-news.ts";

const cases: [what: string, text: string, expected: unknown][] = [
  ["news as they are meant", '{"type":"copied"}', { type: "copied" }],
  ["a field that may be missing", '{"type":"field","field":null}', { type: "field", field: null }],
  ["only what belongs to them", '{"type":"zoom","zoom":2,"more":1}', { type: "zoom", zoom: 2 }],
  ["no value of another kind", '{"type":"zoom","zoom":{"html":"a"}}', null],
  ["no list that isn't one", '{"type":"color","native":true,"label":"","value":"","suggestions":{"length":9}}', null],
  ["no unknown news", '{"type":"constructor"}', null],
  ["no broken text", "{", null],
];
for (const [what, text, expected] of cases) {
  test(`agents' news: ${what}`, () => assert.deepEqual(readAgentNews(text), expected));
}
