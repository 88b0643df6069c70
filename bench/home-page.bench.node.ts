/**
 * The home page with all it has, beside that of an incognito tab, which has little: how long each takes to be there for
 * somebody who opens a tab. And how much the page still moves when it has shown everything twice.
 */
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost, searchFieldOf } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { type Measure, percentile } from "./measure.ts";
import { openTab, type Watched, watchPage } from "./opened-tab.ts";

const ROUNDS = 20;
const WARM_UP = 3;
/** Four large titles, each shown twice. */
const ALL_SHOWN_MS = 75_000;
const REST_MS = 5_000;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const cloud = await TestCloud.start();
  // Without short films, which need a player.
  cloud.fail("/feed/preview", { status: 404 });
  const host = await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder });
  const browser = await launchBrowser();
  try {
    const app = await browser.newPage({ viewport: { width: 412, height: 900 } });
    await app.addInitScript(watchPage);
    await app.goto(host.address);
    await searchFieldOf(app).waitFor();
    const times = { full: [] as number[], incognito: [] as number[] };
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      const full = await openTab(app, "Tabs", "New tab");
      const incognito = await openTab(app, "Incognito", "New incognito tab");
      if (round < WARM_UP) continue;
      times.full.push(full);
      times.incognito.push(incognito);
    }
    const [full, plain] = [percentile(times.full, 0.5), percentile(times.incognito, 0.5)];

    await openTab(app, "Tabs", "New tab");
    await app.waitForTimeout(ALL_SHOWN_MS);
    const frames = () => app.evaluate(() => (globalThis as unknown as Watched).frames);
    const before = await frames();
    await app.waitForTimeout(REST_MS);
    return [
      { what: "a new tab", value: full, unit: "ms", goal: { atMost: 100 } },
      { what: "an incognito tab", value: plain, unit: "ms" },
      { what: "the first beside the second", value: full / plain, unit: "×", goal: { atMost: 1.3 } },
      { what: "frames asked for at rest", value: (await frames()) - before, unit: "", goal: { atMost: 0 } },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    await cloud.dispose();
  }
}
