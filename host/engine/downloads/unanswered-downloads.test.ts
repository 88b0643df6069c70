/*
 * Checks which downloads UnansweredDownloads ends before anybody has agreed to them. Each case
 * builds fake downloads of given sizes, registers them, calls check once and compares which were
 * told to leave, and whether their part was called useful.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { UnansweredDownloads } from "./unanswered-downloads.ts";

interface Case {
  readonly megabytes: number;
  readonly isMade?: boolean;
  readonly isAsked?: boolean;
  readonly hasEnded?: boolean;
  readonly known?: { readonly isResumable: boolean; readonly isMetered: boolean };
}

const asked = { isAsked: true };
/**
 * Results name downloads by index. Of 50, 10 and 60 MB unasked, the sum of 120 is over 64; ending
 * the 60 leaves 60, so the others stay. Beside a finished 510 MB, 3 more make 513 of 512, and only
 * the 3 can still be ended.
 */
const cases: [what: string, downloads: Case[], left: string][] = [
  ["an endless file while its question stands", [{ ...asked, megabytes: 513 }], "0 without its part"],
  ["an endless file of which nobody has been asked", [{ megabytes: 65 }], "0 without its part"],
  ["all of many together, the largest first", [50, 10, 60].map((megabytes) => ({ megabytes })), "2 without its part"],
  [
    "what comes beside a whole file that waits",
    [
      { ...asked, megabytes: 510, hasEnded: true },
      { ...asked, megabytes: 3 },
    ],
    "1 without its part",
  ],
  [
    "what can go on later, with what has come",
    [{ ...asked, megabytes: 65, known: { isResumable: true, isMetered: false } }],
    "0",
  ],
  [
    "what costs money",
    [
      { ...asked, megabytes: 9, known: { isResumable: true, isMetered: true } },
      { ...asked, megabytes: 7, known: { isResumable: true, isMetered: true } },
    ],
    "0",
  ],
  [
    "copies of what a page has made, but not the first one",
    [
      { isMade: true, megabytes: 900 },
      { isMade: true, megabytes: 65 },
    ],
    "1 without its part",
  ],
  [
    "nothing of what is small",
    [{ megabytes: 60 }, { ...asked, megabytes: 400, known: { isResumable: false, isMetered: false } }],
    "",
  ],
];
for (const [what, downloads, expected] of cases) {
  test(`before anybody has agreed, these end early: ${what}`, () => {
    const unanswered = new UnansweredDownloads();
    const left: string[] = [];
    for (const [index, { megabytes, isMade = false, isAsked, hasEnded = false, known }] of downloads.entries()) {
      const download = {
        received: megabytes * 1024 * 1024,
        hasEnded,
        async leave(isPartUseful?: boolean) {
          left.push(`${index}${isPartUseful ? "" : " without its part"}`);
          return false;
        },
      };
      // Must come first, since asked and describe ignore a download that wasn't added.
      unanswered.add(download, isMade);
      if (isAsked) unanswered.asked(download);
      if (known) unanswered.describe(download, known);
    }
    unanswered.check();
    // The fake's hasEnded doesn't change when it leaves, so one check could end it under two
    // limits; the set counts it once.
    assert.equal([...new Set(left)].join(), expected);
  });
}
