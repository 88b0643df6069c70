/**
 * The armor's overview while the page in front reads traits ten times a second: whether it keeps the app from answering, and
 * how fast that page loads, beside the same page without the overview.
 */
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost, FakeSite, searchFieldOf } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { type Measure, percentile } from "./measure.ts";

const ROUNDS = 4;
const LOADS_A_ROUND = 10;
/** While the armor is put on, which `armor-figure` measures. */
const OPENING_MS = 3000;

/** Loads itself again once a second, and tells how long that has taken. */
const curiousPage = `<!doctype html><title>Curious</title>${"<p>text</p>".repeat(300)}<script>
  setInterval(() => [screen.height, navigator.hardwareConcurrency, navigator.languages], 100);
  addEventListener("load", () => setTimeout(() => {
    fetch("/loaded?" + performance.getEntriesByType("navigation")[0].loadEventEnd);
    setTimeout(() => location.reload(), 1000);
  }));
</script>`;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const cloud = await TestCloud.start();
  const host = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
  const site = await FakeSite.start();
  const browser = await launchBrowser();
  try {
    const app = await browser.newPage({ viewport: { width: 412, height: 900 } });
    await app.addInitScript(watchTasks);
    await app.goto(host.address);
    await searchFieldOf(app).fill(site.page("/curious", curiousPage));
    await app.keyboard.press("Enter");

    const loadTimes = () =>
      site.requests
        .filter((request) => request.startsWith("/loaded?"))
        .map((request) => Number(request.slice("/loaded?".length)));
    const nextLoads = async () => {
      // The next load may have begun before the round.
      const start = loadTimes().length + 1;
      while (loadTimes().length < start + LOADS_A_ROUND) await app.waitForTimeout(100);
      return loadTimes().slice(start, start + LOADS_A_ROUND);
    };
    const times = { closed: [] as number[], open: [] as number[] };
    const tasks: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      times.closed.push(...(await nextLoads()));
      await app.getByRole("button", { name: /^This site read/ }).click();
      await app.getByRole("button", { name: "Open overview" }).click();
      await app.waitForTimeout(OPENING_MS);
      await app.evaluate(() => (globalThis as unknown as Watched).longTasks.splice(0));
      times.open.push(...(await nextLoads()));
      tasks.push(...(await app.evaluate(() => (globalThis as unknown as Watched).longTasks)));
      await app.getByRole("button", { name: "Back" }).click();
    }
    const [closed, open] = [percentile(times.closed, 0.5), percentile(times.open, 0.5)];
    return [
      { what: "the longest task over 50 ms", value: Math.max(0, ...tasks), unit: "ms", goal: { atMost: 50 } },
      { what: "loading a page without the overview", value: closed, unit: "ms" },
      { what: "with it, beside that", value: open / closed, unit: "×", goal: { atMost: 1.1 } },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    await site.stop();
    await cloud.dispose();
  }
}

interface Watched {
  /** In ms. The browser tells of those over 50. */
  longTasks: number[];
}

/** Runs in the app's page before it starts. */
function watchTasks(): void {
  const watched = globalThis as unknown as Watched;
  watched.longTasks = [];
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) watched.longTasks.push(duration);
  }).observe({ type: "longtask" });
}
