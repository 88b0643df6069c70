import type { CDPSession, Page } from "@playwright/test";

/** Pixels a second. */
const SPEED = 8000;

/** A page that can be flung. */
export interface OpenPage {
  readonly page: Page;
  readonly devtools: CDPSession;
}

export async function openPage(opened: Promise<Page>, fill: (page: Page) => Promise<void>): Promise<OpenPage> {
  const page = await opened;
  await fill(page);
  return { page, devtools: await page.context().newCDPSession(page) };
}

/** What only has to scroll: the peer. */
export function plainPage(): string {
  const rows = Array.from({ length: 20_000 }, (_, i) => `<div><b>File ${i + 1}</b><br>Yesterday · 12.3 MB</div>`);
  const style = "body{margin:0}main{height:100vh;overflow:auto}div{height:72px;font:14px sans-serif}";
  return `<style>${style}</style><main>${rows.join("")}</main>`;
}

/** As fast as a strong fling is at its start, but for the whole time. */
export async function fling(open: OpenPage, durationMs: number): Promise<Fling> {
  const { framesPerSecond, seen } = await flingWhile(open, SPEED, durationMs, () =>
    open.page.evaluate(watchRows, durationMs),
  );
  return { framesPerSecond, ...seen };
}

/** Flings a page at any speed, while `watch` looks at what it shows. */
export async function flingWhile<Seen>(
  { page, devtools }: OpenPage,
  speed: number,
  durationMs: number,
  watch: () => Promise<Seen>,
): Promise<{ framesPerSecond: number; seen: Seen }> {
  await page.bringToFront();
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ["viz"] });
  const watching = watch();
  const yDistance = (-speed * durationMs) / 1000;
  const start = performance.now();
  await devtools.send("Input.synthesizeScrollGesture", {
    x: 150,
    y: 500,
    yDistance,
    speed,
    gestureSourceType: "mouse",
  });
  const seconds = (performance.now() - start) / 1000;
  const trace = (await browser.stopTracing()).toString();
  // Counted where they go to the screen: the page's own script doesn't see those that it was too late for.
  const frames = trace.split('"name":"Display::DrawAndSwap"').length - 1;
  return { framesPerSecond: frames / seconds, seen: await watching };
}

export interface Fling extends SeenRows {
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

export async function heapOf({ devtools }: OpenPage): Promise<number> {
  await devtools.send("HeapProfiler.enable");
  await devtools.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devtools.send("Runtime.getHeapUsage");
  return usedSize;
}
