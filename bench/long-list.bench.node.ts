/**
 * How smoothly a list of 100,000 rows is flung, beside a plain page that only has to scroll. Its rows come and go
 * while it moves, and it must neither lose frames by that nor keep anything. Skins with a wall of their own must be
 * as smooth as the one without.
 */
import { type CDPSession, chromium, type Page } from "@playwright/test";
import { serveGallery } from "../e2e/gallery-server.ts";
import type { Measure } from "./measure.ts";

const FLING_MS = 5000;
/** Pixels a second. */
const SPEED = 8000;
const SCREEN = { width: 412, height: 900 };

export default async function bench(): Promise<Measure[]> {
  const gallery = await serveGallery("src/kit/gallery");
  const browser = await chromium.launch({
    executablePath: process.env.NIMBREL_CHROMIUM || "/usr/bin/chromium",
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
  try {
    const context = await browser.newContext({ viewport: SCREEN, hasTouch: true, deviceScaleFactor: 2 });
    const plain = await openPage(context.newPage(), async (page) => {
      await page.setContent(plainPage());
    });
    const openList = (skin: string) =>
      openPage(context.newPage(), async (page) => {
        await page.goto(`${gallery.address}?demo=Long%20list&skin=${skin}`);
        await page.getByText("File 5", { exact: true }).waitFor();
      });
    const list = await openList("nebula");
    // Once for the machine, which then has everything at hand; the peer is flung before and after.
    await fling(list, FLING_MS);
    const before = await heapOf(list);
    const first = await fling(plain, FLING_MS / 2);
    const flung = await fling(list, FLING_MS);
    const second = await fling(plain, FLING_MS / 2);
    const after = await heapOf(list);
    const peer = (first.framesPerSecond + second.framesPerSecond) / 2;
    const skins: Measure[] = [];
    for (const skin of ["liquid", "gold"]) {
      const worn = await openList(skin);
      await fling(worn, FLING_MS / 2);
      const rates: number[] = [];
      for (const one of [list, worn, worn, list]) rates.push((await fling(one, FLING_MS / 2)).framesPerSecond);
      const value = (rates[1]! + rates[2]!) / (rates[0]! + rates[3]!);
      skins.push({ what: `${skin} beside nebula`, value, unit: "times", goal: { atLeast: 0.95 } });
    }
    return [
      { what: "a plain page", value: peer, unit: "frames a second" },
      { what: "100,000 rows", value: flung.framesPerSecond, unit: "frames a second" },
      { what: "the list beside the page", value: flung.framesPerSecond / peer, unit: "times", goal: { atLeast: 0.95 } },
      { what: "rows passed", value: flung.distance / 72, unit: "rows" },
      { what: "rows in the page at most", value: flung.rows, unit: "rows", goal: { atMost: 99 } },
      { what: "frames with an empty place", value: flung.emptyFrames, unit: "frames" },
      { what: "memory after the fling", value: after / before, unit: "times", goal: { atMost: 1.1 } },
      ...skins,
    ];
  } finally {
    await browser.close();
    await gallery.close();
  }
}

interface OpenPage {
  readonly page: Page;
  readonly devtools: CDPSession;
}

async function openPage(opened: Promise<Page>, fill: (page: Page) => Promise<void>): Promise<OpenPage> {
  const page = await opened;
  await fill(page);
  return { page, devtools: await page.context().newCDPSession(page) };
}

function plainPage(): string {
  const rows = Array.from({ length: 20_000 }, (_, i) => `<div><b>File ${i + 1}</b><br>Yesterday · 12.3 MB</div>`);
  const style = "body{margin:0}main{height:100vh;overflow:auto}div{height:72px;font:14px sans-serif}";
  return `<style>${style}</style><main>${rows.join("")}</main>`;
}

/** As fast as a strong fling is at its start, but for the whole time. */
async function fling({ page, devtools }: OpenPage, durationMs: number): Promise<Fling> {
  await page.bringToFront();
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ["viz"] });
  const watching = page.evaluate(watchRows, durationMs);
  const yDistance = (-SPEED * durationMs) / 1000;
  const start = performance.now();
  await devtools.send("Input.synthesizeScrollGesture", {
    x: 150,
    y: 500,
    yDistance,
    speed: SPEED,
    gestureSourceType: "mouse",
  });
  const seconds = (performance.now() - start) / 1000;
  const trace = (await browser.stopTracing()).toString();
  // Counted where they go to the screen: the page's own script doesn't see those that it was too late for.
  const frames = trace.split('"name":"Display::DrawAndSwap"').length - 1;
  return { framesPerSecond: frames / seconds, ...(await watching) };
}

interface Fling extends SeenRows {
  readonly framesPerSecond: number;
}

interface SeenRows {
  readonly distance: number;
  readonly rows: number;
  readonly emptyFrames: number;
}

/** Runs in the page, before each of its frames. */
async function watchRows(durationMs: number): Promise<SeenRows> {
  const scroller = [...document.querySelectorAll<HTMLElement>("main, main *")].find(
    (element) => element.scrollHeight > 1_000_000,
  )!;
  const [start, startTop] = [performance.now(), scroller.scrollTop];
  const seen = { rows: 0, emptyFrames: 0 };
  let drawnTo = Number.POSITIVE_INFINITY;
  while (performance.now() - start < durationMs) {
    await new Promise(requestAnimationFrame);
    // The browser has scrolled here by itself. Had it only the rows of the last frame for it?
    if (scroller.scrollTop + scroller.clientHeight > drawnTo) seen.emptyFrames++;
    const rows = scroller.querySelectorAll("li");
    seen.rows = Math.max(seen.rows, rows.length);
    const last = rows.item(rows.length - 1);
    if (last) drawnTo = last.offsetTop + last.offsetHeight;
  }
  return { distance: scroller.scrollTop - startTop, ...seen };
}

async function heapOf({ devtools }: OpenPage): Promise<number> {
  await devtools.send("HeapProfiler.enable");
  await devtools.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devtools.send("Runtime.getHeapUsage");
  return usedSize;
}
