/** How the app feels while it loads five files at once and shows their progress. */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { chromium } from "@playwright/test";
import { buildApp } from "./built-app.node.ts";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile } from "./measure.ts";
import { leaveDownloads } from "./own-downloads.node.ts";
import { frameOf, measureCalls, openApp } from "./page-calls.node.ts";

/** Each comes with 50 MB a second, and so goes on all the time. */
const SIZE = 4 * 1024 ** 3;
const PARTS = 8;
const PART_MS = 2500;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const data = path.join(folder, "data");
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  const [{ plain }] = (await once(server, "message")) as [FileServer];
  const files = [1, 2, 3, 4, 5].map((number) => ({
    url: `${plain}${SIZE}?50`,
    fileName: `${number}.zip`,
    state: "queued",
  }));
  await leaveDownloads(data, files, { download_concurrency: "5" });
  const host = fork(path.join(import.meta.dirname, "downloading-host.node.ts"), {
    env: {
      ...process.env,
      NIMBREL_PORT: "0",
      NIMBREL_DATA: data,
      NIMBREL_KEYS: path.join(folder, "keys"),
      NIMBREL_WINDOW: "off",
    },
  });
  const browser = await chromium.launch({
    executablePath: process.env.NIMBREL_CHROMIUM || "/usr/bin/chromium",
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
  try {
    const [address] = await once(host, "message");
    const page = await browser.newPage({ viewport: { width: 412, height: 900 }, locale: "en-US" });
    await openApp(page, address);
    await page.getByRole("button", { name: "Menu", exact: true }).click();
    await page.getByRole("button", { name: "Downloads", exact: true }).click();
    await page
      .getByText(/MB\/s · /)
      .nth(4)
      .waitFor();
    await page.evaluate(() => {
      const longTasks: number[] = [];
      Object.assign(globalThis, { longTasks });
      new PerformanceObserver((list) => longTasks.push(...list.getEntries().map(({ duration }) => duration))).observe({
        type: "longtask",
      });
    });
    const call = await frameOf((files) => files.info(path.join(data, "support")));
    const memory: number[] = [];
    const calls: number[] = [];
    for (let part = 0; part < PARTS; part++) {
      calls.push(...(await measureCalls(page, call, setTimeout(PART_MS))));
      memory.push(await memoryOf(host.pid!));
    }
    const longTasks = await page.evaluate(() => (globalThis as unknown as { longTasks: number[] }).longTasks);
    await page.getByRole("button", { name: "Pause all" }).click();
    const usual = percentile(await measureCalls(page, call, setTimeout(PART_MS)), 0.95);
    if (process.env.BENCH_DETAILS)
      console.log(`    memory ${memory.map((bytes) => Math.round(bytes / 1e6)).join(", ")} MB`);
    return [
      { what: "longest task of the page", value: Math.max(0, ...longTasks), unit: "ms", goal: { atMost: 50 } },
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
    await browser.close();
    const ended = once(host, "exit");
    host.send("stop");
    await ended;
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}

/** In bytes. */
async function memoryOf(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, "utf8");
  return Number(/VmRSS:\s+(\d+)/.exec(status)![1]) * 1024;
}
