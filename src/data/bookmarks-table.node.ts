import type { SQLInputValue } from "node:sqlite";
import type { Clock } from "../toolkit/clock.ts";
import {
  Bookmark,
  type BookmarkChangeRow,
  type BookmarkEdit,
  type BookmarkRow,
  bookmarkColumns,
  bookmarkPushDigest,
  bookmarkSyncCursorKey,
  bookmarkSyncId,
} from "./bookmark.ts";
import type { BookmarkCalls, BookmarkSnapshot, BookmarkToggle } from "./database-calls.ts";
import { writeSetting } from "./settings-table.node.ts";
import { containsPattern, type SqlConnection } from "./sql-connection.node.ts";
import { toStoredTime } from "./stored-time.ts";

/**
 * The bookmarks of all owners, and what their sync must remember.
 *
 * A row that the server knows is never removed at once: it stays as a tombstone (`deleted_at` is set) until
 * the server has been told. Whatever changes on this device counts `local_rev` up, and so a push that is
 * under way never marks a later change as sent.
 */
export class BookmarksTable implements BookmarkCalls {
  readonly #sql: SqlConnection;
  readonly #clock: Clock;
  /**
   * What `#uuidsByServerId` has found for the last page of changes: it holds for the next one unless rows were written.
   */
  #known: { readonly owner: bigint; readonly uuids: UuidsByServerId } | null = null;

  constructor(sql: SqlConnection, clock: Clock) {
    this.#sql = sql;
    this.#clock = clock;
  }

  /** The owner's bookmarks, newest first. */
  list(owner: bigint): BookmarkRow[] {
    return this.#rows("owner = ? AND deleted_at IS NULL AND is_folder = 0 ORDER BY created_at DESC", owner);
  }

  /** The owner's newest bookmarks whose title or address contains the text, whatever the case of its letters. */
  search(owner: bigint, text: string, limit: number): BookmarkRow[] {
    // SQLite knows no more than the case of English letters.
    if (/[^\x20-\x7e]/.test(text)) {
      const contains = (field: string) => field.toLowerCase().includes(text.toLowerCase());
      const found = this.list(owner).filter(([, , , , , , url, title]) => contains(title) || contains(url));
      return found.slice(0, limit);
    }
    const pattern = containsPattern(text);
    if (pattern === null) return [];
    return this.#rows(
      `owner = ?1 AND deleted_at IS NULL AND is_folder = 0 AND (title LIKE ?2 ESCAPE '\\' OR url LIKE ?2 ESCAPE '\\')
       ORDER BY created_at DESC LIMIT ?3`,
      owner,
      pattern,
      BigInt(limit),
    );
  }

  isBookmarked(url: string, owner: bigint): boolean {
    const found = "SELECT 1 FROM bookmarks WHERE url = ? AND owner = ? AND deleted_at IS NULL LIMIT 1";
    return this.#sql.first(found, url, owner) !== null;
  }

  async toggle(url: string, title: string, owner: bigint, isWebPage: boolean): Promise<BookmarkToggle> {
    return this.#sql.transaction(() => {
      const existing = this.#rows("url = ? AND owner = ? AND deleted_at IS NULL AND is_folder = 0", url, owner);
      for (const row of existing) this.#remove(Bookmark.fromRow(row));
      if (existing.length > 0) return "removed";
      if (!isWebPage) return "unchanged";
      const now = toStoredTime(this.#clock.now());
      this.#write(
        "INSERT INTO bookmarks (uuid, owner, url, title, sort, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?)",
        crypto.randomUUID(),
        owner,
        url,
        title,
        this.#nextSort(owner),
        now,
        now,
      );
      return "added";
    });
  }

  async delete(id: bigint): Promise<void> {
    this.#sql.transaction(() => {
      const row = this.#find("id = ?", id);
      if (row) this.#remove(row);
    });
  }

  async edit(id: bigint, title: string, url: string, isWebPage: boolean): Promise<BookmarkEdit> {
    return this.#sql.transaction(() => {
      const row = this.#find("id = ?", id);
      if (!row || row.deletedAt !== null || row.isFolder) return "missing";
      const newUrl = url.trim();
      const newTitle = title.trim() || newUrl;
      if (newUrl !== row.url) {
        if (!isWebPage) return "invalidUrl";
        const others = "owner = ? AND url = ? AND deleted_at IS NULL AND is_folder = 0 AND id != ?";
        if (this.#find(others, row.owner, newUrl, id)) return "duplicate";
      }
      if (newTitle !== row.title || newUrl !== row.url) {
        this.#write(
          "UPDATE bookmarks SET url = ?, title = ?, updated_at = ?, dirty = 1, local_rev = local_rev + 1 WHERE id = ?",
          newUrl,
          newTitle,
          toStoredTime(this.#clock.now()),
          id,
        );
      }
      return "ok";
    });
  }

  /** All rows with unsent changes, tombstones and folders too. */
  async dirty(owner: bigint): Promise<BookmarkRow[]> {
    return this.#rows("owner = ? AND dirty = 1", owner);
  }

  /**
   * Removes bookmarks that were never stored on the server where another one has their address: several devices may
   * bookmark a page before they know of each other. Where none is on the server, the oldest stays.
   *
   * Call it when all of the server's changes are in: a bookmark without a server version isn't on the server then.
   */
  async dropRepeated(owner: bigint): Promise<void> {
    const isLive = "owner = ? AND deleted_at IS NULL AND is_folder = 0";
    const isUnsent = "dirty = 1 AND server_updated_at = 0";
    if (!this.#find(`${isLive} AND ${isUnsent}`, owner)) return;
    this.#write(
      `DELETE FROM bookmarks WHERE id IN (
         SELECT id FROM (
           SELECT id, ${isUnsent} AS unsent, row_number() OVER (PARTITION BY url ORDER BY ${isUnsent}, id) AS place
           FROM bookmarks WHERE ${isLive}
         ) WHERE unsent AND place > 1
       )`,
      owner,
    );
  }

  /** How many bookmarks a person would miss if the unsent changes were lost. */
  async pendingCount(owner: bigint): Promise<number> {
    const count =
      "SELECT count(*) FROM bookmarks WHERE owner = ? AND dirty = 1 AND deleted_at IS NULL AND is_folder = 0";
    return Number(this.#sql.first<[bigint]>(count, owner)![0]);
  }

  /**
   * Marks rows as known to the server, before the request that carries them is sent, and answers them so
   * marked. A row that has changed since its snapshot is left out: a later push takes it.
   */
  async prepareForPush(snapshots: BookmarkSnapshot[]): Promise<BookmarkRow[]> {
    return this.#sql.transaction(() =>
      snapshots.flatMap((snapshot) => {
        const row = this.#find(...matching(snapshot));
        if (!row) return [];
        const { isFolder, parentId, sort, syncTitle, url } = row;
        this.#write(
          "UPDATE bookmarks SET synced = 1, server_id = ?, pushed_digest = ? WHERE id = ?",
          bookmarkSyncId(row),
          row.deletedAt === null ? bookmarkPushDigest(isFolder, parentId, sort, syncTitle, url) : row.pushedDigest,
          row.id,
        );
        return this.#rows("id = ?", row.id);
      }),
    );
  }

  /** The server has taken the rows: tombstones go, and the others have nothing left to send. */
  async acknowledgePushed(snapshots: BookmarkSnapshot[]): Promise<void> {
    this.#sql.transaction(() => {
      for (const snapshot of snapshots) {
        const [where, ...values] = matching(snapshot);
        const isDeleted = snapshot[3];
        const action = isDeleted ? "DELETE FROM bookmarks" : "UPDATE bookmarks SET dirty = 0, synced = 1";
        this.#write(`${action} WHERE ${where}`, ...values);
      }
    });
  }

  /**
   * Takes over one page of the server's changes, and with it the place where the next page starts: both or
   * neither, so that no change is ever skipped.
   */
  async applyChanges(owner: bigint, changes: BookmarkChangeRow[], cursor: string): Promise<void> {
    const uuids = this.#known?.owner === owner ? this.#known.uuids : this.#uuidsByServerId(owner);
    this.#known = null;
    this.#sql.transaction(() => {
      for (const change of changes) this.#apply(owner, change, uuids);
      writeSetting(this.#sql, bookmarkSyncCursorKey(owner), cursor);
    });
    this.#known = { owner, uuids };
  }

  /** What was bookmarked while signed out passes to the account that signs in. */
  async adoptAnonymous(accountId: bigint): Promise<void> {
    this.#write("UPDATE bookmarks SET owner = ?, dirty = 1 WHERE owner = 0", accountId);
  }

  /** Forgets an account on this device. The bookmarks of the signed-out user stay. */
  async clearAccount(accountId: bigint): Promise<void> {
    if (accountId <= 0n) return;
    this.#sql.transaction(() => {
      this.#write("DELETE FROM bookmarks WHERE owner = ?", accountId);
      const key = bookmarkSyncCursorKey(accountId);
      this.#sql.write(`setting:${key}`, "DELETE FROM settings_entries WHERE key = ?", key);
    });
  }

  #remove(row: Bookmark): void {
    if (!row.synced) {
      this.#write("DELETE FROM bookmarks WHERE id = ?", row.id);
      return;
    }
    const now = toStoredTime(this.#clock.now());
    this.#write(
      "UPDATE bookmarks SET deleted_at = ?, updated_at = ?, dirty = 1, local_rev = local_rev + 1 WHERE id = ?",
      now,
      now,
      row.id,
    );
  }

  /** A new bookmark comes after everything at the top level, folders included. */
  #nextSort(owner: bigint): bigint {
    const largest = "SELECT max(sort) FROM bookmarks WHERE owner = ? AND parent_id = '' AND deleted_at IS NULL";
    const [sort] = this.#sql.first<[bigint | null]>(largest, owner)!;
    return (sort !== null && sort > 0n ? sort : 0n) + 1n;
  }

  /** Only the uuids have an index: looking each change up by its server's id would read the table a thousand times. */
  #uuidsByServerId(owner: bigint): UuidsByServerId {
    const rows = this.#sql.all<[string, string]>(
      "SELECT server_id, uuid FROM bookmarks WHERE owner = ? AND server_id != '' ORDER BY id DESC",
      owner,
    );
    return new Map(rows);
  }

  #apply(owner: bigint, change: BookmarkChangeRow, known: UuidsByServerId): void {
    const [serverId, version, isDeleted, parentId, isFolder, sort, url, title] = change;
    let row = known.has(serverId) ? this.#findByUuid(known.get(serverId)!) : null;
    let uuid = serverId;
    if (!row) {
      const namesake = this.#findByUuid(serverId);
      if (namesake?.owner === owner) row = namesake;
      // Another account on this device has the same bookmark.
      else if (namesake) uuid = `s:${owner}:${serverId}`;
    }
    if (row && row.serverUpdatedAt >= version) {
      if (row.serverId !== serverId) this.#markSynced(row.id, serverId, row.serverUpdatedAt);
    } else if (isDeleted) {
      if (!row) return;
      this.#write("DELETE FROM bookmarks WHERE id = ?", row.id);
      if (row.isFolder) this.#detachChildren(owner, serverId);
    } else if (row?.dirty && row.pushedDigest === bookmarkPushDigest(isFolder, parentId, Number(sort), title, url)) {
      // The server repeats what this device has sent: an edit made here since then must stay.
      this.#markSynced(row.id, serverId, version);
    } else {
      if (row) uuid = row.uuid;
      this.#save(uuid, owner, change);
      known.set(serverId, uuid);
    }
  }

  /** The server's state wins over edits of this device that were never sent. */
  #save(uuid: string, owner: bigint, change: BookmarkChangeRow): void {
    const [serverId, version, , parentId, isFolder, sort, url, title, createdAt, updatedAt] = change;
    this.#write(
      `INSERT INTO bookmarks (uuid, owner, parent_id, is_folder, sort, url, title, created_at, updated_at,
         dirty, synced, server_id, server_updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 0, 1, ?, ?)
       ON CONFLICT (uuid) DO UPDATE SET
         parent_id = excluded.parent_id, is_folder = excluded.is_folder, sort = excluded.sort,
         url = excluded.url, title = excluded.title, updated_at = excluded.updated_at, deleted_at = NULL,
         dirty = 0, synced = 1, server_id = excluded.server_id, server_updated_at = excluded.server_updated_at,
         pushed_digest = ''`,
      uuid,
      owner,
      parentId,
      isFolder ? 1n : 0n,
      sort,
      url,
      title,
      createdAt,
      updatedAt,
      serverId,
      version,
    );
  }

  #markSynced(id: bigint, serverId: string, version: bigint): void {
    this.#write(
      "UPDATE bookmarks SET synced = 1, server_id = ?, server_updated_at = ? WHERE id = ?",
      serverId,
      version,
      id,
    );
  }

  /**
   * Moves the bookmarks of a deleted folder to the top level that the server doesn't know yet, and sends them from
   * there.
   */
  #detachChildren(owner: bigint, parentId: string): void {
    this.#write(
      "UPDATE bookmarks SET parent_id = '', dirty = 1 WHERE owner = ? AND parent_id = ? AND synced = 0",
      owner,
      parentId,
    );
  }

  #rows(where: string, ...values: SQLInputValue[]): BookmarkRow[] {
    return this.#sql.all(`SELECT ${bookmarkColumns} FROM bookmarks WHERE ${where}`, ...values);
  }

  #find(where: string, ...values: SQLInputValue[]): Bookmark | null {
    const [row] = this.#rows(`${where} LIMIT 1`, ...values);
    return row ? Bookmark.fromRow(row) : null;
  }

  #findByUuid(uuid: string): Bookmark | null {
    const row = this.#sql.first<BookmarkRow>(selectByUuid, uuid);
    return row && Bookmark.fromRow(row);
  }

  #write(sql: string, ...values: SQLInputValue[]): void {
    this.#known = null;
    this.#sql.write("bookmarks", sql, ...values);
  }
}

const selectByUuid = `SELECT ${bookmarkColumns} FROM bookmarks WHERE uuid = ?`;

type UuidsByServerId = Map<string, string>;

/** The filter that finds a row only in the state of its snapshot. */
function matching([id, updatedAt, localRev, isDeleted]: BookmarkSnapshot): [where: string, ...values: bigint[]] {
  const deletion = isDeleted ? "IS NOT NULL" : "IS NULL";
  return [`id = ? AND updated_at = ? AND local_rev = ? AND deleted_at ${deletion}`, id, updatedAt, localRev];
}
