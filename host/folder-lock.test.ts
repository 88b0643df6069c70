/*
 * Takes, refuses and releases the lock within one process, as each call opens a database
 * connection of its own.
 */
import assert from "node:assert/strict";
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { test } from "node:test";
import { lockFolder } from "./folder-lock.node.ts";

test("a folder is locked once, also with a lock that was damaged", async (t) => {
  const folder = await mkdtemp(path.join(tmpdir(), "lock-"));
  t.after(() => rm(folder, { recursive: true }));
  // This is no SQLite database, so lockFolder has to delete the file and try again.
  await writeFile(path.join(folder, "host.lock"), "x".repeat(5000));
  const lock = lockFolder(folder);
  assert.ok(lock);
  assert.equal(lockFolder(folder), null);
  assert.deepEqual(await readdir(folder), ["host.lock"], "nothing needs room, which a full disk doesn't have");
  lock.release();
  lockFolder(folder)!.release();
});
