/*
 * Checks that database files of the schema versions 1 to 4 are upgraded to the tables of a new
 * file without losing rows. Each test writes a file with plain SQL, stamps it with a version
 * number, closes it and then opens it through `openDatabaseFile`. The sample rows are chosen so
 * that each upgrade step has some rows to change and some lookalikes to leave alone. Comparing the
 * bytes of the file shows when nothing was written, both after a failed upgrade and on a second
 * start.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { openDatabaseFile } from "./database-file.node.ts";

const history =
  'CREATE TABLE IF NOT EXISTS "history_entries" ("id" INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT, ' +
  `"url" TEXT NOT NULL UNIQUE, "title" TEXT NOT NULL DEFAULT '', "last_visited_at" INTEGER NOT NULL, ` +
  `"visit_count" INTEGER NOT NULL DEFAULT 1); ` +
  "INSERT INTO history_entries (url, title, last_visited_at, visit_count) VALUES ('https://a.example/', 'A', 1700000000, 7);";
/**
 * The ids 3 and 9 leave gaps, so a copy that numbered the rows anew would be noticed.
 */
const firstBookmarks =
  'CREATE TABLE IF NOT EXISTS "bookmarks" ("id" INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT, ' +
  `"url" TEXT NOT NULL UNIQUE, "title" TEXT NOT NULL DEFAULT '', "created_at" INTEGER NOT NULL); ` +
  "INSERT INTO bookmarks VALUES (3, 'https://b.example/', 'B', 1600000000), (9, 'https://c.example/', '', 1600000001);";
/**
 * The last key merely contains the name of a sync cursor. The upgrade deletes keys that begin with
 * it, so this one must survive.
 */
const settings =
  'CREATE TABLE IF NOT EXISTS "settings_entries" ("key" TEXT NOT NULL, "value" TEXT NOT NULL, PRIMARY KEY ("key")); ' +
  "INSERT INTO settings_entries VALUES ('theme_mode', 'dark'), ('bookmark_sync_since_42', 'c1'), " +
  "('my_bookmark_sync_since_42', 'kept');";
/**
 * Of the four parent ids, two change: the guest's '0_' becomes empty and '0_f' becomes 'f'. 'u3'
 * has the same prefix but belongs to an account, and in 'u4' the prefix isn't at the start. The
 * parameter adds the columns that set version 4 apart from version 3.
 */
const bookmarksOf = (syncColumns: string) =>
  'CREATE TABLE IF NOT EXISTS "bookmarks" ("id" INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT, ' +
  `"uuid" TEXT NOT NULL UNIQUE, "owner" INTEGER NOT NULL DEFAULT 0, "parent_id" TEXT NOT NULL DEFAULT '', ` +
  '"is_folder" INTEGER NOT NULL DEFAULT 0 CHECK ("is_folder" IN (0, 1)), "sort" INTEGER NOT NULL DEFAULT 0, ' +
  `"url" TEXT NOT NULL DEFAULT '', "title" TEXT NOT NULL DEFAULT '', "created_at" INTEGER NOT NULL, ` +
  '"updated_at" INTEGER NOT NULL, "deleted_at" INTEGER NULL, ' +
  '"dirty" INTEGER NOT NULL DEFAULT 1 CHECK ("dirty" IN (0, 1)), ' +
  `"synced" INTEGER NOT NULL DEFAULT 0 CHECK ("synced" IN (0, 1))${syncColumns}); ` +
  "INSERT INTO bookmarks (uuid, owner, parent_id, url, created_at, updated_at, dirty, synced) VALUES " +
  "('u1', 0, '0_', 'https://b.example/', 1, 10, 1, 0), ('u2', 0, '0_f', '', 2, 20, 0, 1), " +
  "('u3', 42, '0_f', '', 3, 30, 0, 1), ('u4', 0, 'x0_', '', 4, 40, 1, 0);";
const syncColumns =
  `, "server_id" TEXT NOT NULL DEFAULT '', "server_updated_at" INTEGER NOT NULL DEFAULT 0, ` +
  `"pushed_digest" TEXT NOT NULL DEFAULT '', "local_rev" INTEGER NOT NULL DEFAULT 0`;

/** The statements that a new file of each version was made with. */
const versions: Record<number, string> = {
  1: history + firstBookmarks,
  2: history + firstBookmarks + settings,
  3: history + bookmarksOf("") + settings,
  4: history + bookmarksOf(syncColumns) + settings,
};

/**
 * Writes the file and returns a function that opens it, so a test can open it repeatedly or expect
 * a failure. `using` closes the writing connection on return, before that function can run.
 * Version 0 with no statements gives an empty file, which is opened as a new one.
 */
function makeFile(t: TestContext, version: number, statements: string) {
  const folder = mkdtempSync(join(tmpdir(), "nimbrel-test-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "nimbrel.sqlite");
  using file = new DatabaseSync(path);
  file.exec(`${statements} PRAGMA user_version = ${version};`);
  return { path, open: () => openDatabaseFile(path, folder) };
}

const contentOf = (file: DatabaseSync, sql: string) => file.prepare(sql).all();
/**
 * The table info includes the position, type and default of each column, so an upgraded table must
 * also have its columns in the same order as a new one.
 */
const schemaOf = (file: DatabaseSync) =>
  ["history_entries", "bookmarks", "settings_entries"].map((table) => contentOf(file, `PRAGMA table_info(${table})`));

for (const version of [1, 2, 3, 4]) {
  test(`a file of version ${version} gets today's tables and keeps its rows`, (t) => {
    const { path, open } = makeFile(t, version, versions[version]!);
    using file = open();
    assert.deepEqual(schemaOf(file), schemaOf(makeFile(t, 0, "").open()));
    assert.deepEqual(contentOf(file, "PRAGMA user_version"), [[5n]]);
    assert.deepEqual(contentOf(file, "SELECT * FROM history_entries"), [
      [1n, "https://a.example/", "A", 1700000000n, 7n],
    ]);
    // Version 1 had no settings, so its new table is empty. The later versions lose the account's
    // cursor and keep the other two keys.
    assert.deepEqual(
      contentOf(file, "SELECT key FROM settings_entries ORDER BY rowid"),
      version === 1 ? [] : [["theme_mode"], ["my_bookmark_sync_since_42"]],
    );
    if (version < 3) {
      // The first bookmarks knew just their creation time, which becomes the time of change too.
      // They belong to the guest and are dirty, as nothing has been sent yet.
      const columns = "id, url, title, created_at, updated_at, owner, parent_id, dirty, synced, local_rev";
      assert.deepEqual(contentOf(file, `SELECT ${columns} FROM bookmarks`), [
        [3n, "https://b.example/", "B", 1600000000n, 1600000000n, 0n, "", 1n, 0n, 0n],
        [9n, "https://c.example/", "", 1600000001n, 1600000001n, 0n, "", 1n, 0n, 0n],
      ]);
      const [[first], [second]] = contentOf(file, "SELECT uuid FROM bookmarks") as unknown as [[string], [string]];
      // Each uuid is 16 random bytes in hexadecimal, so 32 digits, and must be drawn anew for each
      // row because the column is unique.
      assert.match(`${first} ${second}`, /^[0-9a-f]{32} [0-9a-f]{32}$/);
      assert.notEqual(first, second);
    } else {
      // Coming from version 3, the synced rows 'u2' and 'u3' take their `updated_at` of 20 and 30
      // as the server's time. Version 4 already had that column, so its zeros stay.
      const known = version === 3 ? [20n, 30n] : [0n, 0n];
      assert.deepEqual(contentOf(file, "SELECT uuid, parent_id, server_updated_at FROM bookmarks"), [
        ["u1", "", 0n],
        ["u2", "f", known[0]],
        ["u3", "0_f", known[1]],
        ["u4", "x0_", 0n],
      ]);
    }
    // The connection has to be closed before the bytes are read. The second opening finds version
    // 5 and must write nothing.
    file.close();
    const before = readFileSync(path);
    open().close();
    assert.deepEqual(readFileSync(path), before);
  });
}

test("an upgrade that fails half-way changes nothing, and the next start repeats it", (t) => {
  // The second row has no time, which the new table doesn't allow: copying it fails after other steps have run.
  const statements = versions[1]!
    .replace('"created_at" INTEGER NOT NULL', '"created_at" INTEGER')
    .replace("1600000001", "NULL");
  const { path, open } = makeFile(t, 1, statements);
  const before = readFileSync(path);
  assert.throws(open, /NOT NULL constraint failed/);
  // By then the settings table and the temporary bookmarks table had been created; the rollback
  // takes back both, and the version stays 1.
  assert.deepEqual(readFileSync(path), before);
  using repair = new DatabaseSync(path);
  repair.exec("UPDATE bookmarks SET created_at = 5 WHERE created_at IS NULL");
  // Closed by hand, since `using` alone would hold this connection until the test ends, while the
  // upgrade below needs the file.
  repair.close();
  using file = open();
  assert.deepEqual(contentOf(file, "SELECT id, created_at FROM bookmarks"), [
    [3n, 1600000000n],
    [9n, 5n],
  ]);
});

test("a file of a later version is used as it is", (t) => {
  const { open } = makeFile(t, 6, versions[4]!);
  using file = open();
  assert.deepEqual(contentOf(file, "PRAGMA user_version"), [[5n]]);
  // No upgrade step applies to version 6, so the guest's '0_' stays, which the step for versions
  // below 5 would have emptied. Only the version number is rewritten.
  assert.deepEqual(contentOf(file, "SELECT parent_id FROM bookmarks WHERE uuid = 'u1'"), [["0_"]]);
});
