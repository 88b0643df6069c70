/*
 * Checks that the listing reaches far places with one or two requests, counts again after a reload
 * and reports failures. `open` builds a listing over an in-memory server that works out each entry
 * from its index and logs page requests as short texts in `asked`. The tests move the window or
 * change `server`, let pending promises run, then compare the log, the extent and the entries.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settled } from "node:timers/promises";
import type { DriveApi, DriveListQuery } from "./drive-api.ts";
import { DriveFile } from "./drive-file.ts";
import { DriveFolderListing } from "./drive-folder-listing.ts";

/**
 * Folders and files add up to 100,000 entries. `startIndex` counts from the top of the whole
 * folder, folders included, so the first bucket starts at 700.
 */
const stats = {
  folders: 700,
  files: 99_300,
  buckets: [
    { label: "A", seek: "first A", startIndex: 700 },
    { label: "B", seek: "first B", startIndex: 4_900 },
    { label: "C", seek: "first C", startIndex: 5_001 },
  ],
};

test("any place in a large folder is one request away", async () => {
  const { listing, asked } = open();
  await settled();
  // Emptying the log with `splice` leaves only the requests of the next step to compare there.
  assert.deepEqual(asked.splice(0), ["", "after 200"]);
  assert.equal(listing.knownExtent, 100_000);

  // 5,000 is 100 past the start of B, and C starts just after it. 650 lies in the page from 600,
  // still among the folders, so it is counted from the top. 99,990 lies in the page from 99,800,
  // which is 94,799 past the start of C and ends at the total, so no second request follows.
  const places: [first: number, ...requests: string[]][] = [
    [5_000, "first B + 100", "after 5200"],
    [650, "0 + 600", "after 800"],
    [99_990, "first C + 94799"],
  ];
  for (const [first, ...requests] of places) {
    listing.files.setWindow(first, first + 9);
    listing.files.resume();
    await settled();
    assert.deepEqual(asked.splice(0), requests);
    assert.equal(listing.files.itemAt(first)?.name, `entry ${first}`);
  }
});

test("a folder that has changed is counted anew, and failures are told", async () => {
  const { listing, server, failures } = open();
  await settled();
  // A copy, because `stats` is shared by both tests.
  server.stats = { ...stats, files: 10 };
  await listing.reload();
  assert.equal(listing.knownExtent, 710);

  // The stats and the first page both fail, but they are awaited together, so one reload reports
  // once.
  server.failure = new Error("no connection");
  await listing.reload();
  assert.equal(failures(), 1);
  assert.equal(listing.files.itemAt(0)?.name, "entry 0");

  // Disposed while the requests are under way: the reload still settles, but its failure is no
  // longer told.
  const late = listing.reload();
  listing.dispose();
  await late;
  assert.equal(failures(), 1);
});

/** A folder of as many entries as `stats` says, and what it was asked for. */
function open() {
  const server: { stats: typeof stats; failure: Error | null } = { stats, failure: null };
  const asked: string[] = [];
  const api = {
    async fileStats() {
      if (server.failure) throw server.failure;
      return server.stats;
    },
    async listFiles({ limit, cursor, seek, skip = 0 }: DriveListQuery) {
      if (server.failure) throw server.failure;
      asked.push(cursor ? `after ${cursor}` : skip || seek ? `${seek ?? 0} + ${skip}` : "");
      // A cursor is the index of the next entry as text. Otherwise the bucket's start and `skip`
      // add up: "first B" and 100 give 4,900 + 100 = 5,000.
      const start = cursor ? Number(cursor) : (stats.buckets.find((b) => b.seek === seek)?.startIndex ?? 0) + skip;
      const total = server.stats.folders + server.stats.files;
      const end = Math.min(start + limit, total);
      const items = Array.from({ length: end - start }, (_, i) => entry(start + i));
      return { items, nextCursor: end < total ? String(end) : null };
    },
  };
  let count = 0;
  const folder = { parent: null, sort: "name", order: "asc" } as const;
  const listing = new DriveFolderListing(api as unknown as DriveApi, folder, () => count++);
  return { listing, server, asked, failures: () => count };
}

function entry(index: number): DriveFile {
  const fields = { parentId: null, size: 0, contentType: "", addedAt: 0, starred: false, thumbUrl: null };
  return new DriveFile({ ...fields, id: String(index), name: `entry ${index}`, isFolder: index < 700 });
}
