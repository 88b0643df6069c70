/**
 * How quickly settings and suggestions come while the home page's sites are followed and settings are written:
 * at most half as long again as the statements alone, plus the way to the worker and back.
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
const SAMPLES = 400;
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
    const writer = systemClock.every(WRITE_EVERY_MS, () => void database.setSetting(...writeOf(writes++)));

    const settings = await compare(
      database,
      (index) => database.getSetting(`setting_${index % 7}`),
      (index) => statements.getSetting(`setting_${index % 7}`),
    );
    const searchOf = (index: number) => searches[index % searches.length]!;
    const suggestions = await compare(
      database,
      (index) => database.searchHistory(searchOf(index), 8).first(),
      (index) => statements.searchHistory(searchOf(index)),
    );
    writer.cancel();
    stopSites();
    return [...measuresOf("a setting", settings), ...measuresOf("suggestions", suggestions)];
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

interface Samples {
  readonly app: number[];
  /** The statement alone, on a copy of the file. */
  readonly statement: number[];
  /** How long it takes to ask the database's worker for nothing at all. */
  readonly call: number[];
}

/** They take turns, so that whatever else the machine does meets all of them. */
async function compare(
  database: AppDatabase,
  read: (index: number) => Promise<unknown>,
  runStatement: (index: number) => Promise<number>,
): Promise<Samples> {
  const samples: Samples = { app: [], statement: [], call: [] };
  for (let index = 0; index < SAMPLES; index++) {
    await setTimeout(PAUSE_MS);
    samples.app.push(await timed(() => read(index)));
    await setTimeout(PAUSE_MS);
    samples.statement.push(await runStatement(index));
    await setTimeout(PAUSE_MS);
    samples.call.push(await timed(() => database.updateHistoryTitle("", "")));
  }
  return samples;
}

function measuresOf(name: string, { app, statement, call }: Samples): Measure[] {
  return [0.5, 0.95].map((share) => ({
    what: `${name}, ${share * 100} % within`,
    value: percentile(app, share),
    unit: "ms",
    goal: { atMost: percentile(statement, share) * 1.5 + percentile(call, share) },
  }));
}
