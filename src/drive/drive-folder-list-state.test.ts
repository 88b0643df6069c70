/*
 * Runs DriveFolderListState against a test cloud through the real DriveApi and upload queue, so
 * that requests, errors and notifications take their usual way. Each test gets its own cloud,
 * account and page from openPage, acts on the state, and waits with `until` for what arrives
 * later.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { hasErrorCode } from "../backend/api-exception.ts";
import { systemClock } from "../toolkit/clock.ts";
import { DriveApi } from "./drive-api.ts";
import type { DriveFile } from "./drive-file.ts";
import { DriveFolderListState } from "./drive-folder-list-state.ts";
import { DriveUploadQueue } from "./uploads/drive-upload-queue.ts";

/** Somebody's drive with folders in it, and one of its pages. */
async function openPage(t: TestContext, folders: readonly string[], isPrivate = false) {
  const cloud = await TestCloud.start(t);
  const accounts = openTestDevice(t, cloud.place);
  await accounts.quickRegister();
  const api = new DriveApi(accounts.client);
  if (isPrivate) await api.setUpVault("sesame", false);
  // No test here uploads a file; the queue is needed because background jobs are handed to it.
  const transport = { sendFileRange: () => Promise.reject(new Error("nothing is sent")) };
  const nothing = async () => {};
  const copies = { releaseCopy: nothing, keepUpload: nothing, forgetUpload: nothing };
  const queue = new DriveUploadQueue({ api, clock: systemClock, transport, deleteUpload: nothing, ...copies });
  t.after(() => queue.dispose());
  for (const name of folders) await api.createFolder(name, api.vaultRootId);
  const state = new DriveFolderListState({ api, queue }, api.vaultRootId);
  t.after(() => state.dispose());
  // The state starts with the newest first. Sorting by name makes the order predictable, which the
  // tests rely on when they pick entries by position.
  state.sortBy("name");
  // The condition is checked at once and then whenever the state notifies, so a change that the
  // state doesn't announce isn't noticed.
  const until = (isSo: () => boolean) =>
    new Promise<void>((resolve) => {
      const check = () => {
        if (!isSo()) return;
        stop();
        resolve();
      };
      const stop = state.subscribe(check);
      check();
    });
  await until(() => state.listing.files.hasData);
  const entries = () => {
    const { files, knownExtent } = state.listing;
    return Array.from({ length: knownExtent }, (_, i) => files.itemAt(i)!);
  };
  return { cloud, api, queue, state, until, entries, names: () => entries().map(({ name }) => name) };
}

const idsOf = (files: readonly DriveFile[]) => files.map(({ id }) => id);

test("of what is deleted only that stays selected which couldn't be", async (t) => {
  const { cloud, api, state, entries, names } = await openPage(t, ["a", "b", "c", "d", "e"]);
  const [, b, , d] = entries();
  for (const file of entries()) state.toggle(file);
  cloud.fail(new RegExp(`${b!.id}/trash`), { cut: "request" });
  cloud.fail(new RegExp(`${d!.id}/trash`), { status: 500 });
  const ids = [...state.selection!.ids];
  assert.equal((await state.applyEach(ids, (id) => api.trashFile(id))).failed, 2);
  assert.deepEqual([...state.selection!.ids], idsOf([b!, d!]));
  assert.deepEqual(names(), ["b", "d"]);

  // Removing the last entry has to give null, not an empty selection, since null is what ends
  // selecting.
  state.toggle(b!);
  state.toggle(d!);
  assert.equal(state.selection, null);
});

test("all but a few entries are moved by the server, and the page follows", async (t) => {
  const { queue, state, until, entries, names } = await openPage(t, ["a", "b", "c", "target"]);
  const [a, , , target] = entries();
  state.selectAll();
  for (const file of [a!, target!]) state.toggle(file);
  // Four entries less two exclusions make 2. That is far below the limit for single requests, but
  // selecting everything calls for a job at any count.
  assert.deepEqual([state.selectedCount, state.useBackgroundJob], [2, true]);
  await state.runBackgroundJob({ folderId: target!.id });
  // The job's end makes the state refresh, so the names follow only after the count.
  await until(() => queue.finishedCount === 1 && names().join() === "a,target");
  assert.equal(state.selection, null);

  state.openFolder(target!);
  await until(() => state.listing.files.hasData);
  assert.deepEqual(names(), ["b", "c"]);
});

test("a folder that was found by searching doesn't take anybody back who has gone elsewhere since", async (t) => {
  const { state, entries } = await openPage(t, ["chosen", "found"]);
  const [chosen, found] = entries();
  // Deliberately not awaited: this is move 1 and opening the other folder is move 2, so the path
  // that arrives for move 1 is dropped.
  const arriving = state.openPathOf(found!);
  state.openFolder(chosen!);
  await arriving;
  assert.equal(state.currentFolderId, chosen!.id);
});

test("a folder that another device has deleted doesn't go on showing its entries", async (t) => {
  const { api, state, until, entries } = await openPage(t, ["gone"]);
  const [gone] = entries();
  // The listing needs an entry, because only one that has data is rebuilt on "not_found".
  await api.createFolder("inside", gone!.id);
  state.openFolder(gone!);
  await until(() => state.listing.knownExtent === 1);
  await api.trashFile(gone!.id);
  void state.refresh();
  await until(() => hasErrorCode(state.listing.files.firstError, "not_found"));
});

test("up to 500 entries are a matter of single requests", async (t) => {
  const { state, entries } = await openPage(t, ["a"]);
  const [a] = entries();
  const entry = (id: number) => ({ ...a!, id: String(id) });
  // The ids 0 to 499 make exactly 500, which is not yet over the limit.
  for (let id = 0; id < 500; id++) state.toggle(entry(id));
  assert.equal(state.useBackgroundJob, false);
  state.toggle(entry(500));
  assert.equal(state.useBackgroundJob, true);
});

test("a private space that the server has locked is locked here, too", async (t) => {
  const { cloud, api, state, until } = await openPage(t, ["secret"], true);
  // Five hours later the server no longer accepts the session, and the refresh brings back the
  // error that makes the state lock the space.
  cloud.clockOffsetMs = 5 * 60 * 60_000;
  void state.refresh();
  await until(() => api.vaultToken === null);
});
