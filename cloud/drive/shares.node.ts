/*
 * Keeps a table of codes that stand for files, and answers the routes that make, list and withdraw
 * a code, look one up and save the file behind it. A row points at the entry and copies nothing
 * from it, so name and size are read by a join whenever somebody asks. Looking up and saving both
 * go through findByCode, which holds the rules on expiry and trash in one place. Saving adds an
 * entry of the caller's own with the same content value, so no bytes pass through here.
 */
import { CloudError } from "../cloud-error.ts";
import type { CloudRequest } from "../cloud-request.node.ts";
import type { Routes } from "../subject.node.ts";
import { newTypedCode } from "../typed-code.node.ts";
import { newestFirst } from "./drive-lists.node.ts";
import type { DriveServices } from "./drive-services.node.ts";
import { type Entry, newId } from "./entries.node.ts";
import type { Jobs } from "./jobs.node.ts";

interface Share {
  readonly id: string;
  readonly code: string;
  /**
   * Milliseconds since 1970, or null for a code that doesn't run out.
   */
  readonly expires: number | null;
  readonly name: string;
  readonly size: number;
}

const DAY_MS = 24 * 60 * 60_000;
/**
 * 0 asks for a code without an end. Anything not listed, such as 3, is refused with bad_request.
 */
const ALLOWED_DAYS: readonly number[] = [0, 1, 7, 30];

/** Files that others may copy into their drives, if they know the code. */
export function shareRoutes(drive: DriveServices, jobs: Jobs): Routes {
  const { database, entries, now } = drive;
  // The trigger ends the codes of a file once it becomes private, and making the file public again
  // doesn't bring them back. The first index has the order in which the list is paged.
  database.create(`
    CREATE TABLE IF NOT EXISTS drive_shares (
      id TEXT PRIMARY KEY, account TEXT NOT NULL, entry TEXT NOT NULL REFERENCES drive_entries ON DELETE CASCADE,
      code TEXT NOT NULL UNIQUE, created INTEGER NOT NULL, expires INTEGER
    ) STRICT;
    CREATE INDEX IF NOT EXISTS drive_shares_of ON drive_shares (account, created, id);
    CREATE INDEX IF NOT EXISTS drive_shares_by_entry ON drive_shares (entry);
    CREATE TRIGGER IF NOT EXISTS drive_private_shares AFTER UPDATE OF private ON drive_entries WHEN NEW.private = 1 BEGIN
      DELETE FROM drive_shares WHERE entry = NEW.id;
    END;
  `);

  /** The file behind a code, while it can be had. */
  const findByCode = (request: CloudRequest): Entry => {
    // The result isn't used: a code works for accounts other than the one that made it.
    drive.callerOf(request);
    // " ab12 " is looked up as "AB12". Unknown, expired and trashed all give the same answer, and
    // a code has already expired in the millisecond that `expires` names.
    const file = database.one<Entry>`
      SELECT e.* FROM drive_shares s JOIN drive_entries e ON e.id = s.entry
      WHERE code = ${request.params.code!.trim().toUpperCase()} AND trash IS NULL
        AND (expires IS NULL OR expires > ${now()})`;
    if (!file) throw new CloudError("share_not_found");
    return file;
  };

  return {
    "POST /api/v1/drive/shares": async (request) => {
      const fields = await request.json();
      const caller = drive.callerOf(request);
      const days = fields.integer("expires_days");
      const file = entries.find(caller, fields.text("file_id"));
      // This comes before the folder test, so a private folder is refused as private and not as a
      // bad request.
      if (file.private) throw new CloudError("vault_not_shareable");
      if (file.folder || !ALLOWED_DAYS.includes(days)) throw new CloudError("bad_request");
      const code = newTypedCode();
      // For 7 days at time 1,000 this is 1,000 + 7 * 86,400,000 = 604,801,000.
      const share = { id: newId(), code, expires: days === 0 ? null : now() + days * DAY_MS };
      database.run`INSERT INTO drive_shares (id, account, entry, code, created, expires)
        VALUES (${share.id}, ${caller.account}, ${file.id}, ${code}, ${now()}, ${share.expires})`;
      return shareJson({ ...share, name: file.name, size: file.size });
    },
    "GET /api/v1/drive/shares": (request) =>
      newestFirst(
        request,
        (last, limit) => database.all<Share & { at: number }>`
          SELECT s.id, code, expires, name, size, created AS at FROM drive_shares s JOIN drive_entries e ON e.id = s.entry
          WHERE s.account = ${drive.callerOf(request).account} AND (created, s.id) < (${last.at}, ${last.id})
          ORDER BY created DESC, s.id DESC LIMIT ${limit}`,
        (share) => shareJson(share),
      ),
    "DELETE /api/v1/drive/shares/:id": (request) => {
      const { account } = drive.callerOf(request);
      // Somebody else's share matches no row, so it is answered like one that doesn't exist.
      const gone = database.run`DELETE FROM drive_shares WHERE id = ${request.params.id!} AND account = ${account}`;
      if (gone === 0) throw new CloudError("not_found");
    },
    "GET /api/v1/drive/shares/code/:code": (request) => {
      const { name, size } = findByCode(request);
      return { name, size };
    },
    "POST /api/v1/drive/shares/code/:code/save": async (request) => {
      const fields = await request.json();
      const caller = drive.callerOf(request);
      const parent = entries.folder(caller, fields.optionalText("parent_id"));
      const { name, size, type, content } = findByCode(request);
      // The room is that of the account that saves, and it must be checked before the entry is
      // added.
      drive.ensureRoom(caller.account, size);
      entries.addFile({ account: caller.account, device: null, name, size, type, content }, parent);
      return jobs.done(caller.account, "save");
    },
  };
}

function shareJson({ id, code, name, size, expires }: Share) {
  return { id, code, name, size, expires_at: expires === null ? null : new Date(expires).toISOString() };
}
