/*
 * Checks, without sending a request, what an answer is worth beside the bytes already there, which
 * header can name the file's version, and when a rest comes from another file.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isRestOfOther, type RestAnswer, readRestAnswer, validatorOf } from "./http-ranges.ts";

/**
 * A 206 fits only when it begins at byte 100, and a 416 only when its total is 100. Twenty nines
 * are all digits but no safe integer, so that total becomes null.
 */
const cases: [what: string, status: number, headers: Record<string, string>, expected: RestAnswer][] = [
  ["the missing part", 206, { "content-range": "bytes 100-299/300" }, { start: 100, total: 300 }],
  ["a part of a file that still grows", 206, { "content-range": "bytes 100-299/*" }, { start: 100, total: null }],
  ["a part that overlaps", 206, { "content-range": "bytes 0-299/300" }, "misfit"],
  ["a part that doesn't say which", 206, {}, "misfit"],
  ["the whole file again", 200, { "content-length": "300" }, { start: 0, total: 300 }],
  ["a length that is none", 200, { "content-length": "many" }, { start: 0, total: null }],
  ["a length that no file has", 200, { "content-length": "9".repeat(20) }, { start: 0, total: null }],
  ["nothing, since all is there", 416, { "content-range": "bytes */100" }, "complete"],
  ["nothing, since the file is shorter now", 416, { "content-range": "bytes */50" }, "misfit"],
  ["an error", 404, { "content-length": "9" }, null],
];
for (const [what, status, headers, expected] of cases) {
  test(`with 100 bytes there, the server sends ${what}`, () => {
    assert.deepEqual(readRestAnswer({ status, headers: Object.entries(headers) }, 100), expected);
  });
}

const date = "Sat, 02 Jan 2027 10:00:00 GMT";
// The weak etag and the one with a letter above \xff both give way to the date; with an empty date
// too, nothing sendable is left.
for (const [etag, lastModified, expected] of [
  ['"1"', date, '"1"'],
  ['W/"1"', date, date],
  ['"灯.zip"', date, date],
  ['"灯.zip"', "", null],
] as const) {
  test(`${etag} and ${lastModified || "no date"}: the rest is asked for with ${expected ?? "neither"}`, () => {
    assert.equal(validatorOf(Object.entries({ ETag: etag, "Last-Modified": lastModified })), expected);
  });
}

test("a rest belongs to another file when it tells of another version or length", () => {
  const known = { validator: '"1"', total: 300 };
  const isOther = (total: number | null, headers: Record<string, string> = {}) =>
    isRestOfOther({ start: 100, total }, Object.entries(headers), known);
  // A missing total or etag proves nothing, so only 301 against 300 and "2" against "1" tell of
  // another file.
  assert.deepEqual(
    [isOther(300), isOther(null), isOther(301), isOther(300, { etag: '"2"' })],
    [false, false, true, true],
  );
});
