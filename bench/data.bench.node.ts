/**
 * How quickly settings and suggestions come while the home page's sites are followed and settings are written,
 * beside the same statements alone under the same writes: the way to the worker and back costs what it costs,
 * and the rest may take half as long again.
 */
import { copyFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { AppDatabase } from "../src/data/app-database.ts";
import { openAppDatabaseConnection } from "../src/data/database-connection.ts";
import { dataWorkers } from "../src/data/workers.node.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import { remoteService } from "../src/platform/remote-service.ts";
import { openTestPlatform } from "../src/platform/test-platform.node.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import type { StatementCalls } from "./data.worker.ts";
import { fillDatabase } from "./full-database.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const SAMPLES = 800;
const PAUSE_MS = 5;
const WRITE_EVERY_MS = 50;
/** Every so many writes change the sites of the home page. */
const SITE_CHANGES = 10;

const searches = ["e", "news", "article 77", "https", "nothing like this", "example/4"];

export default async function bench(): Promise<Measure[]> {
  const releases: (() => Promise<void>)[] = [];
  const platform = openTestPlatform({ after: (release) => releases.push(release) }, { workers: dataWorkers });
  const workers = new NodeBackgroundWorkers({ statements: new URL("./data.worker.ts", import.meta.url) });
  try {
    const { support, temporary: temporaryDirectory } = platform.directories;
    fillDatabase(platform.directories);
    const copy = path.join(support, "copy.sqlite");
    await copyFile(path.join(support, "nimbrel.sqlite"), copy);

    const worker = await workers.start("statements", { path: copy, temporaryDirectory });
    const statements = remoteService<StatementCalls>(worker.messenger, "statements");
    const database = new AppDatabase(openAppDatabaseConnection(platform));
    const stopSites = database.watchTableChanges().listen(() => {});
    let writes = 0;
    const writer = systemClock.every(WRITE_EVERY_MS, () => {
      const [key, value] = writeOf(writes++);
      void database.setSetting(key, value);
      void statements.setSetting(key, value);
    });
    const keyOf = (index: number) => `setting_${index % 7}`;
    const searchOf = (index: number) => searches[index % searches.length]!;
    // Neither does anything over there: what is left is the way there and back.
    const calls = [() => database.updateHistoryTitle("", ""), () => statements.doNothing()] as const;
    const settings = [
      (index: number) => database.getSetting(keyOf(index)),
      (index: number) => statements.getSetting(keyOf(index)),
    ] as const;
    const suggestions = [
      (index: number) => database.searchHistory(searchOf(index), 8).first(),
      (index: number) => statements.searchHistory(searchOf(index)),
    ] as const;
    const measures = [
      ...(await compare("a setting", settings, calls)),
      ...(await compare("suggestions", suggestions, calls)),
    ];
    writer.cancel();
    stopSites();
    return measures;
  } finally {
    await workers.stopAll();
    for (const release of releases) await release();
  }
}

/** What write number `index` stores. */
function writeOf(index: number): [key: string, value: string] {
  const site = { url: `https://pinned${index}.example/`, title: "Pinned" };
  return index % SITE_CHANGES === 0
    ? ["speed_dial_pinned", JSON.stringify([site])]
    : [`setting_${index % 7}`, `${index}`];
}

type Read = (index: number) => Promise<unknown>;

/** Of each pair the first goes to the app's worker and the second to the one with the bare statements. */
async function compare(name: string, reads: readonly [Read, Read], calls: readonly [Read, Read]): Promise<Measure[]> {
  const samples = { reads: [[], []] as [number[], number[]], calls: [] as number[] };
  for (let index = 0; index < SAMPLES; index++) {
    // They take turns, so that whatever else the machine does meets all of them. A thread that has just worked
    // answers faster: each gets a call, then a read.
    for (const side of [0, 1] as const) {
      await setTimeout(PAUSE_MS);
      samples.calls.push(await timed(() => calls[side](index)));
    }
    for (const side of [0, 1] as const) {
      await setTimeout(PAUSE_MS);
      samples.reads[side].push(await timed(() => reads[side](index)));
    }
  }
  const [app, alone] = samples.reads;
  const oneCall = percentile(samples.calls, 0.5);
  return [0.5, 0.95].map((share) => ({
    what: `${name}, ${share * 100} % within`,
    value: percentile(app, share),
    unit: "ms",
    goal: { atMost: (percentile(alone, share) - oneCall) * 1.5 + oneCall },
  }));
}
