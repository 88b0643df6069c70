/*
 * Lays out the files a sudden end may leave behind, lets `restore` sort them, and compares what is
 * left with the row's third column. Each row becomes a test with a folder of its own, removed
 * afterwards.
 */
import assert from "node:assert/strict";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { DownloadFolder } from "./download-folder.node.ts";

type Files = Readonly<Record<string, string>>;

const cases: [what: string, left: Files, expected: Files][] = [
  ["Chromium was killed, too", { "a.crdownload": "01" }, { "a.part": "01" }],
  ["what had come was safe already", { "a.crdownload": "", "a.part": "01" }, { "a.part": "01" }],
  ["the file was whole", { a: "0123" }, { a: "0123" }],
  ["the file was whole but for its name", { a: "", "a.part": "0123" }, { a: "0123" }],
  ["Chromium had asked again, and got a page", { a: "Sign in", "a.part": "01" }, { "a.part": "01" }],
  ["nobody had agreed", { "b.crdownload": "", "b.part": "01", b: "" }, {}],
];
for (const [what, left, expected] of cases) {
  test(`after a sudden end the next start finds what there is of a download: ${what}`, async (t) => {
    const folder = new DownloadFolder(await mkdtemp(path.join(tmpdir(), "download-folder-")));
    t.after(() => rm(folder.root, { recursive: true }));
    // The writes below need `arriving` to exist, and `mkdtemp` has made only the root.
    await folder.restore();
    const record = JSON.stringify({ id: "a", isRepeatable: true, total: 4 });
    // Only `a` gets a record, so the row with `b` shows that files without one are removed.
    for (const [name, content] of Object.entries({ ...left, "a.json": record }))
      await writeFile(path.join(folder.arriving, name), content);
    assert.deepEqual(
      (await folder.restore()).map(({ id }) => id),
      ["a"],
    );
    const found: Record<string, string> = {};
    // The record is left out, since the rows name only what holds content.
    for (const name of await readdir(folder.arriving))
      if (name !== "a.json") found[name] = await readFile(path.join(folder.arriving, name), "utf8");
    assert.deepEqual(found, expected);
  });
}
