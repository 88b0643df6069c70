import { parseIsoDate } from "../formats/dates.ts";
import { fromStoredTime, toStoredTime } from "./stored-time.ts";

/** The columns of the table `bookmarks`, in the order in which `BookmarkRow` has their values. */
export const bookmarkColumns =
  "id, uuid, owner, parent_id, is_folder, sort, url, title, created_at, updated_at, deleted_at, " +
  "dirty, synced, server_id, server_updated_at, pushed_digest, local_rev";

export type BookmarkRow = [
  id: bigint,
  uuid: string,
  owner: bigint,
  parentId: string,
  isFolder: bigint,
  sort: bigint,
  url: string,
  title: string,
  createdAt: bigint,
  updatedAt: bigint,
  deletedAt: bigint | null,
  dirty: bigint,
  synced: bigint,
  serverId: string,
  serverUpdatedAt: bigint,
  pushedDigest: string,
  localRev: bigint,
];

type BookmarkFields = Omit<Bookmark, "syncTitle">;

/** A bookmark or folder of one owner, with what the sync knows of it. Times are milliseconds since 1970. */
export class Bookmark {
  readonly id: bigint;
  /** The row's identity on every device. */
  readonly uuid: string;
  /** The account's id; 0 for what was bookmarked while signed out. */
  readonly owner: bigint;
  /** The folder, by its id on the server; "" at the top level. */
  readonly parentId: string;
  readonly isFolder: boolean;
  readonly sort: number;
  readonly url: string;
  readonly title: string;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** Set on a removed row that is kept until the server knows. */
  readonly deletedAt: number | null;
  /** Whether it has changes that the server hasn't confirmed. */
  readonly dirty: boolean;
  readonly synced: boolean;
  /** "" until the row is first sent or received. */
  readonly serverId: string;
  /** The server's version of the row: a number beyond 2^53, not a time. */
  readonly serverUpdatedAt: bigint;
  /** What was last sent, see `bookmarkPushDigest`. */
  readonly pushedDigest: string;
  /** Counts the edits and removals on this device. */
  readonly localRev: number;

  constructor(fields: BookmarkFields) {
    this.id = fields.id;
    this.uuid = fields.uuid;
    this.owner = fields.owner;
    this.parentId = fields.parentId;
    this.isFolder = fields.isFolder;
    this.sort = fields.sort;
    this.url = fields.url;
    this.title = fields.title;
    this.createdAt = fields.createdAt;
    this.updatedAt = fields.updatedAt;
    this.deletedAt = fields.deletedAt;
    this.dirty = fields.dirty;
    this.synced = fields.synced;
    this.serverId = fields.serverId;
    this.serverUpdatedAt = fields.serverUpdatedAt;
    this.pushedDigest = fields.pushedDigest;
    this.localRev = fields.localRev;
  }

  /** The title that the server gets: never empty, at most 1024 code points. */
  get syncTitle(): string {
    return cutTitle(this.title || this.url || this.uuid);
  }

  static fromRow(row: BookmarkRow): Bookmark {
    const [id, uuid, owner, parentId, isFolder, sort, url, title, createdAt, updatedAt, deletedAt, ...sync] = row;
    const [dirty, synced, serverId, serverUpdatedAt, pushedDigest, localRev] = sync;
    return new Bookmark({
      id,
      uuid,
      owner,
      parentId,
      isFolder: isFolder !== 0n,
      sort: Number(sort),
      url,
      title,
      createdAt: fromStoredTime(createdAt),
      updatedAt: fromStoredTime(updatedAt),
      deletedAt: deletedAt === null ? null : fromStoredTime(deletedAt),
      dirty: dirty !== 0n,
      synced: synced !== 0n,
      serverId,
      serverUpdatedAt,
      pushedDigest,
      localRev: Number(localRev),
    });
  }
}

/** `duplicate`: the owner has another bookmark with that address. `missing`: it is no bookmark any more. */
export type BookmarkEdit = "ok" | "invalidUrl" | "duplicate" | "missing";

/** One state of a bookmark, as the server reports it. */
export interface BookmarkChange {
  readonly serverId: string;
  readonly version: bigint;
  readonly deleted: boolean;
  readonly parentId: string;
  readonly isFolder: boolean;
  readonly sort: number;
  readonly url: string;
  readonly title: string;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** A `BookmarkChange` as it is sent to the database worker: an object would take four times as long to read there. */
export type BookmarkChangeRow = [
  serverId: string,
  version: bigint,
  deleted: boolean,
  parentId: string,
  isFolder: boolean,
  sort: bigint,
  url: string,
  title: string,
  createdAt: bigint,
  updatedAt: bigint,
];

export function bookmarkChangeRow(change: BookmarkChange): BookmarkChangeRow {
  const { serverId, version, deleted, parentId, isFolder, sort, url, title, createdAt, updatedAt } = change;
  const times = [toStoredTime(createdAt), toStoredTime(updatedAt)] as const;
  return [serverId, version, deleted, parentId, isFolder, BigInt(sort), url, title, ...times];
}

const MAX_TITLE = 1024;

/** The part of a title that the server takes: `MAX_TITLE` code points, each one or two units of the text. */
export function cutTitle(title: string): string {
  return title.length <= MAX_TITLE ? title : [...title.substring(0, 2 * MAX_TITLE)].slice(0, MAX_TITLE).join("");
}

/** The id under which the server knows the row, or will know it. */
export function bookmarkSyncId(row: Pick<Bookmark, "serverId" | "uuid">): string {
  return row.serverId || row.uuid;
}

/** Tells whether a state from the server is the one that was sent. Stored and compared as text. */
export function bookmarkPushDigest(
  isFolder: boolean,
  parentId: string,
  sort: number,
  title: string,
  url: string,
): string {
  return JSON.stringify([title, url, isFolder, sort, parentId]);
}

/** The settings key of the place up to which an account's changes have been fetched from the server. */
export function bookmarkSyncCursorKey(accountId: bigint): string {
  return `bookmark_sync_since_${accountId}`;
}

/** The moment that a server's text names; 1970 for anything else. */
export function parseServerTime(value: unknown): number {
  return (typeof value === "string" ? parseIsoDate(value) : null) ?? 0;
}
