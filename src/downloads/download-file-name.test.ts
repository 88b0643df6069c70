/*
 * Pins down how names wished for by sites become file names: cleaning, numbering of taken names,
 * and the ending of a finished stream.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fileNamesFor, sanitizeDownloadFileName, withResultExtension } from "./download-file-name.ts";

/**
 * The long names probe the limit of 230 bytes. "长" takes 3, so 75 of them and ".mp4" make 229, and
 * one more would be too many. An ending over 20 characters is cut like the rest of the name. The
 * million dots also show that cleaning doesn't become slow.
 */
const names: [what: string, wanted: string, expected: string][] = [
  ["a plain name", " 灯塔 (12).mp4 ", "灯塔 (12).mp4"],
  ["no name", "", "from address.zip"],
  ["folders", "../..\\etc/passwd", "passwd"],
  ["what file systems don't take", 'a<b>:"c|d?*\n.txt', "a_b___c_d___.txt"],
  ["a hidden file", "...bashrc. .", "bashrc"],
  ["nothing but dots", "...", "download"],
  ["a device", "NUL.txt", "_NUL.txt"],
  ["an ending that reads backwards", "photo\u202egpj.exe", "photogpj.exe"],
  ["a name that is too long", `${"长".repeat(300)}.mp4`, `${"长".repeat(75)}.mp4`],
  ["a million dots", `a${".".repeat(1e6)}b.c`, `a${".".repeat(227)}.c`],
  ["an endless ending", `a.${"b".repeat(300)}`, `a.${"b".repeat(228)}`],
];
for (const [what, wanted, expected] of names) {
  test(`a site that asks for ${what} gets a safe name`, () => {
    // The address matters only for the empty name: its last path segment is decoded, and the query
    // is left out.
    assert.equal(sanitizeDownloadFileName(wanted, "https://a.example/files/from%20address.zip?b=c.d"), expected);
  });
}

test("a taken name gets a number, and the manager's own names are always taken", () => {
  // The generator never ends, so `take` is needed before spreading it.
  const firstTwo = (name: string) => [...fileNamesFor(name).take(2)];
  assert.deepEqual(firstTwo("a.b.zip"), ["a.b.zip", "a.b (1).zip"]);
  assert.deepEqual(firstTwo("Downloads.JSON"), ["Downloads (1).JSON", "Downloads (2).JSON"]);
  assert.deepEqual(firstTwo("1767225600000-1.part"), ["1767225600000-1 (1).part", "1767225600000-1 (2).part"]);
});

test("only a playlist's ending gives way to that of the result", () => {
  const renamed = ["film", "film.M3U8", "film.ts", "v1.5"].map((name) => withResultExtension(name, ".mp4"));
  assert.deepEqual(renamed, ["film.mp4", "film.mp4", "film.ts", "v1.5"]);
  // "../x" loses one dot and still isn't made of letters and digits alone, so the name stays as it
  // was.
  assert.equal(withResultExtension("film", "../x"), "film");
});
