/**
 * The content feed flung once through its hundred pages, beside a plain page that only has to scroll: each title has a
 * picture of its own, which is loaded, decoded and forgotten while it passes.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import type { Browser, Page } from "@playwright/test";
import { AppHost } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { TestAuthority } from "../src/platform/test-authority.node.ts";
import { flingWhile } from "./fling.ts";
import type { Measure } from "./measure.ts";

const PAGES = 100;
/**
 * With the 100 pages this makes 1,800 titles, and as many addresses of pictures.
 */
const TITLES_A_PAGE = 18;
const SCREEN = { width: 412, height: 900 };
/** Pixels a second. */
const SPEED = 6000;
/**
 * At 6,000 pixels a second, one fling covers about 18,000 pixels.
 */
const FLING_MS = 3000;
/**
 * A made-up name: the settings from `serveFeed` lead the host to the local server for it, and the
 * certificate is issued for it.
 */
const FEED = "feed.nimbrel.example";

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const service = await serveFeed();
  const host = await AppHost.start(service.settings);
  const browser = await launchBrowser();
  try {
    const context = await browser.newContext({ viewport: SCREEN, hasTouch: true, deviceScaleFactor: 2 });
    const plain = await context.newPage();
    await plain.setContent(plainPage());
    const app = await context.newPage();
    // Has to come before the page is opened, as such a script runs only in documents that are
    // loaded later.
    await app.addInitScript(watchLongTasks);
    await app.goto(host.address);
    await app.getByRole("button", { name: /^Title 1,/ }).waitFor();
    await app.waitForTimeout(500);
    // Drops the long tasks of the start, so that what follows counts only those around the saving.
    await app.evaluate(() => Object.assign(window, { longTasks: [] }));
    // The cache is written two seconds after its last change.
    await app.waitForTimeout(3000);
    // The 0 stands for no long task at all, where `Math.max` alone would give -Infinity.
    const longTask = await app.evaluate(() => Math.max(0, ...(window as unknown as { longTasks: number[] }).longTasks));

    // The result is left out: this fling only warms up.
    await fling(plain, FLING_MS);
    const first = await fling(plain, FLING_MS);
    // Taken after the plain page has been flung, so that its memory is not charged to the feed.
    const memoryBefore = await memoryOf(browser);
    const rates: number[] = [];
    // Flings on until the app has asked the service for page 100. How many flings that takes
    // depends on how far each one gets.
    while (service.lastPage() < PAGES) rates.push(await fling(app, FLING_MS));
    const memory = (await memoryOf(browser)) - memoryBefore;
    const second = await fling(plain, FLING_MS);
    // The plain page is measured before and after the feed, so a machine that slows down meanwhile
    // counts for both. With 60 and 58 frames, the feed is held against 59.
    const peer = (first + second) / 2;
    const feed = rates.reduce((sum, rate) => sum + rate, 0) / rates.length;
    // Four bytes a pixel, for the canvases that are in the document now. One that fills this
    // screen at a pixel ratio of 2 has 824 × 1800 pixels, about 5.7 MB of the 40 allowed.
    const canvases = await app.evaluate(() =>
      [...document.querySelectorAll("canvas")].reduce((sum, { width, height }) => sum + width * height * 4, 0),
    );
    return [
      { what: "a plain page", value: peer, unit: "frames a second" },
      { what: `${PAGES} pages of titles`, value: feed, unit: "frames a second" },
      { what: "the feed beside the page", value: feed / peer, unit: "times", goal: { atLeast: 0.95 } },
      { what: "pictures loaded", value: service.pictures(), unit: "pictures" },
      { what: "requests for one picture at most", value: service.mostRequests(), unit: "", goal: { atMost: 1 } },
      { what: "pictures in the page", value: canvases / 2 ** 20, unit: "MB", goal: { atMost: 40 } },
      { what: "memory that the fling has cost", value: memory / 2 ** 20, unit: "MB", goal: { atMost: 300 } },
      { what: "longest task while the feed is saved", value: longTask, unit: "ms", goal: { atMost: 50 } },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    service.close();
  }
}

/** A feed service with made-up titles. Their pictures are those of the catalogue, each under many addresses. */
async function serveFeed() {
  const folder = path.resolve(import.meta.dirname, "../cloud/feed/pictures");
  const files = readdirSync(folder).filter((file) => file.endsWith("-tall.webp"));
  // Read before the first request, so that no reply waits for the disk.
  const pictures = files.map((file) => readFileSync(path.join(folder, file)));
  const requests = new Map<string, number>();
  let lastPage = 0;
  const authority = new TestAuthority();
  const server = createServer(authority.issue(FEED), (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, `https://${FEED}`);
    const picture = /^\/picture\/(\d+)$/.exec(pathname)?.[1];
    if (picture !== undefined) {
      requests.set(picture, (requests.get(picture) ?? 0) + 1);
      // The files are given out in turn: if there were 40, picture 43 would get the one at index
      // 3. The address stays different, so the app has to load it as a new picture.
      response.end(pictures[Number(picture) % pictures.length]);
      return;
    }
    // A request without a cursor is for the first page. Each reply names the next one, so the feed
    // has no end of its own.
    const page = Number(searchParams.get("cursor") ?? 1);
    // Only requests for titles move this on, and the highest page counts, in whatever order they
    // arrive.
    if (pathname.endsWith("/items")) lastPage = Math.max(lastPage, page);
    // One shape of reply serves every request that is not for a picture; the list of channels is
    // filled only where it was asked for.
    const channels = pathname.endsWith("/channels") ? [{ id: "all", title: "All" }] : [];
    response.end(JSON.stringify({ channels, items: titlesOf(page), next_cursor: String(page + 1) }));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // The number of the process keeps two runs at the same time from sharing the file. It is written
  // before the settings are returned, and so before the host starts.
  const certificate = path.join(os.tmpdir(), `nimbrel-bench-${process.pid}.pem`);
  writeFileSync(certificate, authority.certificate);
  return {
    settings: {
      NIMBREL_NAMES: `${FEED}=127.0.0.1:${(server.address() as AddressInfo).port}`,
      NIMBREL_CERTIFICATES: certificate,
    },
    lastPage: () => lastPage,
    pictures: () => requests.size,
    // Needs at least one picture to have been asked for; without any, this is -Infinity.
    mostRequests: () => Math.max(...requests.values()),
    close() {
      server.close();
      rmSync(certificate);
    },
  };
}

function titlesOf(page: number): readonly object[] {
  return Array.from({ length: TITLES_A_PAGE }, (_, i) => {
    // Numbers go on across pages without a gap: page 1 has 1 to 18, page 2 has 19 to 36, and page
    // 100 ends with 1800.
    const number = (page - 1) * TITLES_A_PAGE + i + 1;
    const image = { url: `https://${FEED}/picture/${number}`, width: 480, height: 720 };
    return { id: `t${number}`, title: `Title ${number}`, kind: "movie", year: 2026, genres: ["Drama"], image };
  });
}

function plainPage(): string {
  // At 72 pixels each, the rows are 1,440,000 pixels high, far more than three flings can cover,
  // so the plain page never stops at its end.
  const rows = Array.from({ length: 20_000 }, (_, i) => `<div><b>Title ${i + 1}</b><br>2026 · Drama</div>`);
  const style = "body{margin:0}main{height:100vh;overflow:auto}div{height:72px;font:14px sans-serif}";
  return `<style>${style}</style><main>${rows.join("")}</main>`;
}

/** Frames a second, counted where they go to the screen. */
async function fling(page: Page, durationMs: number): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  const { framesPerSecond } = await flingWhile({ page, devtools }, SPEED, durationMs, async () => {});
  await devtools.detach();
  return framesPerSecond;
}

/** What all processes of the browser take of this machine. */
async function memoryOf(browser: Browser): Promise<number> {
  // Asks the browser as a whole and not one page, as the processes of all pages are wanted.
  const devtools = await browser.newBrowserCDPSession();
  const { processInfo } = await devtools.send("SystemInfo.getProcessInfo");
  await devtools.detach();
  // Reads what Linux tells of a process, so this works on no other system. The line counts in kB:
  // 2048 there are 2,097,152 bytes. Memory that is backed by files is left out, and a process
  // without the line counts as 0.
  const resident = ({ id }: { id: number }) =>
    Number(/^RssAnon:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/status`, "utf8"))?.[1] ?? 0) * 1024;
  return processInfo.reduce((sum, info) => sum + resident(info), 0);
}

/** Runs in the app's page before it starts. */
function watchLongTasks(): void {
  const tasks: number[] = [];
  Object.assign(window, { longTasks: tasks });
  new PerformanceObserver((list) => {
    // Looks the list up anew each time, because the bench puts an empty one in its place. Pushing
    // to `tasks` would go on filling the old one.
    const { longTasks } = window as unknown as { longTasks: number[] };
    for (const { duration } of list.getEntries()) longTasks.push(duration);
  }).observe({ type: "longtask" });
}
