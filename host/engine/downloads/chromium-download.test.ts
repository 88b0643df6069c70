import assert from "node:assert/strict";
import { mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser } from "../chromium/browser.node.ts";
import { ChromiumDownload } from "./chromium-download.node.ts";
import { DownloadFolder } from "./download-folder.node.ts";

test("what has come is kept, also when it took its time to get its name", async (t) => {
  const root = await mkdtemp(path.join(tmpdir(), "chromium-download-"));
  t.after(() => rm(root, { recursive: true }));
  const folder = new DownloadFolder(root);
  await folder.restore();
  const browser = { session: { onEnd: () => () => {}, send: async () => {} } } as unknown as Browser;
  const download = new ChromiumDownload(browser, "a", null, folder);
  const report = (state: "inProgress" | "canceled", receivedBytes: number) =>
    download.progress({ guid: "a", state, receivedBytes, totalBytes: 10 });
  download.setApart();
  const file = folder.path("a", ".crdownload");
  await writeFile(file, "");
  report("inProgress", 0);
  report("inProgress", 0);
  await sleep(20);
  await writeFile(`${file}.new`, "0123");
  await rename(`${file}.new`, file);
  for (let tries = 0; tries < 200 && (await readFile(file, "utf8")) !== ""; tries++) await sleep(10);
  report("canceled", 4);
  assert.equal(await download.ended, false);
  assert.equal(await readFile(folder.path("a", ".part"), "utf8"), "0123");
});
