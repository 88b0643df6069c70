/*
 * Feeds wished-for names to downloadFileName and compares the exact results, two of them cut to
 * the byte limit.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { downloadFileName } from "./file-name.ts";

/**
 * "灯" takes 3 bytes, so 65 of them and ".zip" make 199 of 200.
 */
const names: [wanted: string, expected: string][] = [
  ["../notes", "_notes.txt"],
  [" .hidden. ", "hidden.txt"],
  [`${"灯".repeat(1e5)}.zip`, `${"灯".repeat(65)}.zip`],
  [`a${".".repeat(1e6)}b.c`, `a${".".repeat(197)}.c`],
];
for (const [wanted, expected] of names) {
  test(`a file becomes "${expected.slice(0, 20)}"`, () => {
    assert.equal(downloadFileName(wanted, "text/plain"), expected);
  });
}
