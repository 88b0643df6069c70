/*
 * Checks the sync routes from outside, through requests alone. Each test starts a cloud of its own
 * with one registered account, so nothing is carried over between tests. Within a test the steps
 * build on each other: later ones rely on the cursors, versions and rows that earlier ones left.
 * Where a status, a header or the details of a refusal matter, a test goes around the short helper
 * and looks at the full answer.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { NodeHttpClient } from "../../src/platform/http.node.ts";
import { headerOf } from "../../src/platform/http.ts";
import { TestCloud } from "../test-cloud.node.ts";

async function openAccount(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const register = async (username: string) => {
    const body = { username, password: "correct horse", device: { id: "a".repeat(32), name: "", platform: "android" } };
    return (await cloud.call("POST", "/api/v1/account/register", { body })).json.access_token as string;
  };
  const token = await register("mira");
  /** The answer's JSON, or the code of its refusal. */
  const call = async (method: string, path: string, body?: unknown, as = token) => {
    const { json } = await cloud.call(method, `/api/v1/sync/${path}`, { token: as, body });
    // A success without a body comes out as null, which is what the tests expect of batches and
    // deletions.
    return json?.error?.code ?? json;
  };
  return { cloud, token, register, call };
}

const bookmark = {
  parent_id: "",
  is_folder: false,
  title: "News",
  url: "https://a.example/",
  sort: 3,
  created_at: "2026-03-01T08:00:00.000Z",
};

test("bookmarks come back as they were sent, each once, and a device finds on from where it was", async (t) => {
  const { cloud, register, call } = await openAccount(t);
  const upsert = (...ids: string[]) =>
    call("POST", "bookmarks/batch", { upserts: ids.map((id) => ({ ...bookmark, id })) });
  const changes = (cursor: string, limit = 1000) => call("GET", `bookmarks/changes?cursor=${cursor}&limit=${limit}`);
  const idsOf = (page: { items: { id: string }[] }) => page.items.map(({ id }) => id).join("");

  await upsert("a", "b", "c");
  // Three rows with a limit of 2: the route reads one row more than it returns, and so knows that
  // something is left.
  const first = await changes("", 2);
  assert.deepEqual([idsOf(first), first.has_more], ["ab", true]);
  // The received item is spread first, so fields that the server adds, as the version, equal
  // themselves; only what was sent is really compared.
  assert.deepEqual(first.items[0], { ...first.items[0], ...bookmark, id: "a" });
  const second = await changes(first.cursor, 2);
  assert.deepEqual([idsOf(second), second.has_more], ["c", false]);

  // A clock that was set back must not hide what is newer.
  cloud.clockOffsetMs = -86_400_000;
  // The clock now gives a number below the stored versions, so the route has to count on from the
  // last one. Written again, "a" moves behind "c".
  await upsert("a");
  // The unknown id changes no row and uses up no version, so the next page holds just "a" and "b".
  await call("POST", "bookmarks/batch", { deletes: ["b", "unknown"] });
  const last = await changes(second.cursor);
  assert.deepEqual([idsOf(last), last.items[1].deleted], ["ab", true]);
  assert.deepEqual(await changes(last.cursor), { cursor: last.cursor, has_more: false, items: [] });

  // Whoever knows more than the server starts again, as after a loss of its data; others see nothing of all that.
  const other = await register("other");
  // This account has no rows, so its last version is 0 and any higher cursor is refused.
  assert.equal(await call("GET", `bookmarks/changes?cursor=${last.cursor}`, undefined, other), "bad_request");
  assert.deepEqual(await call("GET", "bookmarks/changes", undefined, other), {
    cursor: "0",
    has_more: false,
    items: [],
  });
});

/**
 * Each row breaks one rule. The long address has only 4518 characters, but "é" takes two bytes in
 * UTF-8, which makes 9018 bytes, above the limit of 8192.
 */
const badRows: [what: string, changes: object][] = [
  ["an id with signs", { id: "a/b" }],
  ["itself as its parent", { id: "p", parent_id: "p" }],
  ["no address", { url: "" }],
  ["an address of 9000 bytes", { url: `https://a.example/${"é".repeat(4500)}` }],
  ["a title with U+0000", { title: "a\0" }],
  ["a number as its title", { title: 7 }],
];
test("a batch with one bad row stores nothing of it", async (t) => {
  const { call } = await openAccount(t);
  for (const [what, changes] of badRows) {
    // The good row comes first: it would stay behind if rows were stored while they are checked.
    // The route reads them all before its transaction starts.
    const upserts = [
      { ...bookmark, id: "good" },
      { ...bookmark, id: "bad", ...changes },
    ];
    assert.equal(await call("POST", "bookmarks/batch", { upserts }), "bad_request", what);
  }
  assert.deepEqual((await call("GET", "bookmarks/changes")).items, []);
});

test("an account that is full takes deletions first", async (t) => {
  const { call } = await openAccount(t);
  const batch = (start: number, count: number) =>
    call("POST", "bookmarks/batch", {
      upserts: Array.from({ length: count }, (_, i) => ({ ...bookmark, id: `b${start + i}` })),
    });
  // Twenty batches of 500 fill the account to exactly 10,000, which is still allowed.
  for (let start = 0; start < 10_000; start += 500) assert.equal(await batch(start, 500), null);
  // One of the two replaces b9999, the other is new: 10,001 would be live.
  assert.equal(await batch(9999, 2), "bookmark_limit");
  assert.equal(await call("POST", "bookmarks/batch", { deletes: ["b0"] }), null);
  // Without b0 there are 9999 live rows, so the same batch now ends at exactly 10,000. The deleted
  // row still exists but doesn't count.
  assert.equal(await batch(9999, 2), null);
});

test("each device's last report of its tabs stays until it is removed", async (t) => {
  const { cloud, token, call } = await openAccount(t);
  const windows = [{ id: "main", tabs: [{ title: "A", url: "https://a.example/", pinned: false }] }];
  const report = (device_id: string, version: number) =>
    call("PUT", "tabs/device", { device_id, device_name: "Phone", platform: "android", version, windows });
  assert.deepEqual(await report("phone", 5), { applied: true });
  // An equal version is refused as well; only a higher one replaces a report.
  assert.equal(await report("phone", 5), "stale_version");
  await report("tablet", 1);
  const { devices } = await call("GET", "tabs?exclude_device=tablet");
  assert.deepEqual(devices, [{ ...devices[0], device_id: "phone", version: 5, windows }]);
  assert.equal(await call("DELETE", "tabs/devices/phone"), null);
  assert.deepEqual((await call("GET", "tabs?exclude_device=tablet")).devices, []);
  // The version went away with the row, so a removed device may begin at 1 again although it had
  // reached 5.
  assert.deepEqual(await report("phone", 1), { applied: true });

  const http = new NodeHttpClient({ cloud: cloud.place });
  t.after(() => http.close());
  const ask = (tag: string) => {
    const headers = Object.entries({ authorization: `Bearer ${token}`, "if-none-match": tag });
    return http.send({ method: "GET", url: "https://api.nimbrel.example/api/v1/sync/tabs", headers });
  };
  const tag = headerOf((await ask("")).headers, "etag")!;
  const unchanged = await ask(tag);
  assert.deepEqual([unchanged.status, await unchanged.text()], [304, ""]);
  // The tag is a hash of the whole answer, and the new version is part of that, so the old tag no
  // longer matches.
  await report("phone", 2);
  assert.equal((await ask(tag)).status, 200);
});

test("a setting that two devices changed at once is told to the later one", async (t) => {
  const { cloud, token, call } = await openAccount(t);
  const put = (value: unknown, base_version: number) =>
    call("PUT", "settings/search.hidden_engines", { value, base_version });
  assert.deepEqual(await put(["a"], 0), { version: 1 });
  // Called directly, since the helper would return only the code and drop the status and the
  // current value.
  const late = await cloud.call("PUT", "/api/v1/sync/settings/search.hidden_engines", {
    token,
    body: { value: ["b"], base_version: 0 },
  });
  assert.deepEqual([late.status, late.json.error.code], [409, "version_conflict"]);
  assert.deepEqual(late.json.current, { value: ["a"], version: 1 });
  // The later device now builds on version 1, which the refusal told it.
  assert.deepEqual(await put(["a", "b"], 1), { version: 2 });
  assert.deepEqual(await call("GET", "settings?keys=locale,search.hidden_engines"), {
    items: [{ key: "search.hidden_engines", value: ["a", "b"], version: 2 }],
  });
});
