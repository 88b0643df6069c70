/** How the app feels while it loads five files at once and shows their progress. */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { DownloadingApp } from "./downloading-app.node.ts";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile } from "./measure.ts";
import { leaveDownloads } from "./own-downloads.node.ts";
import { frameOf, measureCalls } from "./page-calls.node.ts";

/** Each comes with 50 MB a second, and so goes on all the time. */
const SIZE = 4 * 1024 ** 3;
/**
 * Eight parts of 2.5 s are 20 s, while a file of 4 GiB takes about 86 s at its pace. That leaves
 * room for the app's start before the first file is complete.
 */
const PARTS = 8;
const PART_MS = 2500;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const data = path.join(folder, "data");
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  const [{ plain }] = (await once(server, "message")) as [FileServer];
  const files = [1, 2, 3, 4, 5].map((number) => ({
    url: `${plain}${SIZE}?50`,
    fileName: `${number}.zip`,
    state: "queued",
  }));
  // Has to be in the data folder before the app starts on it. With a lower download_concurrency
  // some files would stay queued, and the wait for five speeds below would not end.
  await leaveDownloads(data, files, { download_concurrency: "5" });
  const app = await DownloadingApp.start(folder);
  try {
    const { page, host } = app;
    await app.openDownloads();
    await page
      .getByText(/MB\/s · /)
      .nth(4)
      .waitFor();
    // Begins after the list is there, so that the tasks of the start do not count.
    const longestTask = await app.watchLongTasks();
    const call = await frameOf((files) => files.info(path.join(data, "support")));
    const memory: number[] = [];
    const calls: number[] = [];
    for (let part = 0; part < PARTS; part++) {
      calls.push(...(await measureCalls(page, call, setTimeout(PART_MS))));
      // Each part brings up to 625 MB: five files at 50 MB a second for 2.5 s.
      memory.push(await memoryOf(host.pid!));
    }
    await page.getByRole("button", { name: "Pause all" }).click();
    // The same calls after the pause show what the machine does by itself. At 4 ms the goal stays
    // 20 ms, at 15 ms it becomes 30.
    const usual = percentile(await measureCalls(page, call, setTimeout(PART_MS)), 0.95);
    if (process.env.BENCH_DETAILS)
      console.log(`    memory ${memory.map((bytes) => Math.round(bytes / 1e6)).join(", ")} MB`);
    // Memory is compared with the second part, as the host may still grow in the first: from 300
    // MB it may reach 330.
    return [
      { what: "longest task of the page", value: await longestTask(), unit: "ms", goal: { atMost: 50 } },
      { what: "small calls in peace, 95 % within", value: usual, unit: "ms" },
      {
        what: "small calls, 95 % within",
        value: percentile(calls, 0.95),
        unit: "ms",
        // On a machine that is too busy for that by itself, the downloads may double it.
        goal: { atMost: Math.max(20, 2 * usual) },
      },
      {
        what: "memory of the host, the last gigabytes beside the first",
        value: memory.at(-1)! / memory[1]!,
        unit: "×",
        goal: { atMost: 1.1 },
      },
    ];
  } finally {
    // Waits until the host has exited, so that it no longer writes to the folder when that is
    // removed.
    await app.stop();
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}

/** In bytes. */
async function memoryOf(pid: number): Promise<number> {
  // Linux gives VmRSS in units of 1024 bytes: 204800 there is 209,715,200 bytes.
  const status = await readFile(`/proc/${pid}/status`, "utf8");
  return Number(/VmRSS:\s+(\d+)/.exec(status)![1]) * 1024;
}
