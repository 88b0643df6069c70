/*
 * Plays Chromium's part against a real temporary folder: the tests write the arriving file
 * themselves and report progress by hand. Each then waits until the part is set apart, reports a
 * cancellation and checks what is left in `.part`.
 */
import assert from "node:assert/strict";
import { mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser } from "../chromium/browser.node.ts";
import { ChromiumDownload } from "./chromium-download.node.ts";
import { DownloadFolder } from "./download-folder.node.ts";

async function begin(t: TestContext) {
  const root = await mkdtemp(path.join(tmpdir(), "chromium-download-"));
  t.after(() => rm(root, { recursive: true }));
  const folder = new DownloadFolder(root);
  await folder.restore();
  // Cancelling does nothing here, so a test has to report "canceled" itself, or `ended` settles
  // only after the patience of `leave`.
  const browser = { session: { onEnd: () => () => {}, send: async () => {} } } as unknown as Browser;
  const download = new ChromiumDownload(browser, "a", null, folder);
  const read = (ending: ".part" | ".crdownload") => readFile(folder.path("a", ending), "utf8").catch(() => null);
  return {
    download,
    read,
    report: (state: "inProgress" | "canceled", receivedBytes: number) =>
      download.progress({ guid: "a", state, receivedBytes, totalBytes: 10 }),
    /** As Chromium gives the file its name. */
    async write(content: string): Promise<void> {
      const file = folder.path("a", ".crdownload");
      // The rename brings a new file under the old name, so a `.part` linked earlier would keep
      // the earlier content.
      await writeFile(`${file}.new`, content);
      await rename(`${file}.new`, file);
    },
    async untilApart(): Promise<void> {
      // An empty `.crdownload` reads as falsy, just like a missing one. After 200 tries, about two
      // seconds, it returns without failing.
      for (let tries = 0; tries < 200 && ((await read(".crdownload")) || !(await read(".part"))); tries++)
        await sleep(10);
    },
  };
}

test("what has come is kept, also when it took its time to get its name", async (t) => {
  const { download, read, report, write, untilApart } = await begin(t);
  download.setApart();
  // `secure` refuses an empty file, so `setApart` goes on polling until "0123" has replaced it.
  await write("");
  report("inProgress", 0);
  report("inProgress", 0);
  await sleep(20);
  await write("0123");
  await untilApart();
  report("canceled", 4);
  assert.equal(await download.ended, false);
  assert.equal(await read(".part"), "0123");
});

test("a second answer that came before anything was set apart isn't taken for the beginning of the file", async (t) => {
  const { download, read, report, write, untilApart } = await begin(t);
  report("inProgress", 4);
  await write("Si");
  download.setApart();
  await untilApart();
  // 2 is less than the 4 received before, and the part holds only 2 bytes, so `progress` leaves
  // the download with a useless part, which is deleted.
  report("inProgress", 2);
  report("canceled", 2);
  assert.equal(await download.ended, false);
  assert.equal(await read(".part"), null);
});
