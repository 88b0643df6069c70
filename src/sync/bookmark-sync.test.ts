/*
 * Checks bookmark syncing from database to server and back: one or two test devices share a test
 * cloud, change bookmarks in their own databases and call `requestSync` by hand. `cloud.fail`
 * swaps, cuts or holds the cloud's answers for as many requests as its last argument says, and
 * without that argument until the next call. As `requestSync` never rejects, a failed sync shows
 * only in the log, in rows that are still dirty or in the requests that the cloud has counted.
 * Most tests therefore go through `openTwoDevices`, change something, sync in a fixed order and
 * then compare both devices.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import type { Bookmark } from "../data/bookmark.ts";
import { bookmarkSyncCursorKey } from "../data/bookmark.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { openSyncedDevice, type SyncedTestDevice } from "./test-devices.node.ts";

const changesPath = "/api/v1/sync/bookmarks/changes";
const batchPath = "/api/v1/sync/bookmarks/batch";
/**
 * Too large for a number: doubles are 1024 apart here, so a version that was read as one would be
 * rounded, and `version` and `version + 1n` would look the same.
 */
const version = 7212345678901234567n;

async function openTwoDevices(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const [phone, tablet] = [openSyncedDevice(t, cloud.place, "Phone"), openSyncedDevice(t, cloud.place, "Tablet")];
  const { username, password } = await phone.accounts.quickRegister();
  await tablet.accounts.signInWithPassword(username, password);
  /** First the phone, then the tablet, then the phone again. */
  const syncAll = async () => {
    // One after the other, since each device must find on the server what the one before has
    // pushed. The phone comes a second time to fetch what the tablet has sent.
    for (const { scheduler } of [phone, tablet, phone]) await scheduler.requestSync();
  };
  await syncAll();
  return { cloud, phone, tablet, username, password, syncAll };
}

/**
 * The name becomes title and host, so the same name on two devices means the same address. While
 * nobody is signed in the account is 0, and the row waits to be adopted.
 */
const add = (device: SyncedTestDevice, name: string) =>
  device.database.toggleBookmark(`https://${name}.example/`, name, device.scheduler.currentAccountId.value);

function list({ database, scheduler }: SyncedTestDevice): Promise<Bookmark[]> {
  return database.watchBookmarks(scheduler.currentAccountId.value).first();
}

const titles = async (device: SyncedTestDevice) => (await list(device)).map(({ title }) => title).sort();

/**
 * Looks the row up on the device that is to change it: `id` is the row's number in that device's
 * own database, while the server knows it by `serverId`.
 */
const find = async (device: SyncedTestDevice, title: string) =>
  (await list(device)).find((bookmark) => bookmark.title === title)!;

/** What the log has got since. */
function recordLines(t: TestContext): string[] {
  const lines: string[] = [];
  // The sink is shared by the whole process, so the previous one is put back after the test. Tests
  // call this after `openTwoDevices`, which keeps the lines of the setup out.
  const previous = setLineSink((line) => lines.push(line));
  t.after(() => void setLineSink(previous));
  return lines;
}

test("what is bookmarked, renamed and removed on one device is so on the other", async (t) => {
  const { phone, tablet, syncAll } = await openTwoDevices(t);
  for (const name of ["a", "b", "c"]) await add(phone, name);
  await syncAll();
  assert.deepEqual(await titles(tablet), ["a", "b", "c"]);
  const b = await find(tablet, "b");
  assert.deepEqual([b.sort, b.createdAt], [2, (await find(phone, "b")).createdAt]);

  await tablet.database.editBookmark(b.id, "new", b.url);
  await tablet.database.deleteBookmark((await find(tablet, "c")).id);
  await add(phone, "d");
  await tablet.scheduler.requestSync();
  await syncAll();
  for (const device of [phone, tablet]) {
    assert.deepEqual(await titles(device), ["a", "d", "new"]);
    // Nothing may be left to send, on the receiving side either: a pulled change that counted as a
    // local one would be pushed back to the server.
    assert.deepEqual(await device.database.dirtyBookmarks(device.scheduler.currentAccountId.value), []);
  }
});

test("folders and their order come as another device has made them, and their versions stay exact", async (t) => {
  const { cloud, phone } = await openTwoDevices(t);
  const row = { title: "Box", url: "", is_folder: true, parent_id: "", sort: 4, created_at: "2026-03-01T08:00:00Z" };
  // Put together by hand because `JSON.stringify` throws on a bigint. `slice(1)` drops the row's
  // opening brace, so its members continue the object begun here. The sort of the second item,
  // `1e0`, must still arrive as 1.
  const items = [
    `{"id":"box","version":${version},${JSON.stringify(row).slice(1)}`,
    `{"id":"in","version":${version + 1n},"title":"In the box","url":"https://in.example/","parent_id":"box","sort":1e0}`,
  ];
  cloud.fail(changesPath, { body: `{"cursor":"9","items":[${items}]}` }, 1);
  await phone.scheduler.requestSync();
  const [bookmark] = await list(phone);
  assert.deepEqual([bookmark!.parentId, bookmark!.sort, bookmark!.serverUpdatedAt], ["box", 1, version + 1n]);
  // This version is one lower than the stored one, so the page brings old news and its title must
  // not replace the newer row.
  cloud.fail(changesPath, { body: `{"cursor":"10","items":[{"id":"in","version":${version},"title":"old"}]}` }, 1);
  await phone.scheduler.requestSync();
  assert.deepEqual(await titles(phone), ["In the box"]);
});

test("when both have changed a bookmark, the server's wins as a whole", async (t) => {
  const { phone, tablet, syncAll } = await openTwoDevices(t);
  await add(phone, "a");
  await syncAll();
  const [mine, theirs] = [await find(phone, "a"), await find(tablet, "a")];
  await phone.database.editBookmark(mine.id, "phone's title", mine.url);
  await tablet.database.editBookmark(theirs.id, theirs.title, "https://tablet.example/");
  // The phone pushes its title first. The tablet then pulls before it pushes, and the server's row
  // replaces its own edit, address included: the two edits are not mixed into one row.
  await syncAll();
  const [bookmark] = await list(tablet);
  assert.deepEqual([bookmark!.title, bookmark!.url], ["phone's title", "https://a.example/"]);
});

test("what is changed while a request is on its way, or when its answer is lost, goes out with the next one", async (t) => {
  const { cloud, phone, tablet, syncAll } = await openTwoDevices(t);
  await add(phone, "a");
  await add(phone, "b");
  cloud.fail(batchPath, { cut: "answer" }, 1);
  await phone.scheduler.requestSync();
  // Rows are acknowledged only after the answer to the batch has come, so without it both remain
  // dirty.
  assert.equal((await phone.database.dirtyBookmarks(phone.scheduler.currentAccountId.value)).length, 2);

  const changed = Promise.withResolvers<void>();
  cloud.fail(batchPath, { until: changed.promise }, 1);
  const synced = phone.scheduler.requestSync();
  // The first batch was the one whose answer got lost. Once the second is counted, the rows have
  // left the phone while their answer is held back, and the changes below fall exactly in between.
  while (cloud.requests.filter((line) => line.includes("batch")).length < 2) await new Promise(setImmediate);
  const a = await find(phone, "a");
  await phone.database.editBookmark(a.id, "edited", a.url);
  await phone.database.deleteBookmark((await find(phone, "b")).id);
  // The sync now acknowledges the rows as they were sent. That must not mark the later edit and
  // deletion as pushed, or `syncAll` would have nothing to send for them.
  changed.resolve();
  await synced;
  await syncAll();
  assert.deepEqual([await titles(phone), await titles(tablet)], [["edited"], ["edited"]]);
});

test("signed out, an account's bookmarks wait out of sight; with the account they go", async (t) => {
  const { phone, tablet, syncAll, username, password } = await openTwoDevices(t);
  await add(phone, "mine");
  await phone.accounts.signOut();
  assert.deepEqual(await titles(phone), []);
  await add(phone, "guest's");
  // The new account takes over what was made under account 0, so "guest's" becomes its own, while
  // "mine" stays with the account that has signed out.
  const other = await phone.accounts.quickRegister();
  await phone.scheduler.requestSync();
  assert.deepEqual(await titles(phone), ["guest's"]);

  await phone.accounts.signInWithPassword(username, password);
  await syncAll();
  assert.deepEqual([await titles(phone), await titles(tablet)], [["mine"], ["mine"]]);
  const { id } = phone.accounts.currentUser.value!;
  await phone.accounts.deleteAccount({ kind: "password", password });
  assert.deepEqual(await phone.database.watchBookmarks(id).first(), []);
  // The cursor has to go with the rows: if it stayed, a later sync of this account would ask only
  // for what came after it and miss the older bookmarks.
  assert.equal(await phone.database.getSetting(bookmarkSyncCursorKey(id)), null);
  await phone.accounts.signInWithPassword(other.username, other.password);
  assert.deepEqual(await titles(phone), ["guest's"]);
});

test("a page that several devices have bookmarked before they knew of each other is there once", async (t) => {
  const cloud = await TestCloud.start(t);
  const [phone, tablet] = [openSyncedDevice(t, cloud.place, "Phone"), openSyncedDevice(t, cloud.place, "Tablet")];
  const syncAll = async () => {
    for (const { scheduler } of [phone, tablet, phone]) await scheduler.requestSync();
  };
  // Nobody is signed in yet, which is why this test doesn't use `openTwoDevices`. Both devices
  // make "both" on their own, and the two rows meet only when the tablet signs in.
  for (const name of ["both", "phone's"]) await add(phone, name);
  for (const name of ["both", "tablet's"]) await add(tablet, name);
  const { username, password } = await phone.accounts.quickRegister();
  await phone.scheduler.requestSync();
  await tablet.accounts.signInWithPassword(username, password);
  await syncAll();
  for (const device of [phone, tablet]) assert.deepEqual(await titles(device), ["both", "phone's", "tablet's"]);

  // The tablet's connection drops after it has asked for changes, and the phone is faster then.
  await add(tablet, "later");
  cloud.fail(batchPath, { cut: "request" }, 1);
  await tablet.scheduler.requestSync();
  await add(phone, "later");
  await syncAll();
  for (const device of [phone, tablet]) {
    assert.deepEqual(await titles(device), ["both", "later", "phone's", "tablet's"]);
    // The tablet's own "later" must not stay behind as a hidden row that still waits to be sent.
    assert.equal(await device.database.pendingBookmarkCount(device.scheduler.currentAccountId.value), 0);
  }
  // The one that stayed is the one that the other device knows.
  await tablet.database.deleteBookmark((await find(tablet, "both")).id);
  for (const { scheduler } of [tablet, phone]) await scheduler.requestSync();
  assert.deepEqual(await titles(phone), ["later", "phone's", "tablet's"]);
});

test("one refused row doesn't keep the others, and is tried again once it is edited", async (t) => {
  const { cloud, phone, tablet, syncAll } = await openTwoDevices(t);
  const lines = recordLines(t);
  for (const name of ["a", "b", "c", "d", "e"]) await add(phone, name);
  // All five, the first two, the first one: so the server refuses nothing but "a".
  cloud.fail(batchPath, { status: 400, body: '{"error":{"code":"bad_request","message":"no"}}' }, 3);
  await syncAll();
  assert.deepEqual(await titles(tablet), ["b", "c", "d", "e"]);
  const batches = () => cloud.requests.filter((line) => line.endsWith(batchPath)).length;
  // Five batches: a to e is refused, then a and b (half of 5, rounded down, is 2), then a alone,
  // which is logged; b passes, and so do c, d and e. The phone's second sync in `syncAll` adds
  // none, since it leaves the refused row out.
  assert.deepEqual([batches(), lines.filter((line) => line.includes("rejected: no")).length], [5, 1]);

  const a = await find(phone, "a");
  // The edit changes `localRev` and with it the row's `refusalKey`, so the row is no longer taken
  // for the refused one.
  await phone.database.editBookmark(a.id, "A", a.url);
  await syncAll();
  assert.deepEqual(await titles(tablet), ["A", "b", "c", "d", "e"]);
});

test("a full account sends its deletions first, and then what they made room for", async (t) => {
  const { cloud, phone, tablet, syncAll } = await openTwoDevices(t);
  await add(phone, "old");
  await syncAll();
  const lines = recordLines(t);
  const full = { status: 400, body: '{"error":{"code":"bookmark_limit","message":""}}' };
  await add(phone, "new");
  cloud.fail(batchPath, full, 1);
  await phone.scheduler.requestSync();
  assert.match(lines.join(), /reached the server limit/);
  const { length } = cloud.requests;
  await phone.scheduler.requestSync();
  // The account is remembered as full, so "new" isn't even tried while there is no deletion to
  // send: the sync only pulls.
  assert.deepEqual(cloud.requests.slice(length), [`GET ${changesPath}`]);
  // Now the deletion goes out first and clears the mark, and the same sync then pushes "new".
  await phone.database.deleteBookmark((await find(phone, "old")).id);
  await syncAll();
  assert.deepEqual(await titles(tablet), ["new"]);
});

const change = (fields: object) => ({ id: "x", version: 5, title: "x", url: "https://x.example/", ...fields });
/**
 * Several pages begin with a sound item, to show that it isn't stored either when a later one is
 * damaged. The version 5.5 fails because only whole numbers are read as bigints.
 */
const lies: [what: string, body: unknown][] = [
  ["no JSON", "<html>"],
  ["a list", []],
  ["no cursor", { items: [change({})] }],
  ["no items", { cursor: "5", items: {} }],
  ["an item that is none", { cursor: "5", items: [change({}), null] }],
  ["a version with a fraction", { cursor: "5", items: [change({}), change({ id: "y", version: 5.5 })] }],
  ["an id that is a number", { cursor: "5", items: [change({}), change({ id: 7 })] }],
];
test("of a damaged page nothing is kept, and what was there stays", async (t) => {
  const { cloud, phone } = await openTwoDevices(t);
  const lines = recordLines(t);
  await add(phone, "a");
  const key = bookmarkSyncCursorKey(phone.scheduler.currentAccountId.value);
  const cursor = await phone.database.getSetting(key);
  for (const [what, body] of lies) {
    cloud.fail(changesPath, { body: typeof body === "string" ? body : JSON.stringify(body) }, 1);
    await phone.scheduler.requestSync();
    assert.match(lines.pop()!, /^bookmark sync failed, retry in/, what);
    // The cursor must not move, or the server would take the damaged page as received and not send
    // its changes again.
    assert.deepEqual([await titles(phone), await phone.database.getSetting(key)], [["a"], cursor], what);
  }
  // Odd values in the lesser fields don't damage a page: this sort is no safe integer and becomes
  // 0, and a parent of null becomes "". The creation time is the last moment that a `Date` can
  // hold.
  const odd = change({ sort: 1e300, created_at: "+275760-09-13T00:00:00Z", updated_at: 7, parent_id: null });
  cloud.fail(changesPath, { body: JSON.stringify({ cursor: "5", items: [odd] }) }, 1);
  await phone.scheduler.requestSync();
  assert.deepEqual(await titles(phone), ["a", "x"]);
});

test("a server that leads in circles is left after one round", async (t) => {
  const { cloud, phone } = await openTwoDevices(t);
  const lines = recordLines(t);
  const { length } = cloud.requests;
  cloud.fail(changesPath, { body: '{"cursor":"7","has_more":true,"items":[]}' });
  await phone.scheduler.requestSync();
  // The stored cursor leads to "7", and "7" leads to itself, which ends the pull without a
  // failure.
  assert.equal(cloud.requests.length - length, 2);
  cloud.fail(changesPath, { status: 400, body: '{"error":{"code":"bad_request","message":""}}' });
  await phone.scheduler.requestSync();
  // Two more: "7" is refused, the pull begins again without a cursor, and the second refusal
  // counts as a failure.
  assert.equal(cloud.requests.length - length, 4);
  assert.match(lines.join(), /retry in 30s/);
});

test("whoever signs in while another account syncs gets none of its bookmarks", async (t) => {
  const { cloud, phone } = await openTwoDevices(t);
  await add(phone, "mine");
  const signedIn = Promise.withResolvers<void>();
  cloud.fail(changesPath, { until: signedIn.promise }, 1);
  const synced = phone.scheduler.requestSync();
  await phone.accounts.quickRegister();
  // The held answer arrives when the account is no longer the signed-in one. `ensureWanted` then
  // ends the job before it stores the page or pushes "mine" under the new account's token.
  signedIn.resolve();
  await synced;
  const { id } = phone.accounts.currentUser.value!;
  assert.deepEqual(await phone.database.watchBookmarks(id).first(), []);
  const { token } = phone.accounts.tokens!;
  assert.deepEqual((await cloud.call("GET", changesPath, { token })).json.items, []);

  // The account that was left is still there, and syncs with its own token before it is removed.
  const [left] = phone.accounts.savedAccounts.value;
  assert.equal(await phone.accounts.pendingBookmarkCount(left), 0);
  const { items } = (await cloud.call("GET", changesPath, { token: left!.tokens.token })).json;
  assert.deepEqual(
    items.map(({ title }: { title: string }) => title),
    ["mine"],
  );
});

test("what was bookmarked without a network arrives later by itself", async (t) => {
  const { cloud, phone, tablet } = await openTwoDevices(t);
  const lines = recordLines(t);
  await add(phone, "a");
  await cloud.stop();
  for (let i = 0; i < 4; i++) await phone.scheduler.requestSync();
  // The wait grows with each failure in a row and stays at 600 s. The device's clock stands still
  // meanwhile, so no retry comes in between.
  assert.deepEqual(
    lines.map((line) => /retry in (\d+)s/.exec(line)![1]),
    ["30", "120", "600", "600"],
  );
  await cloud.startAgain();
  // Exactly the last wait, 600 s, so the timer starts the sync and not the test.
  await phone.clock.advance(600_000);
  while (cloud.requests.at(-1) !== `POST ${batchPath}`) await new Promise(setImmediate);
  // The batch has reached the cloud, but its answer may still be on the way. This call joins a
  // sync that is running, or starts another, and so waits until the push is over.
  await phone.scheduler.requestSync();
  await tablet.scheduler.requestSync();
  assert.deepEqual(await titles(tablet), ["a"]);
});
