/**
 * How quickly settings and suggestions come while the home page's sites are followed and settings are written,
 * beside the same statements alone under the same writes: the way to the worker and back costs what it costs,
 * and the rest may take half as long again.
 */
import { copyFile } from "node:fs/promises";
import path from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { setTimeout } from "node:timers/promises";
import { AppDatabase } from "../src/data/app-database.ts";
import { openAppDatabaseConnection } from "../src/data/database-connection.ts";
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import { NodeBackgroundWorkers } from "../src/platform/background-workers.node.ts";
import { remoteService } from "../src/platform/remote-service.ts";
import { openTestPlatform } from "../src/platform/test-platform.node.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import type { StatementCalls } from "./data.worker.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const VISITS = 100_000;
const BOOKMARKS = 10_000;
const SAMPLES = 1000;
const PAUSE_MS = 5;
const WRITE_EVERY_MS = 50;
/** Every so many writes change the sites of the home page. */
const SITE_CHANGES = 10;

const searches = ["e", "news", "article 77", "https", "nothing like this", "example/4"];

export default async function bench(): Promise<Measure[]> {
  const releases: (() => Promise<void>)[] = [];
  const platform = openTestPlatform({ after: (release) => releases.push(release) });
  const workers = new NodeBackgroundWorkers();
  try {
    const { support, temporary: temporaryDirectory } = platform.directories;
    const file = openDatabaseFile(path.join(support, "nimbrel.sqlite"), temporaryDirectory);
    fill(file);
    file.close();
    const copy = path.join(support, "copy.sqlite");
    await copyFile(path.join(support, "nimbrel.sqlite"), copy);

    const module = new URL("./data.worker.ts", import.meta.url);
    const worker = await workers.startModule("statements", module, { path: copy, temporaryDirectory });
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
    const measures = [
      ...(await compare("a setting", statements, {
        app: (index) => database.getSetting(keyOf(index)),
        alone: (index) => statements.getSetting(keyOf(index)),
      })),
      ...(await compare("suggestions", statements, {
        app: (index) => database.searchHistory(searchOf(index), 8).first(),
        alone: (index) => statements.searchHistory(searchOf(index)),
      })),
    ];
    writer.cancel();
    stopSites();
    return measures;
  } finally {
    await workers.stopAll();
    for (const release of releases) await release();
  }
}

function fill(database: DatabaseSync): void {
  database.exec("BEGIN");
  const visit = database.prepare(
    "INSERT INTO history_entries (url, title, last_visited_at, visit_count) VALUES (?, ?, ?, ?)",
  );
  for (let i = 0; i < VISITS; i++) {
    const url = `https://www.site${i % 5000}.example/articles/${i}?from=home`;
    const count = 1 + Math.floor(1000 / (1 + ((i * 31) % 1000)));
    visit.run(url, `Article ${i}: what people read in the news today`, 1_700_000_000 + ((i * 7919) % 1_000_000), count);
  }
  const bookmark = database.prepare(
    "INSERT INTO bookmarks (uuid, url, title, created_at, updated_at) VALUES (?, ?, ?, ?, ?)",
  );
  for (let i = 0; i < BOOKMARKS; i++) bookmark.run(`b${i}`, `https://site${i}.example/`, `Bookmark ${i}`, i, i);
  database.exec("COMMIT");
}

/** What write number `index` stores. */
function writeOf(index: number): [key: string, value: string] {
  const site = { url: `https://pinned${index}.example/`, title: "Pinned" };
  return index % SITE_CHANGES === 0
    ? ["speed_dial_pinned", JSON.stringify([site])]
    : [`setting_${index % 7}`, `${index}`];
}

type Read = (index: number) => Promise<unknown>;

/** The reads take turns, so that whatever else the machine does meets all of them. */
async function compare(
  name: string,
  statements: StatementCalls,
  reads: { app: Read; alone: Read },
): Promise<Measure[]> {
  const app: number[] = [];
  const alone: number[] = [];
  const calls: number[] = [];
  for (let index = 0; index < SAMPLES; index++) {
    await setTimeout(PAUSE_MS);
    app.push(await timed(() => reads.app(index)));
    await setTimeout(PAUSE_MS);
    alone.push(await timed(() => reads.alone(index)));
    await setTimeout(PAUSE_MS);
    calls.push(await timed(() => statements.doNothing()));
  }
  const oneCall = percentile(calls, 0.5);
  return [0.5, 0.95].map((share) => ({
    what: `${name}, ${share * 100} % within`,
    value: percentile(app, share),
    unit: "ms",
    goal: { atMost: (percentile(alone, share) - oneCall) * 1.5 + oneCall },
  }));
}
