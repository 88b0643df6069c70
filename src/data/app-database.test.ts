/*
 * Tests the database through `AppDatabase`, with its worker and a SQLite file in the support
 * directory of a test platform. Each test opens a platform of its own, so no stored data passes
 * from one to the next. Live queries are read once with `first` or step by step with `follow`.
 * Some tests go around the database and read or write the file itself, to check what is really on
 * the disk.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { createInterface } from "node:readline";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { setLocalPageOrigins } from "../addresses/page-kinds.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { AppDatabase } from "./app-database.ts";
import { bookmarkSyncCursorKey } from "./bookmark.ts";
import { openAppDatabaseConnection } from "./database-connection.ts";
import type { LiveQuery } from "./live-query.ts";
import { dataWorkers } from "./workers.node.ts";

function openDatabase(t: TestContext) {
  const platform = openTestPlatform(t, { workers: dataWorkers });
  const path = `${platform.directories.support}/nimbrel.sqlite`;
  return { platform, path, database: new AppDatabase(openAppDatabaseConnection(platform)) };
}

/** Follows a query; `next` answers each result once, in order. */
function follow<T>(t: TestContext, query: LiveQuery<T>) {
  // Results that arrive before anyone asks wait here, so that none is lost between two calls of
  // `next`.
  const results: T[] = [];
  let wake = () => {};
  t.after(
    query.listen((result) => {
      results.push(result);
      wake();
    }),
  );
  return async function next(): Promise<T> {
    // Only one `next` may wait at a time: a second one would replace `wake` and leave the first
    // waiting.
    while (results.length === 0) await new Promise<void>((resolve) => (wake = resolve));
    return results.shift()!;
  };
}

test("settings keep empty texts, letter case and the last of several writes", async (t) => {
  const { database } = openDatabase(t);
  assert.equal(await database.getSetting("session"), null);
  const long = "x".repeat(100_000);
  // Nobody awaits these writes, so the empty text is the last one only if their order is kept,
  // even behind a long value.
  for (const value of ["1", long, "2", ""]) void database.setSetting("session", value);
  await database.setSetting("Session", "3");
  assert.equal(await database.getSetting("session"), "");
  assert.equal(await database.getSetting("Session"), "3");
});

test("a visit keeps the known title, counts up and leaves out the app's own pages", async (t) => {
  const { database, path } = openDatabase(t);
  // Capitals, the escape and the fragment must come back as they were given.
  const url = "https://Example.com/a?b=%20#c";
  const read = async () => (await database.searchHistory("").first()).map((e) => [e.url, e.title, e.visitCount]);
  await database.recordVisit(url, "");
  assert.deepEqual(await read(), [[url, "", 1]]);
  await database.recordVisit(url, "Title");
  // An empty title counts as a visit but doesn't replace the known title; the update below changes
  // no count either.
  await database.recordVisit(url, "");
  await database.updateHistoryTitle(url, "");
  assert.deepEqual(await read(), [[url, "Title", 3]]);
  await database.updateHistoryTitle(url, "New title");
  setLocalPageOrigins(["http://127.0.0.1:8123/"]);
  // The origins aren't part of the database and would outlast this test.
  t.after(() => setLocalPageOrigins([]));
  for (const other of ["HTTP://example.com/", "about:blank", "http://127.0.0.1:8123/x"]) {
    await database.recordVisit(other, "x");
  }
  assert.deepEqual(await read(), [[url, "New title", 3]]);
  const [entry] = await database.searchHistory("").first();
  // Within a minute of now: a time stored in seconds would fail here.
  assert.ok(Math.abs(entry!.lastVisitedAt - Date.now()) < 60_000);
  assert.equal(await database.deleteHistoryEntry(entry!.id), 1);
  assert.equal(await database.clearHistory(), 0);
  // SQLite can leave deleted content in the free parts of its file, so an empty query result alone
  // wouldn't prove this.
  assert.equal(readFileSync(path).includes("Example.com"), false, "nobody can read it in the file");
});

test("a search takes its text literally", async (t) => {
  const { database } = openDatabase(t);
  // Each pair differs where a LIKE pattern has a special character: as a pattern, "50%" would find
  // "500 off" too.
  for (const title of ["50% off", "500 off", "a_b", "aXb", "C:\\dir", "C:/dir"]) {
    await database.recordVisit(`https://example.com/${encodeURIComponent(title)}`, title);
  }
  const cases: [text: string, titles: string[]][] = [
    ["50%", ["50% off"]],
    ["A_B", ["a_b"]],
    ["\\d", ["C:\\dir"]],
    ["x".repeat(60_000), []],
  ];
  // The text of 60,000 characters is longer than SQLite takes as a LIKE pattern by default; it
  // must find nothing instead of failing.
  for (const [text, titles] of cases) {
    const found = await database.searchHistory(text).first();
    assert.deepEqual(
      found.map((entry) => entry.title),
      titles,
    );
  }
  assert.equal((await database.searchHistory("off", 1).first()).length, 1);
});

test("live queries follow the writes that change them", async (t) => {
  const { database } = openDatabase(t);
  const url = "https://example.com/";
  const nextHistory = follow(t, database.searchHistory(""));
  const nextIsBookmarked = follow(t, database.watchIsBookmarked(url, 0n));
  const nextSites = follow(t, database.watchTableChanges());
  // The first results are taken before any write, so that each later one belongs to a change.
  assert.deepEqual(await nextHistory(), []);
  assert.equal(await nextIsBookmarked(), false);
  assert.deepEqual(await nextSites(), []);

  // This changes neither the history nor the sites: an extra result, still empty, would fail the
  // next checks.
  await database.setSetting("theme_mode", "dark");
  await database.recordVisit(url, "Example");
  assert.equal((await nextHistory())[0]!.title, "Example");
  assert.deepEqual(await nextSites(), [{ url, title: "Example", pinned: false }]);
  // The blanks are trimmed, so the pin takes the place of the visited site instead of adding a
  // second one.
  assert.equal(await database.pinSpeedDialSite(` ${url} `, "Mine"), "ok");
  assert.deepEqual(await nextSites(), [{ url, title: "Mine", pinned: true }]);

  assert.equal(await database.toggleBookmark(url, "Example", 0n), "added");
  assert.equal(await nextIsBookmarked(), true);
  assert.equal(await database.toggleBookmark(url, "Example", 0n), "removed");
  assert.equal(await nextIsBookmarked(), false);
  database.onHistoryCleared.install(async () => {
    // The history is cleared before this hook has ended.
    assert.deepEqual(await nextHistory(), []);
    throw new Error("left over");
  });
  // A failing hook reaches the caller although the history itself is already cleared.
  await assert.rejects(database.clearHistory(), /left over/);
});

test("a visited site is named by its front page or its host, not by what was visited there most", async (t) => {
  const { database } = openDatabase(t);
  const visits = ["https://shop.example/thanks", "https://www.bank.example/thanks", "https://shop.example/thanks"];
  for (const url of visits) await database.recordVisit(url, "Thank you");
  await database.recordVisit("https://shop.example/", "The Shop");
  const sites = await database.loadSpeedDial();
  assert.deepEqual(
    sites.map(({ title, url }) => [title, url]),
    [
      ["The Shop", "https://shop.example/thanks"],
      ["bank.example", "https://www.bank.example/thanks"],
    ],
  );
});

test("server versions beyond 2^53 come back unchanged", async (t) => {
  const { database } = openDatabase(t);
  const times = { createdAt: 1000, updatedAt: 2000 };
  // As a floating-point number this version would be rounded to a multiple of 1024, so it must
  // stay a bigint all the way.
  const change = { serverId: "s1", version: 7212345678901234567n, deleted: false, ...times };
  const content = { parentId: "", isFolder: false, sort: 1, url: "https://example.com/", title: "" };
  await database.applyBookmarkChanges(7n, [{ ...change, ...content }], "c1");
  assert.equal((await database.watchBookmarks(7n).first())[0]!.serverUpdatedAt, 7212345678901234567n);
  // The cursor is stored in the same transaction as the changes, and can be read like any setting.
  assert.equal(await database.getSetting(bookmarkSyncCursorKey(7n)), "c1");
});

test("a database that can't be opened stays as it is and says why", async (t) => {
  const platform = openTestPlatform(t, { workers: dataWorkers });
  const path = `${platform.directories.support}/nimbrel.sqlite`;
  writeFileSync(path, "this is no database, but perhaps somebody's last copy of one".repeat(100));
  // Opening doesn't throw; the failure comes with the calls, for settings and live queries alike.
  const database = new AppDatabase(openAppDatabaseConnection(platform));
  await assert.rejects(database.getSetting("theme_mode"), /not a database/);
  await assert.rejects(database.watchBookmarks(0n).first(), /not a database/);
  assert.match((await platform.files.readText(path)) ?? "", /^this is no database/);
});

test("what was acknowledged survives the sudden death of the process", async (t) => {
  const platform = openTestPlatform(t, { workers: dataWorkers });
  const program = `${platform.folder}/browse.mjs`;
  // The program lies in the platform's folder, where relative imports wouldn't find these modules.
  const path = (module: string) => JSON.stringify(import.meta.resolve(module));
  // It runs until it is killed. A number is printed only after its bookmark has settled, and its
  // setting was sent before that, so each printed number vouches for both.
  writeFileSync(
    program,
    `import { AppDatabase } from ${path("./app-database.ts")};
    import { openAppDatabaseConnection } from ${path("./database-connection.ts")};
    import { NodeBackgroundWorkers } from ${path("../platform/background-workers.node.ts")};
    import { dataWorkers } from ${path("./workers.node.ts")};
    const directories = ${JSON.stringify(platform.directories)};
    const database = new AppDatabase(openAppDatabaseConnection({ workers: new NodeBackgroundWorkers(dataWorkers), directories }));
    for (let i = 1; ; i++) {
      void database.setSetting("count", String(i));
      await database.toggleBookmark("https://example.com/" + i, "", 7n);
      console.log(i);
    }`,
  );
  const child = spawn(process.execPath, [program], { stdio: ["ignore", "pipe", "inherit"] });
  let acknowledged = 0;
  for await (const line of createInterface(child.stdout)) {
    acknowledged = Number(line);
    // The child may print more before the signal ends it; the loop reads on until the output
    // closes.
    if (acknowledged === 50) child.kill("SIGKILL");
  }
  assert.ok(acknowledged >= 50);
  const database = new AppDatabase(openAppDatabaseConnection(platform));
  // Writes that were finished but not yet printed may be there too, hence no exact count.
  assert.ok(Number(await database.getSetting("count")) >= acknowledged);
  assert.ok((await database.watchBookmarks(7n).first()).length >= acknowledged);
  using file = new DatabaseSync(`${platform.directories.support}/nimbrel.sqlite`);
  // The row is copied into a plain object because strict comparison also compares prototypes, and
  // rows of `node:sqlite` have none.
  assert.deepEqual({ ...file.prepare("PRAGMA integrity_check").get() }, { integrity_check: "ok" });
});
