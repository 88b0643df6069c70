/*
 * Runs the bookmark table against a real SQLite file in a temporary folder, with a fake clock in
 * place of the system time. Most tests play one device: they change bookmarks locally, send the
 * dirty rows through a two-step push, and feed back pages of server changes with a cursor.
 * Snapshots tie the two push steps together, so a change made between them must leave its row
 * dirty. Owner 0 stands for the guest, and several tests put the same address under two owners to
 * show that they stay apart. The last test needs no database and checks the derived title and the
 * time parser.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { Bookmark, type BookmarkChange, bookmarkChangeRow, bookmarkPushDigest, parseServerTime } from "./bookmark.ts";
import { BookmarksTable } from "./bookmarks-table.node.ts";
import type { BookmarkSnapshot } from "./database-calls.ts";
import { openDatabaseFile } from "./database-file.node.ts";
import { readSetting } from "./settings-table.node.ts";
import { SqlConnection } from "./sql-connection.node.ts";
import { toStoredTime } from "./stored-time.ts";

const me = 42n;
/**
 * Lies far above 2^53, where a number can hold just multiples of 1024. Were it turned into a
 * number on the way, this value would be rounded, and the version one above or below could no
 * longer be told from it.
 */
const version = 7212345678901234567n;

/**
 * Gives each test its own file, so rows and cursors never leak from one to another. The file is
 * closed before its folder is removed.
 */
function openBookmarks(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), "nimbrel-test-"));
  const file = openDatabaseFile(join(folder, "nimbrel.sqlite"), folder);
  t.after(() => {
    file.close();
    rmSync(folder, { recursive: true });
  });
  const sql = new SqlConnection(file, () => {});
  // The .999 shows that times are stored in whole seconds: a bookmark added now is expected to
  // read back as 00:00:00.000.
  const clock = new FakeClock("2027-01-01T00:00:00.999Z");
  const bookmarks = new BookmarksTable(sql, clock);
  // This is a toggle: a second call with the same address and owner removes the bookmark again.
  const add = (url: string, owner = me) => bookmarks.toggle(url, "", owner, true);
  const list = (owner = me) => bookmarks.list(owner).map(Bookmark.fromRow);
  /** Sends what is dirty; `meanwhile` happens while the request is on its way. */
  async function push(meanwhile: () => Promise<unknown> = async () => {}) {
    const dirty = (await bookmarks.dirty(me)).map(Bookmark.fromRow);
    // The rows returned here are what counts as sent. Their snapshots acknowledge the push, so
    // they must be taken from this result and not read again after `meanwhile`, which would
    // acknowledge changes that were never sent.
    const sent = (await bookmarks.prepareForPush(dirty.map(snapshotOf))).map(Bookmark.fromRow);
    await meanwhile();
    await bookmarks.acknowledgePushed(sent.map(snapshotOf));
    return sent;
  }
  const applyChanges = (owner: bigint, changes: BookmarkChange[], cursor: string) =>
    bookmarks.applyChanges(owner, changes.map(bookmarkChangeRow), cursor);
  return { bookmarks, sql, add, list, push, applyChanges };
}

/**
 * Builds the four values that identify a row's state. The time goes back to its stored form and
 * the revision to a bigint, since the table compares them with what is in the database.
 */
function snapshotOf(row: Bookmark): BookmarkSnapshot {
  return [row.id, toStoredTime(row.updatedAt), BigInt(row.localRev), row.deletedAt !== null];
}

/**
 * Makes a valid server change; `fields` is spread last, so it wins over the defaults. Both times
 * are whole seconds in milliseconds and therefore survive being stored.
 */
function changeOf(fields: Partial<BookmarkChange>): BookmarkChange {
  const content = { parentId: "", isFolder: false, sort: 1, url: "https://a.example/", title: "A" };
  return { serverId: "s1", version, deleted: false, createdAt: 1000, updatedAt: 2000, ...content, ...fields };
}

test("bookmarks are found by any part of them, in any case", async (t) => {
  const { bookmarks } = openBookmarks(t);
  for (const title of ["Österreich", "100% news", "1000 news", "News again", "NEWS"]) {
    await bookmarks.toggle(`https://${encodeURI(title)}.example/`, title, me, true);
  }
  const find = (text: string, limit = 9) => bookmarks.search(me, text, limit).map((row) => Bookmark.fromRow(row).title);
  // The percent sign must be taken literally. As a wildcard it would let "0% n" match "1000 news"
  // too.
  assert.deepEqual(find("0% n"), ["100% news"]);
  assert.deepEqual(find("öster"), ["Österreich"]);
  // Four of the five titles contain "news" in some case, so the result is 3 because of the limit.
  // An empty text matches everything and is cut the same way.
  assert.equal(find("news", 3).length, 3);
  assert.equal(find("", 3).length, 3);
  assert.deepEqual(bookmarks.search(1n, "news", 3), []);
});

test("a bookmark comes last, belongs to its owner and leaves a tombstone once the server knows it", async (t) => {
  const { bookmarks, sql, list, add, push } = openBookmarks(t);
  sql.all(
    "INSERT INTO bookmarks (uuid, owner, sort, is_folder, deleted_at, created_at, updated_at) VALUES " +
      "('a', 42, 3, 0, NULL, 0, 0), ('b', 42, 7, 1, NULL, 0, 0), ('c', 42, 9, 0, 5, 0, 0)",
  );
  const url = "https://a.example/";
  assert.equal(await add(url), "added");
  assert.equal(await add(url, 0n), "added");
  // The new place is one above the highest among the owner's remaining rows: 7 + 1 = 8. The folder
  // `b` counts, while the deleted `c` with its 9 doesn't. The guest has no rows yet and starts at
  // 1.
  assert.deepEqual([list()[0]!.sort, list(0n)[0]!.sort], [8, 1]);
  assert.equal(list()[0]!.createdAt, Date.parse("2027-01-01T00:00:00Z"));
  assert.equal(await bookmarks.toggle("about:blank", "", me, false), "unchanged");

  // Without this push the server wouldn't know the bookmark, and the removal below would have no
  // tombstone to leave.
  await push();
  assert.equal(await add(url), "removed");
  assert.equal(bookmarks.isBookmarked(url, me), false);
  const [tombstone] = (await bookmarks.dirty(me)).map(Bookmark.fromRow);
  assert.deepEqual([tombstone!.url, tombstone!.localRev, tombstone!.deletedAt !== null], [url, 1, true]);
  // The tombstone is still dirty, yet it isn't counted as pending.
  assert.equal(await bookmarks.pendingCount(me), 0);
  await push();
  assert.deepEqual(await bookmarks.dirty(me), []);
  assert.equal(bookmarks.isBookmarked(url, 0n), true);
});

test("an edit is trimmed, checked and never takes another bookmark's address", async (t) => {
  const { bookmarks, add, list, sql } = openBookmarks(t);
  await add("https://a.example/");
  await add("https://b.example/");
  const a = list().find((row) => row.url === "https://a.example/")!;
  const cases: [title: string, url: string, isWebPage: boolean, result: string][] = [
    ["x", "https://b.example/ ", true, "duplicate"],
    ["x", "ftp://a.example/", false, "invalidUrl"],
    [" ", " https://a.example/ ", false, "ok"],
  ];
  for (const [title, url, isWebPage, result] of cases) {
    assert.equal(await bookmarks.edit(a.id, title, url, isWebPage), result);
  }
  const edited = list().find((row) => row.id === a.id)!;
  // Revision 1 shows that just the third case was written; the two refused edits left the row
  // alone.
  assert.deepEqual([edited.title, edited.url, edited.localRev], ["https://a.example/", "https://a.example/", 1]);
  // Turns the bookmark into a folder behind the table's back: `edit` must not find folders, even
  // by a valid id.
  sql.write("bookmarks", "UPDATE bookmarks SET is_folder = 1 WHERE id = ?", a.id);
  assert.equal(await bookmarks.edit(a.id, "x", "https://a.example/", true), "missing");
});

test("what is changed while a push is on its way goes out with the next one", async (t) => {
  const { bookmarks, add, list, push } = openBookmarks(t);
  for (const name of ["a", "b", "c"]) await add(`https://${name}.example/`);
  const [a, b, c] = list();
  // The server may already have received the third bookmark when it is deleted, so its row has to
  // stay as a dirty tombstone instead of vanishing.
  await push(() => bookmarks.delete(c!.id));
  const sent = await push(async () => {
    await bookmarks.edit(a!.id, "new", a!.url, true);
    await bookmarks.delete(b!.id);
  });
  // The third bookmark was removed during the first push, so the second one sends its removal.
  assert.deepEqual(
    sent.map((row) => [row.serverId, row.deletedAt !== null]),
    [[c!.uuid, true]],
  );
  const left = (await bookmarks.dirty(me)).map(Bookmark.fromRow);
  assert.deepEqual(
    left.map((row) => [row.id, row.title, row.deletedAt !== null]),
    [
      [a!.id, "new", false],
      [b!.id, "", true],
    ],
  );
  // The digest describes what was last sent, not the row as it is now. The first push sent this
  // bookmark without a title, so its address stands in for the title here, and "new" doesn't
  // appear.
  assert.equal(left[0]!.pushedDigest, bookmarkPushDigest(false, "", a!.sort, a!.url, a!.url));
  // The snapshot was read before this edit, so it no longer fits.
  await bookmarks.edit(a!.id, "newer", a!.url, true);
  assert.deepEqual(await bookmarks.prepareForPush([snapshotOf(left[0]!)]), []);
});

test("the server's changes are stored with their cursor, exactly and once", async (t) => {
  const { bookmarks, add, list, push, sql, applyChanges } = openBookmarks(t);
  await applyChanges(me, [changeOf({})], "c1");
  const [row] = list();
  assert.deepEqual([row!.serverUpdatedAt, row!.dirty, row!.title, row!.createdAt], [version, false, "A", 1000]);
  // An older version must not overwrite the row, and a newer one does. The creation time stays at
  // 1000 even though the newer change says 9000.
  await applyChanges(me, [changeOf({ title: "old", version: version - 1n })], "c2");
  await applyChanges(me, [changeOf({ title: "new", version: version + 1n, createdAt: 9000 })], "c3");
  assert.deepEqual([list()[0]!.title, list()[0]!.createdAt], ["new", 1000]);

  // The same bookmark in another account; there it comes and goes within one page.
  const other = [changeOf({}), changeOf({ deleted: true, version: version + 1n }), changeOf({ version: version + 2n })];
  await applyChanges(7n, other, "c1");
  assert.deepEqual(
    list(7n).map((row) => row.uuid),
    ["s:7:s1"],
  );
  assert.equal(list().length, 1);

  // An edit made after a push outlives the server's echo of that push.
  await add("https://mine.example/");
  const [mine] = await push(async () => bookmarks.edit(list()[0]!.id, "edited", "https://mine.example/", true));
  const { parentId, sort, url, syncTitle, serverId } = mine!;
  // The echo carries exactly what was sent, including the title derived from the address. The row
  // takes over the server's version but keeps "edited" and stays dirty, so the edit still goes
  // out.
  await applyChanges(me, [changeOf({ serverId, parentId, sort, url, title: syncTitle })], "c4");
  const echoed = list().find((row) => row.id === mine!.id)!;
  assert.deepEqual([echoed.title, echoed.dirty, echoed.serverUpdatedAt], ["edited", true, version]);

  // The cast gets a null title past the type check so that storing it fails. The valid "s2" before
  // it must be undone as well: there are still two bookmarks, and the cursor stays at "c4", so the
  // page can be fetched again.
  const broken = changeOf({ serverId: "s3", title: null as never });
  await assert.rejects(applyChanges(me, [changeOf({ serverId: "s2" }), broken], "c5"));
  assert.equal(list().length, 2);
  assert.equal(readSetting(sql, "bookmark_sync_since_42"), "c4");
});

test("what only this device had in a deleted folder moves to the top", async (t) => {
  const { add, list, sql, applyChanges } = openBookmarks(t);
  const folder = changeOf({ serverId: "f", isFolder: true, url: "" });
  await applyChanges(me, [folder, changeOf({ parentId: "f" })], "c1");
  await add("https://mine.example/");
  // Puts the unsynced bookmark into the folder and clears its dirty flag. If the flag is set
  // afterwards, it was the move to the top that set it.
  sql.write("bookmarks", "UPDATE bookmarks SET parent_id = 'f', dirty = 0 WHERE synced = 0");
  await applyChanges(me, [{ ...folder, deleted: true, version: version + 1n }], "c2");
  const places = new Map(list().map((row) => [row.url, [row.parentId, row.dirty]]));
  assert.deepEqual(places.get("https://a.example/"), ["f", false]);
  assert.deepEqual(places.get("https://mine.example/"), ["", true]);
});

test("signing in adopts the guest's bookmarks, and forgetting an account leaves the guest's", async (t) => {
  const { bookmarks, add, list, push, sql, applyChanges } = openBookmarks(t);
  await add("https://a.example/", 0n);
  await bookmarks.adoptAnonymous(me);
  assert.equal((await push()).length, 1);
  // A page without changes still brings a cursor, which gives `clearAccount` something to remove.
  await applyChanges(me, [], "c1");
  await add("https://a.example/", 0n);
  // Clearing owner 0 must do nothing: the guest's bookmark is still there at the end.
  await bookmarks.clearAccount(0n);
  await bookmarks.clearAccount(me);
  assert.deepEqual([list().length, list(0n).length], [0, 1]);
  assert.equal(readSetting(sql, "bookmark_sync_since_42"), null);
});

test("titles are cut between characters, and odd times count as none", () => {
  const row = { title: "🦊".repeat(1500), url: "u", uuid: "i" };
  // The getter is taken from the prototype so that it can run on a plain object with just the
  // three fields it needs.
  const titleOf = Object.getOwnPropertyDescriptor(Bookmark.prototype, "syncTitle")!.get!;
  // Each fox takes two UTF-16 units. The 1500 make 3000 units and the 1024 that remain make 2048,
  // with no pair split in half.
  assert.equal(titleOf.call(row), "🦊".repeat(1024));
  assert.equal(titleOf.call({ ...row, title: "", url: "" }), "i");
  assert.deepEqual(["2026-01-02T03:04:05+02:00", "soon", 7, null].map(parseServerTime), [
    Date.parse("2026-01-02T01:04:05Z"),
    0,
    0,
    0,
  ]);
});
