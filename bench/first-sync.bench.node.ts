/**
 * How long it takes until a new device has 20,000 bookmarks, beside the bare transfer and the same rows written by plain
 * SQLite; and how long settings wait for the database meanwhile.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { request } from "undici";
import { AppHost } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { BackendClient } from "../src/backend/backend-client.ts";
import { AppDatabase } from "../src/data/app-database.ts";
import { openAppDatabaseConnection } from "../src/data/database-connection.ts";
import { openDatabaseFile } from "../src/data/database-file.node.ts";
import { createPagePlatform } from "../src/platform/page-platform.ts";
import { BookmarkSyncService } from "../src/sync/bookmark-sync-service.ts";
import { ValueNotifier } from "../src/toolkit/change-notifier.ts";
import { systemClock } from "../src/toolkit/clock.ts";
import { connectAsPage } from "./connect-as-page.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const PAGES = 20;
const PAGE_ROWS = 1000;
const ACCOUNTS = 5;
const PAUSE_MS = 2;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  // Made beforehand, so that building the JSON does not count as transfer time.
  const pages = Array.from({ length: PAGES }, (_, page) => pageOf(page));
  /** When each page was asked for. */
  const asked: number[] = [];
  // Any path gets a page: page 0 without a cursor, otherwise the one whose number the cursor is.
  const server = createServer(({ url }, response) => {
    asked.push(performance.now());
    const page = Number(new URL(url!, "http://bench").searchParams.get("cursor") ?? 0);
    response.setHeader("Content-Type", "application/json");
    response.end(pages[page]);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const baseUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const host = await AppHost.start({ NIMBREL_CLOUD: "off" });
  try {
    const platform = createPagePlatform(await connectAsPage(host.address), host.address);
    const client = new BackendClient({
      http: platform.http,
      endpoint: { environment: "test", baseUri },
      clock: systemClock,
    });
    const database = new AppDatabase(openAppDatabaseConnection(platform));
    await database.setSetting("theme_mode", "dark");

    const bare: number[] = [];
    const app: number[] = [];
    const growth: number[] = [];
    const reads = { before: [] as number[], meanwhile: [] as number[] };
    // A promise cannot be asked whether it has ended, so a flag tells the loop. It is looked at
    // between reads, so the last read may finish after the end.
    const readUntil = async (end: Promise<unknown>, times: number[]) => {
      let hasEnded = false;
      void end.then(() => {
        hasEnded = true;
      });
      while (!hasEnded) {
        times.push(await timed(() => database.getSetting("theme_mode")));
        await setTimeout(PAUSE_MS);
      }
    };
    // Each round takes an account that has not synced yet, so that all the pages have to come
    // again.
    for (let account = 1n; account <= ACCOUNTS; account++) {
      const user = { id: account, displayName: "", avatarUrl: "", signInLabel: "" };
      const service = new BookmarkSyncService({ client, currentUser: new ValueNotifier(user) }, database);
      // Every round gets a file of its own: the ids repeat, and the plain copy has to begin with
      // an empty table too.
      bare.push(await timed(() => copyPlainly(baseUri, path.join(host.dataFolder, `bare-${account}.sqlite`))));
      // The plain copy has asked the same server, and its requests must not be taken for those of
      // the sync.
      asked.length = 0;
      await readUntil(setTimeout(300), reads.before);
      // Started but not awaited, so that the settings are read while it runs. Its time is taken
      // inside and does not include the last pause of the reads.
      const synced = timed(() => service.sync(account));
      await readUntil(synced, reads.meanwhile);
      app.push(await synced);
      // Six requests span five pages on either side: requests 14 to 19 against 1 to 6, if the sync
      // asks once a page. The very first is left out. With 200 ms early and 240 ms late the result
      // is 1.2, the most that the goal allows.
      growth.push(timeOf(asked.slice(-6)) / timeOf(asked.slice(1, 7)));
      // Otherwise the next account would sync into a fuller table than this one.
      await database.clearAccountBookmarks(account);
    }
    return [
      { what: "20,000 bookmarks", value: percentile(app, 0.5), unit: "ms" },
      {
        what: "beside bare transfer and SQLite",
        value: percentile(app, 0.5) / percentile(bare, 0.5),
        unit: "× the time",
        goal: { atMost: 5 },
      },
      {
        what: "the last pages beside the first",
        value: percentile(growth, 0.5),
        unit: "× the time",
        goal: { atMost: 1.2 },
      },
      { what: "a setting before, 95 % within", value: percentile(reads.before, 0.95), unit: "ms" },
      { what: "and meanwhile", value: percentile(reads.meanwhile, 0.95), unit: "ms", goal: { atMost: 10 } },
    ];
  } finally {
    await host.dispose();
    server.closeAllConnections();
    server.close();
  }
}

/**
 * The cursor names the next page: page 0 answers with "1", and page 19 with "20" and no more to
 * come. Item 7 of page 3 has the number 3007, which keeps ids, versions and sort unique over all
 * the pages.
 */
function pageOf(page: number): string {
  const items = Array.from({ length: PAGE_ROWS }, (_, i) => {
    const number = page * PAGE_ROWS + i;
    return {
      id: `0b9c4a10-51f0-4c8e-9a77-${String(number).padStart(12, "0")}`,
      version: 1772353800100 + number,
      title: `News of the day, part ${number}`,
      url: `https://a.example/some/path/${number}?sort=newest`,
      is_folder: false,
      sort: number,
      parent_id: "",
      created_at: "2026-03-01T08:00:00.000Z",
      updated_at: "2026-03-01T08:30:00.000Z",
    };
  });
  return JSON.stringify({ cursor: String(page + 1), has_more: page + 1 < PAGES, items });
}

const timeOf = (moments: readonly number[]) => moments.at(-1)! - moments[0]!;

/** The same pages in the same table, each in one transaction, with nothing around it. */
async function copyPlainly(baseUri: string, file: string): Promise<void> {
  const database = openDatabaseFile(file, path.dirname(file));
  // The owner is 1 whichever account the round is for, as the file holds just this one copy.
  const insert = database.prepare(
    `INSERT INTO bookmarks (uuid, owner, sort, url, title, created_at, updated_at, dirty, synced, server_id, server_updated_at)
     VALUES (?, 1, ?, ?, ?, ?, ?, 0, 1, ?, ?)`,
  );
  for (let page = 0; page < PAGES; page++) {
    const { body } = await request(`${baseUri}/api/v1/sync/bookmarks/changes?cursor=${page}`);
    const { items } = (await body.json()) as { items: Record<string, string & number>[] };
    database.exec("BEGIN");
    for (const { id, sort, url, title, created_at, updated_at, version } of items) {
      // From text to whole seconds: the half hour between the two becomes 1800.
      const times = [created_at, updated_at].map((time) => Math.trunc(Date.parse(time!) / 1000));
      insert.run(id!, sort!, url!, title!, times[0]!, times[1]!, id!, version!);
    }
    database.exec("COMMIT");
  }
  database.close();
}
