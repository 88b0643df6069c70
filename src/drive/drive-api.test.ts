/*
 * Pins down how `DriveApi` talks to the server and how files and failures are put into words.
 * `openApi` starts a test backend that answers with what the test decides and records the requests
 * in `received`, which some tests then inspect. Replies with files are variations of `fileJson`.
 * The tests of file kinds, labels and error texts call plain functions and need no backend.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { ApiException } from "../backend/api-exception.ts";
import { openTestBackend, type Reply, refusal } from "../backend/test-backend.node.ts";
import { NimbrelDriveLocalizations } from "../base/localizations.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { DriveApi } from "./drive-api.ts";
import { driveErrorMessage, EncryptedDownloadUnsupported } from "./drive-error-texts.ts";
import { driveFileFromJson, driveFileSubtitle, driveKindOf, driveSizeLabel } from "./drive-file.ts";
import { DriveReply } from "./drive-reply.ts";
import { UploadException } from "./uploads/upload-exception.ts";

const fileJson = {
  id: "f1",
  kind: "file",
  parent_id: null,
  name: "Tide.mp4",
  size: 1536.9,
  content_type: "video/mp4",
  added_at: "2024-03-07T12:00:00Z",
  starred: true,
  thumb_url: null,
};

async function openApi(t: TestContext, answer: (line: string) => Reply) {
  const backend = await openTestBackend(t, ({ line }) => answer(line));
  return { api: new DriveApi(backend.client), received: backend.received };
}

test("a call sends what it is given and nothing for what it isn't", async (t) => {
  // One body serves all the other calls: the fields of a file and those of a page are merged,
  // since only the requests matter here. Calls of `/jobs` get a job that is already done.
  const { api, received } = await openApi(t, (line) => ({
    body: line.includes("/jobs")
      ? { id: "j", state: "done", total: 1, processed: 1, failed: 0, poll_after_ms: 0 }
      : { ...fileJson, items: [], next_cursor: null },
  }));
  // A null parent is sent when moving, but left out when creating a folder. An empty `ids` is sent
  // too, while one that wasn't given is missing. The id `a/../b` must stay one segment of the
  // path, so its slashes are escaped.
  const calls: [call: () => Promise<unknown>, line: string, body?: unknown][] = [
    [() => api.listFiles({ limit: 200, sort: "time", order: "desc" }), "GET /files?sort=time&order=desc&limit=200"],
    [
      () =>
        api.listFiles({ limit: 50, sort: "name", order: "asc", parent: "a/b", seek: "s", skip: 7, foldersOnly: true }),
      "GET /files?parent=a%2Fb&sort=name&order=asc&seek=s&skip=7&limit=50&kind=folder",
    ],
    [
      () => api.recentFiles({ category: "image", month: "2024-03", timeZoneOffset: -300, limit: 200 }),
      "GET /files/recent?category=image&month=2024-03&tz=-300&limit=200",
    ],
    [() => api.moveFile("a/../b", null), "POST /files/a%2F..%2Fb/move", { parent_id: null }],
    [() => api.createFolder("New", null), "POST /folders", { name: "New" }],
    [() => api.emptyTrash(true), "DELETE /trash?vault=1"],
    [() => api.startJob({ isMove: true }), "POST /jobs", { action: "move" }],
    [
      () => api.startJob({ isMove: false, ids: [], exclude: ["x"], parentId: "p" }),
      "POST /jobs",
      { action: "trash", parent_id: "p", ids: [], exclude: ["x"] },
    ],
  ];
  for (const [call, line, body = null] of calls) {
    await call();
    // Taking the request out leaves `received` empty for the count at the end.
    const request = received.pop()!;
    assert.deepEqual([request.line.replace("/api/v1/drive", ""), request.body], [line, body]);
    assert.equal("x-drive-vault" in request.headers, false);
  }
  // Escaping doesn't change dots, and a URL resolves such segments away, so the request would go
  // to another path. These ids are refused before anything is sent, as the count below shows.
  for (const id of ["", ".", ".."]) await assert.rejects(api.trashFile(id), { errorCode: "not_found" });
  await assert.rejects(api.lookupShareCode(" .. "), { errorCode: "share_not_found" });
  assert.equal(received.length, 0);
});

test("what another device has deleted already counts as deleted, and nothing else that is refused", async (t) => {
  // The status stays 404 throughout and only the code changes, so the test proves that the code
  // decides. The backend's answer reads this variable anew at each request.
  let code = "not_found";
  const { api } = await openApi(t, () => refusal(404, code));
  const deletions = [() => api.trashFile("f"), () => api.deleteFromTrash("f"), () => api.revokeShare("s")];
  for (const deleting of deletions) await deleting();
  code = "vault_locked";
  for (const deleting of deletions) await assert.rejects(deleting, { errorCode: code });
});

test("one bad field spoils a reply", async (t) => {
  let reply: unknown;
  const { api } = await openApi(t, () => ({ body: reply }));
  const page = { items: [fileJson], next_cursor: null };
  const list = () => api.listFiles({ limit: 1, sort: "time", order: "asc" });
  // The third value tells whether the reply is accepted. Unknown values such as the kind 7 or the
  // state `melting` are tolerated, but one missing or mistyped field that is needed makes the
  // whole reply fail, not just its item.
  const cases: [call: () => Promise<unknown>, reply: unknown, isRead: boolean][] = [
    [list, page, true],
    [list, { ...page, items: [{ ...fileJson, kind: 7, starred: "yes" }] }, true],
    [list, [page], false],
    [list, { ...page, next_cursor: 5 }, false],
    [list, { ...page, items: null }, false],
    [list, { ...page, items: [fileJson, null] }, false],
    ...Object.entries({ id: null, parent_id: 1, name: 5, size: "9", added_at: "soon", content_type: undefined }).map(
      ([name, value]): [typeof list, unknown, false] => [list, { items: [{ ...fileJson, [name]: value }] }, false],
    ),
    [() => api.categoryUsage(), { items: [{ category: "music" }, { category: "video", count: 1, bytes: 2 }] }, true],
    [() => api.categoryUsage(), { items: [{ category: "video", count: 1 }] }, false],
    [() => api.fileStats(null, "name", "asc"), { folders: 1, files: 2, buckets: [] }, false],
    [() => api.downloadLink("f"), { url: "https://x.example/", headers: null }, true],
    [() => api.downloadLink("f"), { url: "https://x.example/", headers: { a: 1 } }, false],
    [() => api.fetchOfflineJobs(), { items: [{ id: "o", url: "u", state: "melting" }] }, true],
    [() => api.fetchOfflineJobs(), { items: [{ id: "o", url: "u", state: "failed", error: 5 }] }, false],
  ];
  for (const [call, value, isRead] of cases) {
    reply = value;
    // Only a TypeError counts as a refused reply. Another error gives true, so a case that expects
    // a refusal fails on it.
    const result = await call().then(
      () => true,
      (error) => !(error instanceof TypeError),
    );
    assert.equal(result, isRead, JSON.stringify(value));
  }
});

test("the private space is open from its reply until it is locked, whatever the server says to that", async (t) => {
  const { api, received } = await openApi(t, (line) => {
    // `unlock` must be looked for first, because that line contains `lock` as well.
    if (line.includes("unlock")) return { body: { token: "secret", root_id: "r", device_key: null } };
    return line.includes("lock") ? refusal(500, "internal_error") : { body: { items: [], next_cursor: null } };
  });
  await api.unlockVault({ password: "1234" });
  assert.deepEqual(received[0]!.body, { password: "1234", remember: false });
  assert.equal(api.vaultRootId, "r");
  await api.fetchStarred();
  await api.lockVault();
  // The second locking sends nothing, since the token is gone: four requests are recorded for five
  // calls, and the last one has no header.
  await api.lockVault();
  await api.fetchStarred();
  assert.deepEqual(
    received.map(({ headers }) => headers["x-drive-vault"]),
    [undefined, "secret", "secret", undefined],
  );
  assert.deepEqual([api.vaultToken, api.vaultRootId], [null, null]);
});

test("a space isn't opened for whoever has taken the account's place meanwhile", async (t) => {
  const backend = await openTestBackend(t, () => {
    // The generation changes while the reply is on its way, as if somebody else had signed in.
    // `account` is declared further down, which works because this runs only once a request has
    // come.
    account.generation++;
    return { body: { token: "secret", root_id: "r" } };
  });
  const account = {
    generation: 1,
    accessToken: async () => "token",
    refreshAfterUnauthorized: async () => false,
    onAuthFailure: () => {},
  };
  backend.client.account = account;
  const api = new DriveApi(backend.client);
  await assert.rejects(api.unlockVault({ password: "1234" }), { code: -3 });
  assert.equal(api.vaultToken, null);
});

test("files are shown by what they are", () => {
  const kinds = [
    ["application/vnd.oasis.opendocument.text", "document"],
    ["text/plain", "document"],
    ["application/gzip", "archive"],
    ["application/vnd.rar", "other"],
    ["audio/mpeg", "audio"],
  ] as const;
  for (const [contentType, kind] of kinds) assert.equal(driveKindOf({ isFolder: false, contentType }), kind);
  assert.equal(driveKindOf({ isFolder: true, contentType: "image/png" }), "folder");
  // 1048575 is one byte short of a megabyte, so it stays in KB and rounds up to 1024. TB is the
  // largest unit: 2 ** 51 bytes are 2048 of them.
  const sizes = [
    [0, "0 B"],
    [1536, "1.5 KB"],
    [102400, "100 KB"],
    [1048575, "1024 KB"],
    [5 * 1024 ** 3, "5.0 GB"],
    [2 ** 51, "2048 TB"],
  ] as const;
  for (const [bytes, label] of sizes) assert.equal(driveSizeLabel(bytes), label);
  // The Z is left off here: JavaScript's Date reads a time without a zone as local, which keeps
  // noon on 7 March wherever the test runs.
  const file = driveFileFromJson(new DriveReply({ ...fileJson, added_at: "2024-03-07T12:00:00" }));
  assert.equal(driveFileSubtitle(file), "1.5 KB · 2024-03-07");
});

test("every failure has its text", () => {
  const english = NimbrelDriveLocalizations.delegate.load(new Intl.Locale("en"));
  const chinese = NimbrelDriveLocalizations.delegate.load(new Intl.Locale("zh-Hant-TW"));
  const api = (httpStatus: number | null, errorCode: string, code = httpStatus ?? -1) =>
    new ApiException(code, "", { httpStatus, errorCode });
  const general = "Something went wrong. Try again later";
  // A 401 or a missing status wins over the error code that comes with it. Codes must match in
  // case, too, and `constructor` must not find what plain objects inherit.
  const cases: [error: unknown, text: string][] = [
    [api(401, "name_conflict"), "Sign in to the browser account to use Drive"],
    [api(null, "quota_exceeded"), "No connection. Try again later"],
    [new UploadException("network", "stalled"), "No connection. Try again later"],
    [new UploadException("rejected", "", 403), general],
    [api(409, "name_conflict"), "Something with this name already exists here"],
    [api(409, "NAME_CONFLICT"), general],
    [api(400, "constructor"), general],
    [new EncryptedDownloadUnsupported(), "This version can't open encrypted files yet. Please update and try again."],
    [new PlatformCallError("noSpace"), "Not enough space on this device. Free some up, then try again."],
    [undefined, general],
  ];
  for (const [error, text] of cases) assert.equal(driveErrorMessage(english, error), text);
  assert.equal(driveErrorMessage(chinese, null), "出错了，稍后再试");
});
