/**
 * Pictures a second of a page that moves all the time, as the app shows them, beside Chromium's screencast alone.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Page } from "@playwright/test";
import { AppHost, FakeSite } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import type { CdpSession } from "../host/engine/chromium/cdp-connection.node.ts";
import { ChromiumProcess } from "../host/engine/chromium/chromium-process.node.ts";
import type { Measure } from "./measure.ts";

/**
 * The page's size on both sides: the screencast gets it by emulation, the app by a viewport with
 * its bars added.
 */
const SIZE = { width: 412, height: 780 };
/** They take turns, so that whatever else the machine does meets both. */
const ROUNDS = 20;
/**
 * How long one count lasts. Counts are divided by 0.6 to give a rate, so 18 pictures make 30 a
 * second.
 */
const ROUND_MS = 600;

/**
 * The animation never ends, so there is something new to picture at any moment of a round.
 */
const movingPage = `<!doctype html><meta name="viewport" content="width=device-width">
  <style>
    @keyframes move { to { transform: translate(280px, 500px) rotate(1turn) } }
    div { position: fixed; top: 20px; left: 20px; width: 100px; height: 100px; background: #3e89fc;
      animation: move 1s infinite alternate linear }
  </style>
  <div></div>${"<p>Text that fills the lines of the page, as most pages do.</p>".repeat(30)}`;

/** Counts the pictures of one round. */
type Count = () => Promise<number>;

/**
 * Opens the page in a Chromium of its own and counts the frames of its screencast. The frame
 * listener stays for the whole run, while the screencast itself runs only during a count.
 */
async function openScreencast(profile: string, url: string): Promise<{ count: Count; stop: () => Promise<void> }> {
  const chromium = await ChromiumProcess.start({ profile });
  const { targetId } = await chromium.connection.browser.send("Target.createTarget", { url });
  const { sessionId } = await chromium.connection.browser.send("Target.attachToTarget", { targetId, flatten: true });
  const page: CdpSession = chromium.connection.session(sessionId);
  await page.send("Emulation.setDeviceMetricsOverride", { ...SIZE, deviceScaleFactor: 0, mobile: true });
  let pictures = 0;
  // This `sessionId` is the number of the frame, not the session attached above. Chromium holds
  // back further frames when earlier ones aren't acknowledged.
  page.on("Page.screencastFrame", ({ sessionId: number }) => {
    pictures++;
    page.post("Page.screencastFrameAck", { sessionId: number });
  });
  const count = async () => {
    await page.send("Page.startScreencast", { format: "jpeg", quality: 85 });
    // Gives the screencast time to get going; the reset that follows drops the pictures of this
    // start.
    await setTimeout(300);
    pictures = 0;
    await setTimeout(ROUND_MS);
    // Taken before the stop, so that frames which arrive while it is under way don't count.
    const counted = pictures;
    await page.send("Page.stopScreencast");
    return counted;
  };
  return { count, stop: () => chromium.stop() };
}

/**
 * Needs the page's `shown` counter, which the init script in `bench` sets up; without it the
 * comparison below would never hold the wait.
 */
async function countShown(app: Page): Promise<{ count: Count }> {
  const shown = () => app.evaluate(() => (globalThis as unknown as { shown: number }).shown);
  // Ten pictures prove that the app is showing the page before its view is hidden for the first
  // time.
  while ((await shown()) < 10) await setTimeout(100);
  // Finds the canvas by the textarea right after it and hides their parent. An empty `display`
  // gives the element back to its stylesheet.
  const setVisible = (visible: boolean) =>
    app.locator("canvas:has(+ textarea)").evaluate(
      (canvas, display) => {
        canvas.parentElement!.style.display = display;
      },
      visible ? "" : "none",
    );
  // The view stays hidden between its own counts, so it isn't on show while the peer is measured.
  await setVisible(false);
  const count = async () => {
    await setVisible(true);
    await setTimeout(300);
    // The page's counter is never reset, so a round is the difference between two readings.
    const before = await shown();
    await setTimeout(ROUND_MS);
    const counted = (await shown()) - before;
    await setVisible(false);
    return counted;
  };
  return { count };
}

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const site = await FakeSite.start();
  const url = site.page("/", movingPage);
  const host = await AppHost.start();
  const peer = await openScreencast(path.join(folder, "profile"), url);
  const browser = await launchBrowser();
  try {
    // The app's own bars lie above and below the page.
    const app = await browser.newPage({ viewport: { width: SIZE.width, height: SIZE.height + 112 } });
    // Has to be added before the app is opened, so that the method is already wrapped when the app
    // draws.
    await app.addInitScript(() => {
      const counter = globalThis as unknown as { shown: number };
      counter.shown = 0;
      const show = ImageBitmapRenderingContext.prototype.transferFromImageBitmap;
      ImageBitmapRenderingContext.prototype.transferFromImageBitmap = function (bitmap) {
        // A call with null only clears the canvas and is no picture.
        if (bitmap) counter.shown++;
        show.call(this, bitmap);
      };
    });
    await host.openElsewhere(url);
    await app.goto(host.address);
    const view = await countShown(app);
    const alone: number[] = [];
    const shown: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // One count ends before the other begins; run together, they would compete for the machine.
      alone.push((await peer.count()) / (ROUND_MS / 1000));
      shown.push((await view.count()) / (ROUND_MS / 1000));
      if (process.env.BENCH_DETAILS) console.log(`    alone ${alone.at(-1)}, shown ${shown.at(-1)}`);
    }
    // Sums make the ratio one of totals, so a single odd round weighs little: 570 shown beside 600
    // alone gives 0.95.
    const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
    return [
      { what: "pictures shown", value: sum(shown) / ROUNDS, unit: "a second", goal: { atLeast: 30 } },
      { what: "beside the screencast alone", value: sum(shown) / sum(alone), unit: "×", goal: { atLeast: 0.95 } },
    ];
  } finally {
    await browser.close();
    await peer.stop();
    await host.dispose();
    await site.stop();
    // Comes last, as the peer's profile lies in this folder.
    await rm(folder, { recursive: true, force: true });
  }
}
