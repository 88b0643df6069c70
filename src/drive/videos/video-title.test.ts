/*
 * Checks what `parseVideoTitle` makes of a table of file names, with each guess written as one
 * short line, and that different spellings of a name lead to the same series key.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type EpisodeGuess, parseVideoTitle } from "./video-title.ts";

/** "Title S2 E5-7 part 1 trailer strong", with what there is. */
function describe(guess: EpisodeGuess | null): string {
  if (!guess) return "nothing";
  const { title, season, number, last, part, extra, isPart, strong } = guess;
  // What is absent becomes false or null and is filtered out. Season and part are compared with
  // null, so a zero would still be shown.
  const words = [
    title,
    season !== null && `S${season}`,
    `E${number}${last === null ? "" : `-${last}`}`,
    part !== null && `part ${part}`,
    extra,
    isPart && "only",
    strong && "strong",
  ];
  return words.filter(Boolean).join(" ");
}

/**
 * Neighbours differ in one detail that decides: "video_1" is taken for a camera's name because of
 * the underscore, "video 1" is not. 1080 vanishes beside HEVC but stays in the title when alone.
 * Episode 0 is accepted after S01E, while a mere 00 is below the lowest number allowed.
 */
const cases: [name: string, expected: string, folder?: string][] = [
  ["Show.Name.S01E02.1080p.WEB-DL.x264.mkv", "Show Name S1 E2 strong"],
  ["[Group] Title - 05 [1080p].mkv", "Title E5"],
  ["[01].mkv", "nothing"],
  ["[01].mkv", "My Show E1", " My Show "],
  ["第01集", "nothing"],
  ["第01集", "My Show E1 strong", "My Show"],
  ["某剧 第2季 第05集", "某剧 S2 E5 strong"],
  ["第3回合", "nothing"],
  ["某剧 第3期", "某剧 E3 strong"],
  ["某剧 第3期间", "nothing"],
  ["某剧 第二季 第十二集", "某剧 S2 E12 strong"],
  ["某剧 第1季 05", "某剧 S1 E5 strong"],
  ["某剧 第1季12集全", "nothing"],
  ["某剧.第01-03集", "某剧 E1-3 strong"],
  ["某剧 第一百零五集", "某剧 E105 strong"],
  ["[SubGroup][某剧][05][1080P]", "某剧 E5"],
  ["【字幕组】【某剧】【０５】", "某剧 E5"],
  ["某剧 第2季 花絮 03", "某剧 S2 E3 behindScenes"],
  ["某剧 EP05 预告", "某剧 E5 trailer strong"],
  ["Show E01-E03", "Show E1-3 strong"],
  ["Show - 01-03", "Show E1-3"],
  ["Show 2x05", "Show S2 E5 strong"],
  ["Show.S01E01.NCOP", "Show S1 E1 creditless strong"],
  ["Title.Trailer", "Title E1 trailer"],
  ["Show Making", "Show E1 behindScenes"],
  ["Making of", "nothing"],
  ["Title 上", "Title E1 part 1 only"],
  ["Title 上集", "Title E1 part 1 only"],
  ["Title (上)", "Title E1 part 1 only"],
  ["Show S01E01 (上)", "Show S1 E1 part 1 strong"],
  ["IMG_1234", "nothing"],
  ["Screenshot_20", "nothing"],
  ["video_1", "nothing"],
  ["video 1", "video E1"],
  ["video 12", "video E12"],
  ["VID_20230101_123456", "nothing"],
  ["Doctor Who 2005 - 03", "Doctor Who 2005 E3"],
  ["Show 1080 HEVC 03", "Show E3"],
  ["Show 1080 03", "Show 1080 E3"],
  ["Show 12 END", "Show E12"],
  ["01 Pilot", "Pilot E1"],
  ["Show 12345", "nothing"],
  ["Show S01E00", "Show S1 E0 strong"],
  ["Show 00", "nothing"],
  ["", "nothing"],
  ["...", "nothing"],
];
for (const [name, expected, folder = null] of cases) {
  // The folder is part of the test's name because some file names occur twice, with and without
  // one.
  test(`"${name}"${folder ? ` in "${folder}"` : ""} is ${expected}`, () => {
    assert.equal(describe(parseVideoTitle(name, folder)), expected);
  });
}

test("files of a season share a key, however their names are written", () => {
  const keys = ["Show.Name.S01E02.mkv", "show name s1e3", "ＳＨＯＷ　ＮＡＭＥ S01E04"];
  // Dots, spaces, case and full-width letters leave no trace in the key, and "01" and "1" both
  // become season 1. The episode number isn't in the key, so three different episodes still give
  // one.
  assert.deepEqual([...new Set(keys.map((name) => parseVideoTitle(name, null)!.seriesKey))], ["v1:showname#1"]);
});
