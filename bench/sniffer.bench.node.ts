/** A page that loads a lot, in an app that searches it for media, beside the same app that couldn't open its sniffer. */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "@playwright/test";
import { AppHost, FakeSite, pageViewOf, searchFieldOf } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { type Measure, percentile } from "./measure.ts";

const ROUNDS = 40;
const WARM_UP = 3;
const REQUESTS = 1000;
const answer = JSON.stringify({ items: ["a line of text that says something"], text: "x".repeat(20_000) });

/** Loads everything whenever the page is tapped, and tells how long that took. */
const script = `
  onpointerdown = async () => {
    const start = performance.now();
    let next = 0;
    const work = async () => { while (next < ${REQUESTS}) await (await fetch("/data?" + next++)).json(); };
    await Promise.all(Array.from({ length: 6 }, work));
    fetch("/done?" + (performance.now() - start));
  };`;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const site = await FakeSite.start();
  let onDone = (_ms: number) => {};
  site.page("/data", (_, response) => response.writeHead(200, { "Content-Type": "application/json" }).end(answer));
  site.page("/done", ({ url }, response) => {
    response.end();
    onDone(Number(url!.split("?")[1]));
  });
  const address = site.page("/", `<!doctype html><title>Page</title><script>${script}</script>`);
  const browser = await launchBrowser();
  const hosts = [await AppHost.start(), await AppHost.start()];
  try {
    // A file in the place of its folder keeps the sniffer from opening.
    const support = path.join(hosts[1]!.dataFolder, "support");
    await mkdir(support, { recursive: true });
    await writeFile(path.join(support, "sniffer"), "");
    const open = async (host: AppHost): Promise<Page> => {
      const app = await browser.newPage({ viewport: { width: 412, height: 900 }, hasTouch: true });
      await app.goto(host.address);
      await searchFieldOf(app).fill(address);
      await app.keyboard.press("Enter");
      await app.getByRole("button", { name: "Address bar: 127.0.0.1" }).waitFor();
      return app;
    };
    const apps = [await open(hosts[0]!), await open(hosts[1]!)];
    const times: number[][] = [[], []];
    // In turns, and each as often first, so that whatever else the machine does meets both.
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      for (const which of round % 2 ? [0, 1] : [1, 0]) {
        const done = new Promise<number>((resolve) => {
          onDone = resolve;
        });
        await pageViewOf(apps[which]!).tap();
        const time = await done;
        if (round >= WARM_UP) times[which]!.push(time);
      }
    }
    const [searched, plain] = times.map((values) => percentile(values, 0.5)) as [number, number];
    return [
      { what: `${REQUESTS} requests with 20 MB of JSON`, value: searched, unit: "ms" },
      { what: "beside an app without a sniffer", value: searched / plain, unit: "×", goal: { atMost: 1.05 } },
    ];
  } finally {
    await browser.close();
    await Promise.all(hosts.map((host) => host.dispose()));
    await site.stop();
  }
}
