/**
 * A plugin of 10,000 files, from the app's start until it lies in its folder, beside `unzip` with the same archive; then
 * the next start, which finds it there. The thread that asks for it is the page's in the app: it must stay free.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { BrandPack } from "../src/brand/brand-pack.ts";
import { readCrx3 } from "../src/extensions/packages/crx-package.node.ts";
import { anchorOf, newPluginKeys, packTestPlugin } from "../src/extensions/packages/test-plugins.node.ts";
import { installBrandPlugins } from "../src/extensions/plugins/install-brand-plugins.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const ROUNDS = 7;
const FILES = 10_000;

export default async function bench(): Promise<Measure[]> {
  const folder = await mkdtemp(path.join(os.tmpdir(), "nimbrel-bench-"));
  // The worker beside this bench runs under this name and takes its packages from the app folder's
  // "shipped".
  const workers = new NodeBackgroundWorkers({ "brand-plugins": new URL("./plugins.worker.ts", import.meta.url) });
  const keys = newPluginKeys();
  const { crxId, crx, ticket } = packTestPlugin(keys, "1", scripts(FILES - 1));
  const archive = path.join(folder, "plugin.zip");
  // The archive is cut out of the package itself, so `unzip` unpacks the very same files.
  await writeFile(archive, readCrx3(crx).archive);
  const { publicKey } = anchorOf(keys);
  const trust = { keyId: "bench", publicKey, environmentNames: new Set(["production"]), revoked: false };
  // Has to happen before the first start: the pack isn't handed to installBrandPlugins, yet it
  // names the plugin and the key just made.
  BrandPack.install(new BrandPack({ plugins: [{ id: "bench", crxId, environment: null }], pluginTrust: [trust] }));
  const engine = {
    // Stands in for the browser engine and reports the plugin as present in a folder named after
    // its id.
    scanExtensions: async () => JSON.stringify([{ id: crxId, dir: crxId, retired: false }]),
    clearExtensionStorage: async () => true,
  };
  // An installation that ends without trust throws, so it can't pass for a quick one.
  const start = (app: string) =>
    timed(async () => {
      const { trustedIds } = await installBrandPlugins(workers, engine, app);
      if (trustedIds.length !== 1) throw new Error("the plugin isn't trusted");
    });

  const times = { first: [] as number[], next: [] as number[], unzip: [] as number[] };
  let longestTask = 0;
  try {
    for (let round = 0; round < ROUNDS; round++) {
      // A new folder for each round makes the first start install from nothing; the next start
      // gets the same folder and finds the plugin there.
      const app = path.join(folder, `app-${round}`);
      await mkdir(path.join(app, "shipped"), { recursive: true });
      await writeFile(path.join(app, "shipped", "bench.crx"), crx);
      await writeFile(path.join(app, "shipped", "bench.ticket.json"), ticket);
      // Watches this thread during both starts. It is off again before `unzip`, whose synchronous
      // call blocks the thread and would spoil the figure.
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      times.first.push(await start(app));
      times.next.push(await start(app));
      delay.disable();
      // The histogram counts in nanoseconds: a maximum of 12,000,000 becomes 12 ms. The worst of
      // all rounds is kept, not a median.
      longestTask = Math.max(longestTask, delay.max / 1e6);
      const unzip = async () => execFileSync("unzip", ["-q", archive, "-d", path.join(app, "unzip")]);
      times.unzip.push(await timed(unzip));
    }
  } finally {
    // The workers end first, so that none still uses the folder when it is removed.
    await workers.stopAll();
    await rm(folder, { recursive: true });
  }
  const first = percentile(times.first, 0.5);
  const next = percentile(times.next, 0.5);
  const unzip = percentile(times.unzip, 0.5);
  return [
    { what: "installed at the first start", value: first, unit: "ms" },
    { what: "unzip", value: unzip, unit: "ms" },
    { what: "the first beside the second", value: first / unzip, unit: "×", goal: { atMost: 2 } },
    { what: "the next start beside the first", value: next / first, unit: "×", goal: { atMost: 0.5 } },
    { what: "longest task of the page meanwhile", value: longestTask, unit: "ms", goal: { atMost: 50 } },
  ];
}

/**
 * Spreads the files over 100 folders, with contents from 3 to 998 characters. File 250 becomes
 * "folder-50/250.js" with 50 repeats, 253 characters in all.
 */
function scripts(count: number): Readonly<Record<string, string>> {
  const names = Array.from({ length: count }, (_, i) => [`folder-${i % 100}/${i}.js`, `// ${"text ".repeat(i % 200)}`]);
  return Object.fromEntries(names);
}
