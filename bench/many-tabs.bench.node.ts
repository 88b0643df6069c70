/**
 * The tab switcher with 300 tabs, flung beside a plain page that only has to scroll; and what the page has to do
 * when it saves them with their pictures.
 */
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import type { Page } from "@playwright/test";
import { AppHost, FakeSite, pageViewOf } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import { encodeSessionThumbs } from "../src/data/session-thumbs.ts";
import { flingWhile } from "./fling.ts";
import type { Measure } from "./measure.ts";

const TABS = 300;
const SCREEN = { width: 412, height: 900 };
/** Pixels a second. */
const SPEED = 6000;
const FLING_MS = 4000;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const host = await AppHost.start();
  const site = await FakeSite.start();
  const browser = await launchBrowser();
  try {
    const context = await browser.newContext({ viewport: SCREEN, hasTouch: true });
    const plain = await context.newPage();
    await plain.setContent(plainPage());
    // The only tab page given a content here: it belongs to the tab that the saved session makes
    // active.
    site.page("/1", "<title>Page 1</title>The one that is in front");
    // Must come before the app's page is opened below, which is to find these tabs. The picture is
    // a piece of the plain page, 190 by 360 pixels.
    await openTabs(
      host.dataFolder,
      site.address,
      await plain.screenshot({ clip: { x: 0, y: 0, width: 190, height: 360 } }),
    );

    const app = await context.newPage();
    await app.goto(host.address);
    await pageViewOf(app).waitFor();
    // Measured before the tab switcher opens, while the page in front still has its Home button.
    const longTask = await longestTaskOfSave(app);
    await app.getByRole("button", { name: "Tabs" }).tap();
    // Exact, because "Close: Page 1" is also the beginning of the names for pages 10 to 19 and 100
    // to 199.
    await app.getByRole("button", { name: "Close: Page 1", exact: true }).waitFor();
    // Warms up the switcher; its outcome is dropped.
    await fling(app, 1000);
    // The plain page is flung for 2 s before and 2 s after the 4 s of the cards, and the mean of
    // both is the peer. A machine that slows down steadily thus weighs on both sides alike.
    const first = await fling(plain, FLING_MS / 2);
    const cards = await fling(app, FLING_MS);
    const second = await fling(plain, FLING_MS / 2);
    const peer = (first.framesPerSecond + second.framesPerSecond) / 2;
    return [
      { what: "a plain page", value: peer, unit: "frames a second" },
      { what: `${TABS} tabs`, value: cards.framesPerSecond, unit: "frames a second" },
      { what: "the tabs beside the page", value: cards.framesPerSecond / peer, unit: "times", goal: { atLeast: 0.95 } },
      { what: "cards in the page at most", value: cards.cards, unit: "cards", goal: { atMost: 20 } },
      { what: "longest task while the tabs are saved", value: longTask, unit: "ms", goal: { atMost: 50 } },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    await site.stop();
  }
}

/** Leaves a session with pictures for the app's next start. */
async function openTabs(dataFolder: string, site: string, picture: Uint8Array): Promise<void> {
  const urls = Array.from({ length: TABS }, (_, i) => `${site}/${i + 1}`);
  // The active tab is given by its index, so 0 is the one titled "Page 1", with the address "/1".
  const session = { active: 0, tabs: urls.map((url, i) => ({ url, title: `Page ${i + 1}` })) };
  const database = openDatabaseFile(
    path.join(dataFolder, "support", "nimbrel.sqlite"),
    path.join(dataFolder, "temporary"),
  );
  const write = database.prepare("INSERT OR REPLACE INTO settings_entries (key, value) VALUES (?, ?)");
  write.run("session", JSON.stringify(session));
  // All 300 tabs get the same picture, each paired with its own address.
  write.run("session_thumbs", encodeSessionThumbs(urls.map((url) => [picture, url])));
  database.close();
}

/**
 * 1000 rows of 280 pixels make 280,000, far more than the 24,000 that the two flings of 2 s at
 * 6000 pixels a second pass.
 */
function plainPage(): string {
  const rows = Array.from({ length: 1000 }, (_, i) => `<div><b>Page ${i + 1}</b><p>Some text of this page</div>`);
  return `<style>body{margin:0;font:14px sans-serif}div{height:280px;background:linear-gradient(#def,#fde)}</style>${rows.join("")}`;
}

/** In ms; 0 when no task was long enough for the browser to report it. */
async function longestTaskOfSave(app: Page): Promise<number> {
  await app.getByRole("button", { name: "Home" }).tap();
  // The new tab is there, and the tabs are saved 2 s after this last change.
  await setTimeout(1500);
  // Watches from 1.5 s to 4.5 s after the tap, so the save at 2 s falls inside, while the work of
  // opening the new tab is mostly over. The browser reports only tasks above 50 ms, so a value
  // within the goal of 50 is in practice 0.
  return app.evaluate(async () => {
    let longest = 0;
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    observer.observe({ entryTypes: ["longtask"] });
    // In this module the bare name is the import from node:timers/promises, which takes the delay
    // first; the page's own timer takes the callback first.
    await new Promise((resolve) => window.setTimeout(resolve, 3000));
    return longest;
  });
}

/**
 * Flings down from wherever the page stands. The cards are counted on the plain page too, where
 * there are none, so both do the same work beside the scrolling.
 */
async function fling(page: Page, durationMs: number) {
  const devtools = await page.context().newCDPSession(page);
  const watch = () => page.evaluate(countCards, durationMs);
  const { framesPerSecond, seen } = await flingWhile({ page, devtools }, SPEED, durationMs, watch);
  return { framesPerSecond, cards: seen };
}

/** Runs in the page: how many cards it holds at most. */
async function countCards(durationMs: number): Promise<number> {
  let most = 0;
  for (const start = performance.now(); performance.now() - start < durationMs; ) {
    await new Promise(requestAnimationFrame);
    most = Math.max(most, document.querySelectorAll("li[aria-posinset]").length);
  }
  return most;
}
