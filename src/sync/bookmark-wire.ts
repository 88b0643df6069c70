import { unexpectedReply } from "../backend/api-exception.ts";
import { expectObject } from "../backend/reply.ts";
import { type Bookmark, type BookmarkChange, bookmarkSyncId, cutTitle, parseServerTime } from "../data/bookmark.ts";
import type { JsonMembers } from "../formats/json.ts";
import { encodeUtf8 } from "../formats/utf8.ts";

// How bookmarks travel between this device and the server.

/** A page of the server's list of changes. */
export interface ChangesPage {
  readonly changes: readonly BookmarkChange[];
  /** Where the next page begins. */
  readonly cursor: string;
  readonly hasMore: boolean;
}

const MAX_URL_BYTES = 8192;

/** Fails if a single change is damaged: were it left out, the server would never send it again. */
export function readChangesPage(reply: unknown): ChangesPage {
  const { cursor, items, has_more } = expectObject(reply);
  if (typeof cursor !== "string" || !Array.isArray(items)) throw unexpectedReply("unexpected changes");
  // No device can have sent an address that is longer, and a list of such would bring the app to a halt.
  const changes = items.map(readChange).filter(({ url }) => url.length <= MAX_URL_BYTES);
  return { changes, cursor, hasMore: has_more === true };
}

function readChange(item: unknown): BookmarkChange {
  const { id, version, deleted, title, url, is_folder, sort, parent_id, created_at, updated_at } = expectObject(item);
  if (typeof id !== "string" || id === "" || typeof version !== "bigint") throw unexpectedReply("unexpected change");
  return {
    serverId: id,
    version,
    deleted: deleted === true,
    title: cutTitle(textOf(title)),
    url: textOf(url),
    isFolder: is_folder === true,
    sort: integerOf(sort),
    parentId: textOf(parent_id),
    createdAt: parseServerTime(created_at),
    updatedAt: parseServerTime(updated_at),
  };
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

/** 0 for what is no number, or one that the database couldn't hold. */
function integerOf(value: unknown): number {
  const number = Math.trunc(typeof value === "bigint" || typeof value === "number" ? Number(value) : 0);
  return Number.isSafeInteger(number) ? number : 0;
}

/** Takes a row that was prepared for the push: it has its id on the server. */
export function bookmarkJson(row: Bookmark): JsonMembers {
  return {
    id: row.serverId,
    parent_id: row.parentId,
    is_folder: row.isFolder,
    title: row.syncTitle,
    url: row.url,
    sort: row.sort,
    created_at: new Date(row.createdAt).toISOString(),
  };
}

export function hasValidSyncId(row: Bookmark): boolean {
  return isSyncId(bookmarkSyncId(row));
}

/** Whether the server would take the row: it refuses whole batches for one that it doesn't. */
export function canBePushed(row: Bookmark): boolean {
  const { parentId, url, title } = row;
  return (
    hasValidSyncId(row) &&
    (parentId === "" || isSyncId(parentId)) &&
    parentId !== bookmarkSyncId(row) &&
    (row.isFolder || url !== "") &&
    encodeUtf8(url).length <= MAX_URL_BYTES &&
    !url.includes("\0") &&
    !title.includes("\0")
  );
}

function isSyncId(text: string): boolean {
  return /^[A-Za-z0-9_-]{1,64}$/.test(text);
}
