/** How the app feels while it plans a stream of 100,000 segments, saves what has come of it, and goes on with it. */
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { DownloadingApp } from "./downloading-app.node.ts";
import type { Measure } from "./measure.ts";
import { leaveDownloads } from "./own-downloads.node.ts";

const SEGMENTS = 100_000;
/** How many segments are loaded before the pause, and again after it. */
const LOADED = 3000;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const data = path.join(folder, "data");
  // Two lines for each segment, its length of 2 s and its own address, so the whole stream lasts
  // 200,000 s.
  const segments = Array.from({ length: SEGMENTS }, (_, index) => `#EXTINF:2,\n${index}.ts?id=${index}`);
  const playlist = ["#EXTM3U", ...segments, "#EXT-X-ENDLIST"].join("\n");
  let asked = 0;
  const server = createServer((request, response) => {
    // Counts each request but those for the playlist; it is never set back.
    if (request.url !== "/film.m3u8") asked++;
    response.end(request.url === "/film.m3u8" ? playlist : "a segment");
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/film.m3u8`;
  // Left as paused before the app starts, so that the click on Resume below begins the loading and
  // the wait can be timed from there.
  await leaveDownloads(data, [{ url, fileName: "film.m3u8", kind: "hls", state: "paused" }]);
  const app = await DownloadingApp.start(folder);
  try {
    const { page } = app;
    await app.openDownloads();
    const resume = page.getByRole("button", { name: "Resume", exact: true });
    await resume.waitFor();
    await setTimeout(1000);
    const longestTask = await app.watchLongTasks();
    const waits: number[] = [];
    // The limits are totals, as the count goes on: the first round ends at 3000 requests, the
    // second at 6000.
    for (const limit of [LOADED, 2 * LOADED]) {
      const before = asked;
      const start = performance.now();
      await resume.click();
      // Looks every 5 ms, so a wait can come out longer by about that much.
      while (asked === before) await setTimeout(5);
      waits.push(performance.now() - start);
      while (asked < limit) await setTimeout(20);
      await page.getByRole("button", { name: "Pause", exact: true }).click();
      // The pause has taken hold once Resume is back; the next round needs that button.
      await resume.waitFor();
    }
    return [
      { what: "longest task of the page", value: await longestTask(), unit: "ms", goal: { atMost: 50 } },
      { what: "until the first segment is asked for", value: waits[0]!, unit: "ms" },
      { what: "the same, going on", value: waits[1]!, unit: "ms" },
    ];
  } finally {
    await app.stop();
    // Connections that are kept alive would otherwise hold the server open after close. The folder
    // goes last, when the app that works in it has stopped.
    server.closeAllConnections();
    server.close();
    await rm(folder, { recursive: true, force: true });
  }
}
