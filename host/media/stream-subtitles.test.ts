/*
 * Checks how the text of one WebVTT piece becomes timed words on the film's clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { wordsIn } from "./stream-subtitles.node.ts";

/**
 * Second case: 1980000 / 90000 = 22 s, less LOCAL 10 s and the start of 10 s, shifts by 2 s, so 10
 * s becomes 12 s. Third case: 2 ** 33 ticks are a full round and drop out, leaving 10 - 10 = 0.
 */
const cases: [what: string, text: string, expected: ReturnType<typeof wordsIn>][] = [
  [
    "names, settings, tags and signs",
    "WEBVTT\r\n\r\n1\r\n00:01.500 --> 01:00:02.000 line:90%\r\n<v Ann>Tea &amp; cake</v>\r\n&lt;3",
    [{ from: 1500, to: 3_602_000, text: "Tea & cake\n<3" }],
  ],
  [
    "times that count as those of the pictures",
    "WEBVTT\nX-TIMESTAMP-MAP=LOCAL:00:00:10.000,MPEGTS:1980000\n\n00:10.000 --> 00:11.000\nHi",
    [{ from: 12_000, to: 13_000, text: "Hi" }],
  ],
  [
    "times that have begun again",
    `WEBVTT\nX-TIMESTAMP-MAP=MPEGTS:${2 ** 33 + 900_000},LOCAL:00:00:00.000\n\n00:01.000 --> 00:02.000\nHi`,
    [{ from: 1000, to: 2000, text: "Hi" }],
  ],
  ["what is no subtitle", "NOTE\n\n00:01 --> never\nHi\n\n<<<", []],
];
for (const [what, text, expected] of cases) {
  // The stream begins at its tenth second.
  test(`subtitles are read with ${what}`, () => assert.deepEqual(wordsIn(text, 10), expected));
}
