/**
 * How smoothly things move on a machine six times slower: a title's page that closes, beside the same on this machine.
 * And how busy the home page is while it plays a trailer, beside an empty page that is only asked for its frames.
 */
import type { Browser, CDPSession, Page } from "@playwright/test";
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost, searchFieldOf } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { type Measure, percentile } from "./measure.ts";

const ROUNDS = 8;
const SLOWNESS = 6;
/** After this time only the trailer moves. */
const CALM_MS = 5_000;
const WATCH_MS = 6_000;

interface TraceEvent {
  readonly name: string;
  readonly pid: number;
  /** In microseconds. */
  readonly ts: number;
  readonly args: { readonly data?: { readonly type?: string } };
}

/** The longest time in which nothing new was drawn, from the tap until the page has gone, in ms. */
async function longestPause(app: Page, devTools: CDPSession, slowness: number): Promise<number> {
  await app.getByRole("button", { name: "Details" }).first().tap();
  const back = app.getByRole("button", { name: "Back", exact: true }).first();
  await back.waitFor();
  await app.waitForTimeout(1000);
  // The place is taken while the machine is still fast, so that the tap below needs only
  // coordinates and no search for the button in the measured time.
  const place = await back.boundingBox();
  await back.evaluate((button) => {
    // The button may vanish along with any of its ancestors, so the whole document is watched and
    // the button asked whether it is still attached. The mark gets into the trace through the
    // category "blink.user_timing".
    const observer = new MutationObserver(() => {
      if (button.isConnected) return;
      observer.disconnect();
      performance.mark("gone");
    });
    observer.observe(document, { childList: true, subtree: true });
  });
  const events: TraceEvent[] = [];
  // The trace arrives in several batches, which are gathered until tracing is complete.
  const take = ({ value }: { value: unknown[] }) => events.push(...(value as TraceEvent[]));
  devTools.on("Tracing.dataCollected", take);
  const includedCategories = ["devtools.timeline", "disabled-by-default-devtools.timeline.frame", "blink.user_timing"];
  await devTools.send("Tracing.start", { traceConfig: { includedCategories } });
  // Only the closing is slowed down: opening the title came before, and the rate goes back to 1
  // before the trace is fetched.
  await devTools.send("Emulation.setCPUThrottlingRate", { rate: slowness });
  await app.touchscreen.tap(place!.x + place!.width / 2, place!.y + place!.height / 2);
  // The page must have gone within this second, even when slowed down. Otherwise the trace has no
  // "gone" mark and reading its time below throws.
  await app.waitForTimeout(1000);
  await devTools.send("Emulation.setCPUThrottlingRate", { rate: 1 });
  // The listener is there before the end is requested, so the event can't slip by in between.
  const complete = new Promise((resolve) => devTools.once("Tracing.tracingComplete", resolve));
  await devTools.send("Tracing.end");
  await complete;
  devTools.off("Tracing.dataCollected", take);
  // The click tells both when the time starts and which process draws the app; frames of other
  // processes are left out by its pid.
  const tap = events.find(({ name, args }) => name === "EventDispatch" && args.data?.type === "click")!;
  const end = events.find(({ name }) => name === "gone")!.ts;
  const drawn = events.filter(
    ({ name, pid, ts }) => name === "DrawFrame" && pid === tap.pid && ts > tap.ts && ts < end,
  );
  // The trace needn't be in order of time, hence the sorting. With the tap at 0, frames at 16,000
  // and 50,000 and the end at 60,000 µs, the gaps are 16, 34 and 10 ms, and the answer is 34.
  // Without any frame it is the whole time from tap to end.
  const times = [tap.ts, ...drawn.map(({ ts }) => ts).sort((a, b) => a - b), end];
  return Math.max(...times.slice(1).map((time, i) => time - times[i]!)) / 1000;
}

/** The part of the time in which a page is at work, in %. */
async function busyness(app: Page, devTools: CDPSession): Promise<number> {
  const worked = async () => {
    const { metrics } = await devTools.send("Performance.getMetrics");
    // The metric is a running total in seconds, so only the difference between two readings says
    // something about a span of time.
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
  };
  await app.waitForTimeout(CALM_MS);
  const before = await worked();
  await app.waitForTimeout(WATCH_MS);
  // Dividing by a hundredth of the watched time gives percent: 1,500 ms of work in 6,000 ms are
  // 1500 / 60 = 25 %.
  return ((await worked()) - before) / (WATCH_MS / 100);
}

async function frameCost(browser: Browser): Promise<number> {
  const page = await browser.newPage();
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Performance.enable");
  await page.evaluate(() => {
    // Each frame asks for the next, which keeps the empty page drawing. An idle one would do next
    // to no work and be no measure for a page that moves.
    const next = () => requestAnimationFrame(next);
    next();
  });
  const cost = await busyness(page, devTools);
  await page.close();
  return cost;
}

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const cloud = await TestCloud.start();
  const host = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
  const browser = await launchBrowser();
  try {
    const phone = { viewport: { width: 412, height: 900 }, deviceScaleFactor: 2, hasTouch: true, isMobile: true };
    const app = await browser.newPage(phone);
    const devTools = await app.context().newCDPSession(app);
    // The metrics that `busyness` reads are collected only once this domain is enabled, for each
    // session anew.
    await devTools.send("Performance.enable");
    await app.goto(host.address);
    await app.getByText("Trailer", { exact: true }).waitFor();
    const playing = await busyness(app, devTools);
    const peer = await frameCost(browser);

    // The time with the trailer has been taken by now. From here on the preview is refused, and
    // the reload makes the page start over without it.
    cloud.fail("/feed/preview", { status: 404 });
    await app.reload();
    await searchFieldOf(app).waitFor();

    const pauses = { slow: [] as number[], fast: [] as number[] };
    for (let round = 0; round < ROUNDS; round++) {
      pauses.fast.push(await longestPause(app, devTools, 1));
      // Fast and slow rounds alternate on the same page, so a change in the machine's load meets
      // both. Each call leaves the title closed, which the next one needs to find its "Details"
      // button.
      pauses.slow.push(await longestPause(app, devTools, SLOWNESS));
    }
    const [slow, fast] = [percentile(pauses.slow, 0.5), percentile(pauses.fast, 0.5)];
    return [
      { what: "longest pause while a title closes", value: fast, unit: "ms" },
      { what: "on a slow machine", value: slow, unit: "ms" },
      { what: "the second beside the first", value: slow / fast, unit: "×", goal: { atMost: 5 } },
      { what: "at work while a trailer plays", value: playing, unit: "%" },
      { what: "beside an empty page", value: playing / peer, unit: "×", goal: { atMost: 3.5 } },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    await cloud.dispose();
  }
}
