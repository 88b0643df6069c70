/** A page that loads a lot, in a tab that is searched for media, beside the same page in one that isn't. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { servePages, TestEngine } from "../host/engine/test-engine.node.ts";
import { NodeFiles } from "../src/platform/files.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";
import { linkedMessengers } from "../src/platform/message-link.ts";
import { RecentMedia } from "../src/sniffer/recent-media.ts";
import { SnifferController } from "../src/sniffer/sniffer-controller.ts";
import { SnifferHost } from "../src/sniffer/sniffer-host.ts";
import { SnifferSettings } from "../src/sniffer/sniffer-settings.ts";
import type { BrowserTab } from "../src/tabs/browser-tab.ts";
import { EngineHost } from "../src/tabs/engine-host.ts";
import { NotedDatabase, noPictures } from "../src/tabs/fake-tab-storage.ts";
import { TabManager } from "../src/tabs/tab-manager.ts";
import { AppLifecycle } from "../src/toolkit/app-lifecycle.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const ROUNDS = 20;
const WARM_UP = 3;
const REQUESTS = 1000;
const ANSWER_BYTES = 20_000;

const script = `
  let next = 0;
  const work = async () => { while (next < ${REQUESTS}) await (await fetch("/data?" + next++)).json(); };
  Promise.all(Array.from({ length: 6 }, work)).then(() => { document.title = "done " + location.search; });`;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const answer = JSON.stringify({ items: ["a line of text that says something"], text: "x".repeat(ANSWER_BYTES) });
  const site = await servePages({
    "/": `<!doctype html><title>Page</title><script>${script}</script>`,
    "/data": (_, response) => response.writeHead(200, { "content-type": "application/json" }).end(answer),
  });
  const engine = await TestEngine.start();
  const http = new NodeHttpClient();
  try {
    const [app, native] = linkedMessengers();
    const finishers: (() => void | Promise<void>)[] = [];
    const frames = { isBehind: false, send() {}, listen: () => () => {} };
    const host = EngineHost.start(app);
    engine.engine.attach({ messenger: native, frames, languages: ["en"], onEnd: (finish) => finishers.push(finish) });

    const store = { files: new NodeFiles({ roots: [folder] }), clock: systemClock, lifecycle: new AppLifecycle() };
    const sniffer = new SnifferController({
      ...{ engine: host, http, clock: systemClock, reportMask: 3 },
      settings: await SnifferSettings.open(path.join(folder, "settings.json"), store),
      recent: await RecentMedia.open(path.join(folder, "recent.json"), store),
      host: new SnifferHost({ engine: host, settings: { meteredDownloadPrompt: false } }),
    });
    const tabs = new TabManager({ host, database: new NotedDatabase(), thumbnails: noPictures, clock: systemClock });
    sniffer.bindTabs(tabs);
    const searched = await tabs.newTab();
    const plain = await tabs.newTab();
    await plain.setRequestReportMask(0);

    const times = { searched: [] as number[], plain: [] as number[] };
    // In turns, so that whatever else the machine does meets both.
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      const url = `${site.origin}/?${round}`;
      for (const [name, tab] of [
        ["searched", searched],
        ["plain", plain],
      ] as const) {
        await host.showTab(tab);
        const time = await timed(() => loadAll(tab, url));
        if (round >= WARM_UP) times[name].push(time);
      }
    }
    for (const finish of finishers) await finish();
    const median = (values: number[]) => percentile(values, 0.5);
    return [
      { what: `${REQUESTS} requests with 20 MB of JSON`, value: median(times.searched), unit: "ms" },
      {
        what: "beside a tab that isn't searched for media",
        value: median(times.searched) / median(times.plain),
        unit: "×",
        goal: { atMost: 1.05 },
      },
    ];
  } finally {
    await engine.stop();
    await http.close();
    site.close();
    await rm(folder, { recursive: true, force: true });
  }
}

/** Settles when the page has got everything. */
async function loadAll(tab: BrowserTab, url: string): Promise<void> {
  const done = new Promise<void>((resolve) => {
    const stop = tab.state.subscribe(() => {
      if (tab.state.value.title !== `done ${new URL(url).search}`) return;
      stop();
      resolve();
    });
  });
  await tab.loadUrl(url);
  await done;
}
