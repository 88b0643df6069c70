/*
 * Runs the upload manager, its queue and the cache of copies against a test cloud, with real files
 * in a temporary folder. Most tests begin with openDrive, which signs a new account in, and put
 * files made by its pick function into the queue. They make chosen requests fail or wait through
 * cloud.fail, then let settled wait until no upload is queued or running. What counts is checked
 * on both sides: the states on the device, and the files and bytes that the server reports. The
 * last test needs no cloud and uses the cache alone.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { open, readdir } from "node:fs/promises";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { NetWorker } from "../data/net-worker.ts";
import type { NodeBackgroundWorkers } from "../platform/background-workers.node.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { systemClock } from "../toolkit/clock.ts";
import { DriveUploadManager } from "./drive-upload-manager.ts";
import type { DriveUploadItem, DriveUploadQueue } from "./drive-upload-queue.ts";
import { UploadCache } from "./upload-cache.ts";
import { driveWorkers } from "./workers.node.ts";

const MIB = 1024 * 1024;

/**
 * The account is registered before the manager is built, because the manager reads the current
 * user in its constructor. The switch in a later test is then a change from one account to
 * another, not a first sign-in, which would keep the queue.
 */
async function openDrive(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const accounts = openTestDevice(t, cloud.place);
  const platform = openTestPlatform(t, { http: { cloud: cloud.place }, workers: driveWorkers });
  await accounts.quickRegister();
  const netWorker = new NetWorker(platform.workers, systemClock);
  const drive = new DriveUploadManager({ platform, accounts, netWorker, clock: systemClock });
  const cache = path.join(platform.directories.temporary, "upload-cache");
  /** A file as `pickFiles` leaves it. */
  const pick = async (name: string, size: number) => {
    // At most one byte goes through the cache. The copy is stretched to its full size afterwards,
    // so a film of 64 MiB needn't be held in memory.
    const bytes = new File([new Uint8Array(Math.min(size, 1))], name);
    const copy = (await drive.shell.uploadCache.copy(bytes, new AbortController().signal, () => {}))!;
    await using file = await open(copy, "r+");
    await file.truncate(size);
    // Larger files end in a mark of seven bytes: with a size of 30 it starts at 23. The rest stays
    // zero. Files of 0, 1 or 5 bytes get no mark, as there the position could be negative.
    if (size > 20) await file.write("the end", size - 7);
    return { path: copy, name, size, contentType: null };
  };
  // Sorted, so that the tests don't depend on the order in which uploads finish.
  const files = async () => (await drive.api.recentFiles()).items.map(({ name, size }) => [name, size] as const).sort();
  return { cloud, platform, accounts, drive, pick, files, copies: () => readdir(cache) };
}

/**
 * Checks once right after subscribing, since a queue that has already settled may send no further
 * notice. The subscription has to exist before that check, which calls stop.
 */
function settled(queue: DriveUploadQueue, isSettled = () => !queue.uploads.some((item) => item.isWaitingOrRunning)) {
  return new Promise<readonly DriveUploadItem[]>((resolve) => {
    const check = () => {
      if (!isSettled()) return;
      stop();
      resolve(queue.uploads);
    };
    const stop = queue.subscribe(check);
    check();
  });
}

test("a large file goes on with the part that failed, and is there once whatever answers get lost", async (t) => {
  const { cloud, platform, drive, pick, files, copies } = await openDrive(t);
  const { queue } = drive;
  // Only the first request for part 3 is cut off, so a retry of the same part gets through.
  cloud.fail(/uploads\/[\w-]+\/3$/, { cut: "request" }, 1);
  queue.addUploads([await pick("film.mkv", 64 * MIB)], null);
  const [item] = await settled(queue);
  assert.deepEqual([item!.state, queue.failed.count], ["failed", 1]);

  // Takes the numbers of the parts sent since the last call, emptying the cloud's log as it goes.
  // Lines that are not such a PUT drop out.
  const sentParts = () => cloud.requests.splice(0).flatMap((line) => /^PUT .*\/(\d+)$/.exec(line)?.[1] ?? []);
  assert.deepEqual(sentParts(), ["1", "2", "3"]);
  // Here the request arrives and only its answer is lost, so the device sees a failure although
  // all parts are there.
  cloud.fail(/complete$/, { cut: "answer" }, 1);
  // The next try gets another worker.
  await (platform.workers as NodeBackgroundWorkers).stopAll();
  queue.retryUpload(item!);
  await settled(queue);
  assert.deepEqual([item!.state, sentParts()], ["failed", ["3", "4"]]);
  queue.retryUpload(item!);
  await settled(queue);
  // The third try sends no part again, it only has to complete the upload. The list below then
  // holds the film once, not twice.
  assert.deepEqual([item!.state, sentParts(), queue.completed.last], ["done", [], item]);
  assert.deepEqual(await files(), [["film.mkv", 64 * MIB]]);
  const [film] = (await drive.api.recentFiles()).items;
  const { url } = await drive.api.downloadLink(film!.id);
  // A negative range asks for the last seven bytes, which are the mark that pick wrote.
  const end = await platform.http.send({ method: "GET", url, headers: [["range", "bytes=-7"]] });
  assert.equal(await end.text(), "the end");
  // The copy goes in the background.
  await t.waitFor(async () => assert.deepEqual(await copies(), []), { timeout: 10_000 });
});

test("two files are sent at a time, and whoever is cancelled leaves nothing behind", async (t) => {
  const { cloud, drive, pick, files } = await openDrive(t);
  const { queue } = drive;
  cloud.fail(/^\/media\/drive/, { delayMs: 200 }, 2);
  queue.addUploads([await pick("a", 0), await pick("b.txt", 5), await pick("c", 5)], null);
  // Read in the same turn as addUploads, before any answer can arrive: two have started and the
  // third waits for a place.
  assert.deepEqual(
    queue.uploads.map(({ state }) => state),
    ["uploading", "uploading", "queued"],
  );
  queue.cancelUpload(queue.uploads[1]!);
  const uploads = await settled(queue);
  assert.deepEqual(
    uploads.map(({ state }) => state),
    ["done", "cancelled", "done"],
  );
  await uploads[1]!.pendingRelease;
  queue.retryUpload(uploads[1]!);
  await settled(queue);
  assert.deepEqual(await files(), [
    ["a", 0],
    ["b.txt", 5],
    ["c", 5],
  ]);
  // The file was picked without a content type, so this one must have been found out on the way.
  assert.equal((await drive.api.recentFiles()).items.find(({ name }) => name === "b.txt")!.contentType, "text/plain");
});

test("nothing of an account goes on under another one", async (t) => {
  const { cloud, accounts, drive, pick, copies } = await openDrive(t);
  const first = accounts.currentUser.value!.id;
  const { queue } = drive;
  // Without a count the delay holds until it is lifted further down, which keeps uploads under way
  // during the switch.
  cloud.fail(/^\/media\/drive/, { delayMs: 2_000 });
  queue.addUploads([await pick("one", 30), await pick("two", 30), await pick("three", 30)], null);
  // Two run at a time, so two ids mean that the server knows of both uploads and has something to
  // clean up.
  while (queue.uploads.filter(({ uploadId }) => uploadId !== null).length < 2) await new Promise(setImmediate);
  await drive.api.setUpVault("1234", false);

  await accounts.quickRegister();
  assert.equal(drive.api.vaultToken, null);
  assert.notEqual(drive.queue, queue);
  // The old queue is still in hand, but it must not send anything under the new account. Its copy
  // has to go as well.
  queue.addUploads([await pick("late", 1)], null);
  while ((await copies()).length > 0) await new Promise(setImmediate);
  // The names belong to the first account. Asking under the second one gives nothing and doesn't
  // use them up.
  assert.deepEqual(drive.takeInterruptedNames(), []);
  assert.equal((await drive.api.fetchQuota()).usedBytes, 0);

  await accounts.switchTo(accounts.savedAccountById(first)!);
  assert.deepEqual([drive.takeInterruptedNames(), drive.takeInterruptedNames()], [["one", "two", "three"], []]);
  const token = accounts.tokens!.token;
  const { json } = await cloud.call("GET", "/api/v1/drive/quota", { token });
  // No reserved bytes means that the begun uploads were deleted for the first account, although
  // another one had taken over.
  assert.deepEqual([json.used_bytes, json.reserved_bytes], [0, 0]);

  cloud.fail(/^\/media\/drive/, null);
  drive.queue.addUploads([await pick("four", 30)], null);
  await accounts.signOut();
  // Signing out stops the queue first, so no interrupted names are kept, unlike after a switch.
  assert.deepEqual([await copies(), drive.takeInterruptedNames()], [[], []]);
});

test("copies don't outlive the app, and nothing else is ever deleted", async (t) => {
  const { files, directories } = openTestPlatform(t);
  const old = `${directories.temporary}/upload-cache/1/old.txt`;
  await files.append(old, "x");
  const cache = new UploadCache(files, directories.temporary);
  const copy = await cache.copy(new File(["abc"], "../../evil\0.txt"), new AbortController().signal, () => {});
  assert.deepEqual([path.basename(copy!), existsSync(old)], ["evil.txt", false]);

  // The folder above the copy's own, a path that climbs out of the cache, and this very source
  // file: release has to leave them all alone.
  const others = [path.dirname(path.dirname(copy!)), `${path.dirname(copy!)}/../../x`, import.meta.filename];
  for (const other of others) await cache.release(other);
  assert.equal(await files.readText(copy!), "abc");
  await cache.release(copy!);
  assert.deepEqual(await readdir(`${directories.temporary}/upload-cache`), []);
});
