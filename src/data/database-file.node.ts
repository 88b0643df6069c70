import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";

const SCHEMA_VERSION = 5n;

const createHistory =
  'CREATE TABLE IF NOT EXISTS "history_entries" (' +
  '"id" INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT, ' +
  '"url" TEXT NOT NULL UNIQUE, ' +
  `"title" TEXT NOT NULL DEFAULT '', ` +
  '"last_visited_at" INTEGER NOT NULL, ' +
  '"visit_count" INTEGER NOT NULL DEFAULT 1);';

/** What version 4 added to the bookmarks. */
const syncColumns = [
  `"server_id" TEXT NOT NULL DEFAULT ''`,
  '"server_updated_at" INTEGER NOT NULL DEFAULT 0',
  `"pushed_digest" TEXT NOT NULL DEFAULT ''`,
  '"local_rev" INTEGER NOT NULL DEFAULT 0',
];

const createBookmarks = (name: string) =>
  `CREATE TABLE IF NOT EXISTS "${name}" (` +
  '"id" INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT, ' +
  '"uuid" TEXT NOT NULL UNIQUE, ' +
  '"owner" INTEGER NOT NULL DEFAULT 0, ' +
  `"parent_id" TEXT NOT NULL DEFAULT '', ` +
  '"is_folder" INTEGER NOT NULL DEFAULT 0 CHECK ("is_folder" IN (0, 1)), ' +
  '"sort" INTEGER NOT NULL DEFAULT 0, ' +
  `"url" TEXT NOT NULL DEFAULT '', ` +
  `"title" TEXT NOT NULL DEFAULT '', ` +
  '"created_at" INTEGER NOT NULL, ' +
  '"updated_at" INTEGER NOT NULL, ' +
  '"deleted_at" INTEGER NULL, ' +
  '"dirty" INTEGER NOT NULL DEFAULT 1 CHECK ("dirty" IN (0, 1)), ' +
  '"synced" INTEGER NOT NULL DEFAULT 0 CHECK ("synced" IN (0, 1)), ' +
  `${syncColumns.join(", ")});`;

const createSettings =
  'CREATE TABLE IF NOT EXISTS "settings_entries" (' +
  '"key" TEXT NOT NULL, "value" TEXT NOT NULL, PRIMARY KEY ("key"));';

/**
 * Opens the app's database and brings a file of an older version up to date. Rows come as arrays, integers
 * as bigints.
 *
 * A file that can't be opened or upgraded stays as it is: it holds what nobody can type in again.
 */
export function openDatabaseFile(path: string, temporaryDirectory: string): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true });
  mkdirSync(temporaryDirectory, { recursive: true });
  setTemporaryDirectory(temporaryDirectory);
  const database = new DatabaseSync(path, {
    enableForeignKeyConstraints: false,
    readBigInts: true,
    returnArrays: true,
    // The previous page's worker may still be finishing its writes.
    timeout: 10_000,
  });
  try {
    // Searches read the whole history: with the default of 2 MB most of it comes from the disk each time.
    database.exec("PRAGMA cache_size = -32768;");
    // Else what was deleted can still be read in the file.
    database.exec("PRAGMA secure_delete = ON;");
    if (readVersion(database) !== SCHEMA_VERSION) upgrade(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

/** SQLite keeps this for the whole process, and it must not change while databases are open. */
function setTemporaryDirectory(path: string): void {
  using memory = new DatabaseSync(":memory:");
  if (memory.prepare("PRAGMA temp_store_directory;").get() !== undefined) return;
  memory.exec(`PRAGMA temp_store_directory = '${path.replaceAll("'", "''")}';`);
}

function readVersion(database: DatabaseSync): bigint {
  const [version] = database.prepare("PRAGMA user_version;").get() as unknown as [bigint];
  return version;
}

/** All steps and the new version in one transaction: a half-done upgrade could never be finished. */
function upgrade(database: DatabaseSync): void {
  database.exec("BEGIN IMMEDIATE;");
  try {
    const version = readVersion(database);
    if (version === 0n) database.exec(createHistory + createBookmarks("bookmarks") + createSettings);
    else upgradeSchema(database, version);
    database.exec(`PRAGMA user_version = ${SCHEMA_VERSION};`);
    database.exec("COMMIT;");
  } catch (error) {
    if (database.isTransaction) database.exec("ROLLBACK;");
    throw error;
  }
}

function upgradeSchema(database: DatabaseSync, from: bigint): void {
  if (from < 2n) database.exec(createSettings);
  if (from < 3n) rebuildBookmarks(database);
  if (from === 3n) {
    for (const column of syncColumns) database.exec(`ALTER TABLE "bookmarks" ADD COLUMN ${column};`);
    database.exec("UPDATE bookmarks SET server_updated_at = updated_at WHERE synced = 1;");
  }
  if (from < 5n) {
    database.exec("UPDATE bookmarks SET parent_id = substr(parent_id, 3) WHERE owner = 0 AND parent_id GLOB '0_*';");
    // The accounts' places in the server's list of changes: without them the next sync reads all of it.
    database.exec(`DELETE FROM settings_entries WHERE "key" GLOB 'bookmark_sync_since_*';`);
  }
}

/** The first bookmarks had no more than an address and a title. */
function rebuildBookmarks(database: DatabaseSync): void {
  const attached = database
    .prepare("SELECT sql FROM sqlite_master WHERE tbl_name = 'bookmarks' AND type != 'table' AND sql IS NOT NULL;")
    .all() as unknown as [string][];
  database.exec(createBookmarks("tmp_for_copy_bookmarks"));
  database.exec(
    'INSERT INTO "tmp_for_copy_bookmarks" ("id", "uuid", "url", "title", "created_at", "updated_at") ' +
      'SELECT "id", lower(hex(randomblob(16))), "url", "title", "created_at", "created_at" FROM "bookmarks";',
  );
  database.exec('DROP TABLE "bookmarks";');
  // Else the renaming fails where a view names the table that is gone for a moment.
  database.exec("PRAGMA legacy_alter_table = 1;");
  database.exec('ALTER TABLE "tmp_for_copy_bookmarks" RENAME TO "bookmarks";');
  database.exec("PRAGMA legacy_alter_table = 0;");
  for (const [sql] of attached) database.exec(sql);
}
