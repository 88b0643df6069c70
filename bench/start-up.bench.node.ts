/**
 * From the reload of the app's page to a page that can be used, with what each step of start-up takes of it. Its
 * peer is what can't be avoided: loading the page with its script, and starting a database worker.
 *
 * Then the same with as many unsent reports as the disk ever holds, beside none: nobody may feel them.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Page } from "@playwright/test";
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import type { DatabaseOptions, SettingsCalls } from "../src/data/database-calls.ts";
import { dataWorkers } from "../src/data/workers.node.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import { remoteService } from "../src/platform/remote-service.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const ROUNDS = 20;
const WARM_UP = 3;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const host = await AppHost.start();
  const browser = await launchBrowser();
  try {
    const page = await browser.newPage({ viewport: { width: 412, height: 900 } });
    await page.addInitScript(noteWhenUsable);
    const times = new Map<string, number[]>();
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      await page.goto(host.address);
      const measured = [...(await stepsOf(page)), [WORKER, await timed(() => startDatabase(folder))] as const];
      if (round < WARM_UP) continue;
      for (const [what, ms] of measured) times.set(what, [...(times.get(what) ?? []), ms]);
    }
    const median = (what: string) => percentile(times.get(what)!, 0.5);
    return [
      ...[...times.keys()].map((what) => ({ what, value: median(what), unit: "ms" })),
      {
        what: "beside page and worker alone",
        value: median(USABLE) / (median(LOADED) + median(WORKER)),
        unit: "×",
        goal: { atMost: 4 },
      },
      {
        what: "with 2 MB of reports beside none",
        value: await costOfReports(page),
        unit: "×",
        goal: { atMost: 1.05 },
      },
    ];
  } finally {
    await browser.close();
    await host.dispose();
    await rm(folder, { recursive: true });
  }
}

const LOADED = "page and script loaded";
const USABLE = "from reload to a usable page";
const WORKER = "a database worker alone";

async function startDatabase(folder: string): Promise<void> {
  const options: DatabaseOptions = { path: path.join(folder, "data.sqlite"), temporaryDirectory: folder };
  const worker = await new NodeBackgroundWorkers(dataWorkers).start("database", options);
  await remoteService<SettingsCalls>(worker.messenger, "settings").get("onboarding_done");
  void worker.stop();
}

/** How much longer it takes to a usable page when thousands of events wait for a server that is away. */
async function costOfReports(page: Page): Promise<number> {
  const cloud = await TestCloud.start();
  cloud.fail("/reports/api/eventTracking/batchReport.json", { status: 503 });
  const hosts = [
    await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder }),
    await AppHost.start({ NIMBREL_CLOUD: cloud.place.folder }),
  ];
  try {
    const documents = path.join(hosts[0]!.dataFolder, "documents");
    await mkdir(documents, { recursive: true });
    const lines = Array.from({ length: 2_000 }, (_, i) =>
      JSON.stringify({ event: "navigation", event_id: `e${i}`, payload: { text: "x".repeat(980) } }),
    );
    await writeFile(path.join(documents, "vexel_events_cache.jsonl"), `${lines.join("\n")}\n`);
    const times = hosts.map((): number[] => []);
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      // They take turns at being first.
      for (const i of round % 2 ? [0, 1] : [1, 0]) {
        await page.goto(hosts[i]!.address);
        const usable = new Map(await stepsOf(page)).get(USABLE)!;
        // The library goes on after that, and must have ended before the next one starts.
        await page.waitForTimeout(500);
        if (round >= WARM_UP) times[i]!.push(usable);
      }
    }
    const [full, none] = times.map((values) => percentile(values, 0.5));
    return full! / none!;
  } finally {
    for (const host of hosts) await host.dispose();
    await cloud.dispose();
  }
}

/** Notes when the new-tab page stands there. Runs in the page. */
function noteWhenUsable(): void {
  const look = () => {
    if (document.querySelector("search input")) performance.mark("usable");
    else requestAnimationFrame(look);
  };
  look();
}

/** What took how long, in the order in which it happened. */
async function stepsOf(page: Page): Promise<[what: string, ms: number][]> {
  await page.waitForFunction(() => performance.getEntriesByName("usable").length > 0);
  const { steps, usable } = await page.evaluate(() => ({
    steps: performance
      .getEntriesByType("measure")
      .filter(({ name }) => name.startsWith("start-up: "))
      .map(({ name, startTime, duration }) => ({ name, startTime, duration })),
    usable: performance.getEntriesByName("usable")[0]!.startTime,
  }));
  const loaded = steps[0]!.startTime;
  const started = steps.at(-1)!.startTime + steps.at(-1)!.duration;
  return [
    [LOADED, loaded],
    ...steps.map(({ name, duration }): [string, number] => [name, duration]),
    ["first tab and drawing", usable - started],
    [USABLE, usable],
  ];
}
