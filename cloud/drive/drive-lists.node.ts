import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import { limitOf } from "./browsing.node.ts";
import type { DriveServices } from "./drive-services.node.ts";
import { categories, type Entry, searchable } from "./entries.node.ts";

const ARRIVALS = 50;
const RESUMED = 50;
/** A video counts as begun from this position on, and as watched when less than the rest is left. */
const BEGINNING_MS = 5_000;
const END_MS = 30_000;
const END_PART = 0.95;
const MINUTE_MS = 60_000;

/** Lists of files from the whole drive. Private and deleted ones are never among them. */
export function driveListRoutes(drive: DriveServices): Routes {
  const { database, now, entries } = drive;
  // What other devices send is news from the first sign-in on.
  database.create(`
    CREATE TABLE IF NOT EXISTS drive_seen (
      account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, device TEXT NOT NULL, at INTEGER NOT NULL,
      PRIMARY KEY (account, device)
    ) STRICT, WITHOUT ROWID;
    INSERT OR IGNORE INTO drive_seen SELECT account, device, seen_at FROM sessions;
    CREATE TRIGGER IF NOT EXISTS drive_first_seen AFTER INSERT ON sessions BEGIN
      INSERT OR IGNORE INTO drive_seen VALUES (NEW.account, NEW.device, NEW.seen_at);
    END;
    CREATE TABLE IF NOT EXISTS drive_positions (
      entry TEXT PRIMARY KEY REFERENCES drive_entries ON DELETE CASCADE,
      position INTEGER NOT NULL, duration INTEGER NOT NULL, at INTEGER NOT NULL
    ) STRICT;
  `);

  /**
   * A month of the timeline. A photo stands where it was taken, by the clock of its camera; what doesn't tell that stands
   * where it came, by the clock of whoever looks.
   */
  const photosOf = (request: CloudRequest, account: string, category: string | null, month: string) => {
    const zone = zoneOf(request);
    const [start, end] = monthOf(month);
    return newestFirst(
      request,
      (last, limit) => database.all<Entry & { at: number }>`
        SELECT * FROM (
          SELECT e.*, coalesce(taken, added + ${zone}) AS at FROM drive_entries e LEFT JOIN drive_taken USING (content)
          WHERE account = ${account} AND folder = 0 AND private = 0 AND trash IS NULL
            AND (${category} IS NULL OR category = ${category})
        )
        WHERE at >= ${start} AND at < ${end} AND (at, id) < (${last.at}, ${last.id})
        ORDER BY at DESC, id DESC LIMIT ${limit}`,
      (file) => drive.fileOf(file),
    );
  };

  return {
    "GET /api/v1/drive/quota": (request) => {
      const { account } = drive.callerOf(request);
      return {
        used_bytes: entries.usedBytes(account),
        reserved_bytes: drive.reservedBytes(account),
        limit_bytes: drive.entitlements.of(account).storageBytes,
      };
    },

    "GET /api/v1/drive/files/categories": (request) => {
      const rows = database.all<{ category: string; count: number; bytes: number }>`
        SELECT category, count(*) AS count, sum(size) AS bytes FROM drive_entries
        WHERE account = ${drive.callerOf(request).account} AND folder = 0 AND private = 0 AND trash IS NULL
        GROUP BY category`;
      return { items: categories.map((category) => ({ category, count: 0, bytes: 0, ...rows.find(isOf(category)) })) };
    },

    "GET /api/v1/drive/files/recent": (request) => {
      const { query } = request;
      const { account } = drive.callerOf(request);
      const category = categoryOf(query.get("category"));
      const month = query.get("month");
      if (month !== null) return photosOf(request, account, category, month);
      return newestFirst(
        request,
        (last, limit) => database.all<Entry & { at: number }>`
          SELECT *, added AS at FROM drive_entries
          WHERE account = ${account} AND folder = 0 AND private = 0 AND trash IS NULL
            AND (${category} IS NULL OR category = ${category}) AND (added, id) < (${last.at}, ${last.id})
          ORDER BY added DESC, id DESC LIMIT ${limit}`,
        (file) => drive.fileOf(file),
      );
    },

    "GET /api/v1/drive/files/timeline": (request) => {
      const months = database.all<{ month: string; count: number }>`
        SELECT strftime('%Y-%m', coalesce(taken, added + ${zoneOf(request)}) / 1000, 'unixepoch') AS month,
          count(*) AS count
        FROM drive_entries LEFT JOIN drive_taken USING (content)
        WHERE account = ${drive.callerOf(request).account} AND folder = 0 AND private = 0 AND trash IS NULL
          AND category = ${categoryOf(request.query.get("category"))}
        GROUP BY month ORDER BY month DESC`;
      return { months };
    },

    "GET /api/v1/drive/files/search": (request) => {
      const { account } = drive.callerOf(request);
      const text = searchable(request.query.get("q") ?? "");
      const page = newestFirst(
        request,
        (last, limit) => database.all<Entry & { at: number }>`
          SELECT *, added AS at FROM drive_entries
          WHERE account = ${account} AND private = 0 AND trash IS NULL AND instr(searchable, ${text}) > 0
            AND (added, id) < (${last.at}, ${last.id})
          ORDER BY added DESC, id DESC LIMIT ${limit}`,
        (file) => drive.fileOf(file),
      );
      const { total } = database.one<{ total: number }>`
        SELECT count(*) AS total FROM drive_entries
        WHERE account = ${account} AND private = 0 AND trash IS NULL AND instr(searchable, ${text}) > 0`!;
      return { ...page, total };
    },

    "GET /api/v1/drive/files/starred": (request) =>
      newestFirst(
        request,
        (last, limit) => database.all<Entry & { at: number }>`
          SELECT *, added AS at FROM drive_entries
          WHERE account = ${drive.callerOf(request).account} AND private = 0 AND trash IS NULL AND starred = 1
            AND (added, id) < (${last.at}, ${last.id})
          ORDER BY added DESC, id DESC LIMIT ${limit}`,
        (file) => drive.fileOf(file),
      ),

    "GET /api/v1/drive/files/arrivals": (request) => {
      const { account, device } = drive.callerOf(request);
      const arrived = database.all<Entry>`
        SELECT * FROM drive_entries
        WHERE account = ${account} AND private = 0 AND trash IS NULL AND device <> ${device}
          AND added > (SELECT at FROM drive_seen WHERE account = ${account} AND device = ${device})
        ORDER BY added DESC, id DESC`;
      return { count: arrived.length, items: arrived.slice(0, ARRIVALS).map((file) => drive.fileOf(file)) };
    },

    "POST /api/v1/drive/files/arrivals/seen": (request) => {
      const { account, device } = drive.callerOf(request);
      database.run`INSERT OR REPLACE INTO drive_seen VALUES (${account}, ${device}, ${now()})`;
    },

    "GET /api/v1/drive/files/resume": (request) => {
      const rows = database.all<Entry & { position: number; duration: number; at: number }>`
        SELECT e.*, position, duration, at FROM drive_positions JOIN drive_entries e ON e.id = entry
        WHERE account = ${drive.callerOf(request).account} AND private = 0 AND trash IS NULL AND category = 'video'
        ORDER BY at DESC LIMIT ${RESUMED}`;
      return {
        items: rows.map((row) => ({
          file: drive.fileOf(row),
          position_ms: row.position,
          duration_ms: row.duration,
          // Not the time: the clocks of phones are off.
          age_ms: now() - row.at,
        })),
      };
    },

    "POST /api/v1/drive/files/:id/position": async (request) => {
      const fields = await request.json();
      const [position, duration] = [fields.integer("position_ms"), fields.integer("duration_ms")];
      const { account } = drive.callerOf(request);
      const entry = entries.findAnywhere(account, request.params.id!);
      if (!entry || entry.trash !== null) throw new CloudError("not_found");
      // What is watched in private is nobody's business, also when the space is locked by now.
      if (entry.private || position < BEGINNING_MS || duration <= 0) return;
      if (duration - position < END_MS || position >= duration * END_PART) {
        database.run`DELETE FROM drive_positions WHERE entry = ${entry.id}`;
      } else {
        database.run`INSERT OR REPLACE INTO drive_positions VALUES (${entry.id}, ${position}, ${duration}, ${now()})`;
      }
    },
  };
}

interface Moment {
  readonly id: string;
  readonly at: number;
}

const latest: Moment = { id: "", at: Number.MAX_SAFE_INTEGER };

/** A page of a list that begins with the newest. The cursor tells which one was the last. */
export function newestFirst<Row extends Moment>(
  request: CloudRequest,
  read: (last: Moment, limit: number) => readonly Row[],
  show: (row: Row) => unknown,
): { items: unknown[]; next_cursor: string | null } {
  const cursor = request.query.get("cursor");
  const [, at, id] = /^(-?\d{1,15})\.([\w-]{1,64})$/.exec(cursor ?? "") ?? [];
  if (cursor !== null && id === undefined) throw new CloudError("bad_request");
  const limit = limitOf(request);
  const rows = read(id === undefined ? latest : { at: Number(at), id }, limit + 1);
  const page = rows.slice(0, limit);
  const last = page.at(-1);
  return { items: page.map(show), next_cursor: last && rows.length > limit ? `${last.at}.${last.id}` : null };
}

function isOf(category: string) {
  return (row: { readonly category: string }) => row.category === category;
}

function categoryOf(text: string | null): string | null {
  if (text !== null && !categories.some((category) => category === text)) throw new CloudError("bad_request");
  return text;
}

/** How far the person's clock is ahead of UTC, in milliseconds. */
function zoneOf({ query }: CloudRequest): number {
  const text = query.get("tz") ?? "0";
  if (!/^-?\d{1,4}$/.test(text)) throw new CloudError("bad_request");
  return Number(text) * MINUTE_MS;
}

/** From the first moment of the month to the first one after it. */
function monthOf(month: string): readonly [start: number, end: number] {
  const [, year, number] = /^(\d{4})-(\d\d)$/.exec(month) ?? [];
  if (number === undefined) throw new CloudError("bad_request");
  return [Date.UTC(Number(year), Number(number) - 1), Date.UTC(Number(year), Number(number))];
}
