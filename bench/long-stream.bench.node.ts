/** How the app feels while it plans a stream of 100,000 segments, saves what has come of it, and goes on with it. */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { chromium } from "@playwright/test";
import { buildApp } from "./built-app.node.ts";
import type { Measure } from "./measure.ts";
import { leaveDownloads } from "./own-downloads.node.ts";
import { openApp } from "./page-calls.node.ts";

const SEGMENTS = 100_000;
/** So many are loaded before and after the pause. */
const LOADED = 3000;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const data = path.join(folder, "data");
  const segments = Array.from({ length: SEGMENTS }, (_, index) => `#EXTINF:2,\n${index}.ts?id=${index}`);
  const playlist = ["#EXTM3U", ...segments, "#EXT-X-ENDLIST"].join("\n");
  let asked = 0;
  const server = createServer((request, response) => {
    if (request.url !== "/film.m3u8") asked++;
    response.end(request.url === "/film.m3u8" ? playlist : "a segment");
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/film.m3u8`;
  await leaveDownloads(data, [{ url, fileName: "film.m3u8", kind: "hls", state: "paused" }]);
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
    const resume = page.getByRole("button", { name: "Resume", exact: true });
    await resume.waitFor();
    await setTimeout(1000);
    await page.evaluate(() => {
      const longTasks: number[] = [];
      Object.assign(globalThis, { longTasks });
      new PerformanceObserver((list) => longTasks.push(...list.getEntries().map(({ duration }) => duration))).observe({
        type: "longtask",
      });
    });
    const waits: number[] = [];
    for (const limit of [LOADED, 2 * LOADED]) {
      const before = asked;
      const start = performance.now();
      await resume.click();
      while (asked === before) await setTimeout(5);
      waits.push(performance.now() - start);
      while (asked < limit) await setTimeout(20);
      await page.getByRole("button", { name: "Pause", exact: true }).click();
      await resume.waitFor();
    }
    const longTasks = await page.evaluate(() => (globalThis as unknown as { longTasks: number[] }).longTasks);
    return [
      { what: "longest task of the page", value: Math.max(0, ...longTasks), unit: "ms", goal: { atMost: 50 } },
      { what: "until the first segment is asked for", value: waits[0]!, unit: "ms" },
      { what: "the same, going on", value: waits[1]!, unit: "ms" },
    ];
  } finally {
    await browser.close();
    const ended = once(host, "exit");
    host.send("stop");
    await ended;
    server.closeAllConnections();
    server.close();
    await rm(folder, { recursive: true, force: true });
  }
}
