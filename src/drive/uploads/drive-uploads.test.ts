/*
 * Runs the upload manager and its queue against a test cloud and a device with real files, to see
 * what becomes of uploads after outages, cancelling, a change of account and a restart of the app.
 * Each test but the last gets its device from `openDrive`, and several make the server cut or hold
 * chosen requests. They then follow the queue with `settled` or by polling, and compare its states
 * with the server's files and request log, the copies on disk and the stored names. The last test
 * works on the upload cache alone.
 */
import assert from "node:assert/strict";
import { open, readdir } from "node:fs/promises";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../../account/test-device.node.ts";
import { NetWorker } from "../../data/net-worker.ts";
import type { NodeBackgroundWorkers } from "../../platform/background-workers.node.ts";
import { NodeFiles } from "../../platform/files.node.ts";
import { openTestPlatform } from "../../platform/test-platform.node.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { type Clock, systemClock } from "../../toolkit/clock.ts";
import { BroadcastStream } from "../../toolkit/event-stream.ts";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { driveWorkers } from "../workers.node.ts";
import { DriveUploadManager } from "./drive-upload-manager.ts";
import type { DriveUploadItem, DriveUploadQueue } from "./drive-upload-queue.ts";
import { InterruptedUploads } from "./interrupted-uploads.ts";
import { UploadCache } from "./upload-cache.ts";

const MIB = 1024 * 1024;

/**
 * Only the managers get `clock`, which times the queue's pauses after a network error; the net
 * worker keeps the system's clock even when a test passes a fake one.
 */
async function openDrive(t: TestContext, clock: Clock = systemClock) {
  const cloud = await TestCloud.start(t);
  const accounts = openTestDevice(t, cloud.place);
  const platform = openTestPlatform(t, { http: { cloud: cloud.place }, workers: driveWorkers });
  await accounts.quickRegister();
  const netWorker = new NetWorker(platform.workers, systemClock);
  const network = { onlineNotifier: new ValueNotifier(true), networkSwitches: new BroadcastStream<void>() };
  /** Each is the app after another start. */
  const start = () => new DriveUploadManager({ platform, accounts, netWorker, clock, network });
  const drive = start();
  const cache = path.join(platform.directories.support, "upload-cache");
  /** A file as `pickFiles` leaves it. */
  const pick = async (name: string, size: number) => {
    // At most one byte is really copied, and `truncate` then stretches the copy to its size, so a
    // film of 64 MiB costs no memory. Files over 20 bytes end in a text by which a download can be
    // recognised.
    const bytes = new File([new Uint8Array(Math.min(size, 1))], name);
    const copy = (await drive.shell.uploadCache.copy(bytes, new AbortController().signal, () => {}))!;
    await using file = await open(copy, "r+");
    await file.truncate(size);
    if (size > 20) await file.write("the end", size - 7);
    return { path: copy, name, size, contentType: null };
  };
  const files = async () => (await drive.api.recentFiles()).items.map(({ name, size }) => [name, size] as const).sort();
  // Before the first copy there may be no folder to read, which counts as no copies.
  const copies = () => readdir(cache).catch(() => []);
  return { cloud, platform, accounts, network, drive, start, pick, files, copies };
}

/** It didn't get through, and isn't tried again yet. */
const isWaiting = ({ state, error }: DriveUploadItem) => state === "queued" && error !== null;

/**
 * The condition is looked at only now and when the queue notifies, so it must depend on something
 * that is followed by a notification. By default, an upload that waits for the network isn't
 * settled, because it is still queued.
 */
function settled(queue: DriveUploadQueue, isSettled = () => !queue.uploads.some((item) => item.isWaitingOrRunning)) {
  return new Promise<readonly DriveUploadItem[]>((resolve) => {
    const check = () => {
      if (!isSettled()) return;
      stop();
      resolve(queue.uploads);
    };
    const stop = queue.subscribe(check);
    // Comes after `subscribe`, since `check` uses `stop`. It is needed for a queue that has
    // settled already and may not notify again.
    check();
  });
}

test("a large file goes on with the part that failed, and is there once whatever answers get lost", async (t) => {
  const { cloud, platform, network, drive, pick, files, copies } = await openDrive(t);
  const { queue } = drive;
  // A size of exactly 64 MiB is the smallest that goes in parts, here four. Cutting the third once
  // is a network error, so the upload returns to the queue with its session kept and doesn't count
  // as failed.
  cloud.fail(/uploads\/[\w-]+\/3$/, { cut: "request" }, 1);
  queue.addUploads([await pick("film.mkv", 64 * MIB)], null);
  const [item] = await settled(queue, () => queue.uploads.every(isWaiting));
  assert.equal(queue.failed.count, 0);

  // Empties the request log as it reads it, so each call tells only the parts sent since the call
  // before.
  const sentParts = () => cloud.requests.splice(0).flatMap((line) => /^PUT .*\/(\d+)$/.exec(line)?.[1] ?? []);
  assert.deepEqual(sentParts(), ["1", "2", "3"]);
  cloud.fail(/complete$/, { cut: "answer" }, 1);
  // The next try gets another worker.
  await (platform.workers as NodeBackgroundWorkers).stopAll();
  // A network switch ends the queue's pause at once. The server lists parts 1 and 2 as arrived, so
  // only 3 and 4 are sent.
  network.networkSwitches.add();
  // The second interruption is the lost answer to `complete`. By then `allBytesSent` is true, so
  // the third try sends no part and only asks for the confirmation again.
  await settled(queue, () => item!.interruptions === 2);
  assert.deepEqual(sentParts(), ["3", "4"]);
  network.networkSwitches.add();
  await settled(queue);
  assert.deepEqual([item!.state, sentParts(), queue.completed.last], ["done", [], item]);
  assert.deepEqual(await files(), [["film.mkv", 64 * MIB]]);
  const [film] = (await drive.api.recentFiles()).items;
  const { url } = await drive.api.downloadLink(film!.id);
  const end = await platform.http.send({ method: "GET", url, headers: [["range", "bytes=-7"]] });
  assert.equal(await end.text(), "the end");
  // The copy goes in the background.
  await t.waitFor(async () => assert.deepEqual(await copies(), []), { timeout: 10_000 });
});

test("a file whose folder another device has deleted arrives at the top level, a private one at that of its space", async (t) => {
  const { drive, pick } = await openDrive(t);
  const { api, queue } = drive;
  // The public pass has to come first: `vaultRootId` is still null then, which stands for the
  // drive's top level. After `setUpVault` it is the root of the private space, and the same
  // expectation covers both.
  for (const isPrivate of [false, true]) {
    if (isPrivate) await api.setUpVault("sesame", false);
    const { id } = await api.createFolder("gone", api.vaultRootId);
    await api.trashFile(id);
    queue.addUploads([await pick("late.txt", 5)], id, isPrivate);
    // The refused announcement puts the upload back into the queue with a new folder, so `settled`
    // waits for the second try too. Finished uploads stay listed, hence the last one is this
    // pass's.
    const { state, resultFolderId } = (await settled(queue)).at(-1)!;
    assert.deepEqual([state, resultFolderId], ["done", api.vaultRootId]);
  }
});

test("two files are sent at a time, and whoever is cancelled leaves nothing behind", async (t) => {
  const { cloud, drive, pick, files, copies } = await openDrive(t);
  const { queue } = drive;
  const cancelled = Promise.withResolvers<void>();
  cloud.fail(/^\/media\/drive/, { until: cancelled.promise }, 2);
  queue.addUploads([await pick("a", 0), await pick("b.txt", 5), await pick("c", 5)], null);
  // `addUploads` starts what it can before it returns, so the states can be compared without
  // waiting.
  assert.deepEqual(
    queue.uploads.map(({ state }) => state),
    ["uploading", "uploading", "queued"],
  );
  // Cancelling a running upload aborts it and forgets its note at once, but its state changes only
  // when the run has ended. Of three notes, two are left.
  queue.cancelUpload(queue.uploads[1]!);
  await NodeFiles.settled();
  // Another start would go on with two: the server needn't have answered.
  assert.equal((await copies()).filter((name) => name.endsWith(".json")).length, 2);
  cancelled.resolve();
  const uploads = await settled(queue);
  assert.deepEqual(
    uploads.map(({ state }) => state),
    ["done", "cancelled", "done"],
  );
  await uploads[1]!.pendingRelease;
  // A cancelled upload keeps its copy until the list is cleared or the queue is stopped, so it can
  // be sent again from the start.
  queue.retryUpload(uploads[1]!);
  await settled(queue);
  assert.deepEqual(await files(), [
    ["a", 0],
    ["b.txt", 5],
    ["c", 5],
  ]);
  assert.equal((await drive.api.recentFiles()).items.find(({ name }) => name === "b.txt")!.contentType, "text/plain");
});

test("nothing of an account goes on under another one", async (t) => {
  const { cloud, accounts, drive, pick, copies } = await openDrive(t);
  const first = accounts.currentUser.value!.id;
  const { queue } = drive;
  const answered = Promise.withResolvers<void>();
  cloud.fail(/^\/media\/drive/, { until: answered.promise });
  queue.addUploads([await pick("one", 30), await pick("two", 30), await pick("three", 30)], null);
  // Polls because the queue doesn't notify when an upload gets its id. Both running uploads need
  // one, so that there is something to delete on the server; the third is still queued.
  while (queue.uploads.filter(({ uploadId }) => uploadId !== null).length < 2) await new Promise(setImmediate);
  await drive.api.setUpVault("1234", false);

  await accounts.quickRegister();
  assert.equal(drive.api.vaultToken, null);
  assert.notEqual(drive.queue, queue);
  // The old queue is stopped by now: it must not send this file, only release its copy.
  queue.addUploads([await pick("late", 1)], null);
  // `stopAll` releases the copies after its runs have ended and the server's deletions have
  // settled, so an empty folder means that those are over as well. The server still holds the
  // transfers, so the abort alone has to end them.
  while ((await copies()).length > 0) await new Promise(setImmediate);
  assert.deepEqual(await drive.takeInterruptedNames(), []);
  assert.equal((await drive.api.fetchQuota()).usedBytes, 0);

  await accounts.switchTo(accounts.savedAccountById(first)!);
  assert.deepEqual(await drive.takeInterruptedNames(), ["one", "two", "three"]);
  assert.deepEqual(await drive.takeInterruptedNames(), []);
  const token = accounts.tokens!.token;
  // The first account's uploads were deleted while the second was signed in, which takes a token
  // of the saved account. Were they left, their bytes would still be reserved here.
  const { json } = await cloud.call("GET", "/api/v1/drive/quota", { token });
  assert.deepEqual([json.used_bytes, json.reserved_bytes], [0, 0]);

  drive.queue.addUploads([await pick("four", 30)], null);
  const [four] = drive.queue.uploads;
  while (four!.uploadId === null) await new Promise(setImmediate);
  const deleted = `DELETE /api/v1/drive/uploads/${four!.uploadId}`;
  await accounts.signOut();
  // The order matters: the deletion needs the token of the account, which the logout ends.
  assert.deepEqual(cloud.requests.slice(-2), [deleted, "POST /api/v1/account/logout"]);
  assert.deepEqual([await copies(), await drive.takeInterruptedNames()], [[], []]);
  answered.resolve();
});

test("of an account that is removed from the device not even the names of its files stay", async (t) => {
  const { cloud, platform, accounts, drive, pick } = await openDrive(t);
  const answered = Promise.withResolvers<void>();
  cloud.fail(/^\/media\/drive/, { until: answered.promise });
  const queues: DriveUploadQueue[] = [];
  const upload = async (name: string) => {
    const { queue } = drive;
    queues.push(queue);
    queue.addUploads([await pick(name, 30)], null);
    while (queue.uploads[0]!.uploadId === null) await new Promise(setImmediate);
  };
  await upload("removed.txt");
  const removed = accounts.currentUser.value!.id;
  await accounts.quickRegister();
  // The removed account's queue may still be stopping. Names stored before the removal are taken
  // out by the hook, and those that come later are held back by the manager's set of removed
  // accounts.
  await accounts.removeSavedAccount(accounts.savedAccountById(removed)!);
  await upload("deleted.txt");
  const password = await accounts.storedGeneratedPassword(accounts.currentUser.value!.id);
  await accounts.deleteAccount({ kind: "password", password: password! });
  answered.resolve();
  // Disposing is the last step of `stopAll`; only after it does the manager decide whether to
  // store the names.
  await t.waitFor(() => assert.ok(queues.every(({ disposed }) => disposed)), { timeout: 10_000 });
  await NodeFiles.settled();
  const written = await platform.files.readText(`${platform.directories.support}/interrupted-uploads.json`);
  assert.doesNotMatch(written ?? "", /txt/);
});

test("an app that is closed goes on with its uploads, for the same account only", async (t) => {
  // However long the film takes, nothing is tried again before the app is closed.
  const { cloud, platform, drive, start, pick, files, copies } = await openDrive(t, new FakeClock());
  cloud.fail(/uploads\/[\w-]+\/3$/, { cut: "request" }, 1);
  cloud.fail(/complete$/, { cut: "answer" }, 1);
  const { queue } = drive;
  // Film and photo start together, and the first network error begins a pause that the fake clock
  // doesn't end by itself. The uploads behind them therefore never start.
  queue.addUploads([await pick("film.mkv", 64 * MIB), await pick("sent.jpg", 9), await pick("later.jpg", 9)], null);
  queue.addUploads([await pick("private.jpg", 9)], null, true);
  queue.addUploads([await pick("hidden.jpg", 9)], "a folder");
  queue.hideNames(new Set(["a folder"]));
  await settled(queue, () => queue.uploads.slice(0, 2).every(isWaiting));
  queue.cancelUpload(queue.uploads[2]!);
  // Stands for closing the app: unlike `stopAll`, it deletes nothing on the server and keeps the
  // notes. Only the first two still have one, as the others were cancelled, private or hidden.
  queue.dispose();
  await NodeFiles.settled();
  const sentParts = () => cloud.requests.splice(0).flatMap((line) => /^PUT .*\/(\d+)$/.exec(line)?.[1] ?? []);
  sentParts();

  const next = start();
  await next.shell.uploadCache.leftovers;
  assert.deepEqual(await next.takeInterruptedNames(), []);
  const uploads = await settled(next.queue);
  assert.deepEqual(
    uploads.map(({ source, state }) => `${source.name} ${state}`),
    ["film.mkv done", "sent.jpg done"],
  );
  assert.deepEqual(sentParts(), ["3", "4"]);
  assert.deepEqual(await files(), [
    ["film.mkv", 64 * MIB],
    ["sent.jpg", 9],
  ]);
  await t.waitFor(async () => assert.deepEqual(await copies(), []), { timeout: 10_000 });

  const place = { account: "7", added: 0, targetFolderId: null, uploadId: null, partCount: null, allBytesSent: false };
  for (const [i, name] of ["here.jpg", "gone.jpg"].entries()) {
    const source = await pick(name, 9);
    // Both notes belong to an account that isn't signed in. One still has its copy and the other
    // has lost it, yet both names must be noted as interrupted.
    next.shell.uploadCache.keep(source.path, { ...place, ...source, place: i });
    if (name === "gone.jpg") await platform.files.remove(source.path);
  }
  await NodeFiles.settled();
  const others = start();
  assert.deepEqual([await others.takeInterruptedNames(), others.queue.uploads], [[], []]);
  await NodeFiles.settled();
  assert.deepEqual(await copies(), []);
  // Read straight from the store, because a manager answers only the names of the signed-in
  // account.
  const interrupted = new InterruptedUploads(platform.files, platform.directories.support);
  assert.deepEqual(await interrupted.take("7"), ["here.jpg", "gone.jpg"]);
});

test("nothing but copies is ever deleted, and those that nobody needs are", async (t) => {
  const { files, directories } = openTestPlatform(t);
  const folder = `${directories.support}/upload-cache`;
  await files.append(`${folder}/1/old.txt`, "x");
  // A copy without a note and a note that lacks nearly everything: both must be gone once the
  // cache has made its first copy, which leaves one entry.
  await files.append(`${folder}/2.json`, '{"account": 1}');
  const cache = new UploadCache(files, directories.support);
  const copy = await cache.copy(new File(["abc"], "../../evil\0.txt"), new AbortController().signal, () => {});
  assert.deepEqual([path.basename(copy!), (await readdir(folder)).length], ["evil.txt", 1]);

  // The cache folder itself, a path that climbs out of it by way of a real copy's folder, and this
  // source file: `release` must leave them all alone.
  const others = [path.dirname(path.dirname(copy!)), `${path.dirname(copy!)}/../../x`, import.meta.filename];
  for (const other of others) await cache.release(other);
  assert.equal(await files.readText(copy!), "abc");
  await cache.release(copy!);
  assert.deepEqual(await readdir(folder), []);
});
