import type { BookmarkChangeRow, BookmarkEdit, BookmarkRow } from "./bookmark.ts";
import type { HistoryRow } from "./history-entry.ts";
import type { PinResult, SpeedDialSite } from "./speed-dial-site.ts";

/** What the database worker is started with. */
export interface DatabaseOptions {
  readonly path: string;
  readonly temporaryDirectory: string;
}

/**
 * What the page asks of the database worker. Each call is one transaction over there: the page never holds
 * one open, and it sends no SQL.
 */
export interface SettingsCalls {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  /** Keeps a value in memory, and stores it when the app ends. A later `set` takes its place. */
  hold(key: string, value: string): Promise<void>;
}

export interface HistoryCalls {
  recordVisit(url: string, title: string): Promise<void>;
  updateTitle(url: string, title: string): Promise<void>;
  /** Both deletions answer how many entries there were. */
  deleteEntry(id: bigint): Promise<number>;
  clear(): Promise<number>;
}

export interface SpeedDialCalls {
  pin(url: string, title: string): Promise<PinResult>;
  remove(url: string, pinned: boolean): Promise<void>;
}

export type BookmarkToggle = "added" | "removed" | "unchanged";

/** A bookmark in the state in which it was read: any later edit or removal differs in one of these. */
export type BookmarkSnapshot = [id: bigint, updatedAt: bigint, localRev: bigint, isDeleted: boolean];

export interface BookmarkCalls {
  /** Whether an address may be bookmarked is known only to the page: `isWebPage`. */
  toggle(url: string, title: string, owner: bigint, isWebPage: boolean): Promise<BookmarkToggle>;
  delete(id: bigint): Promise<void>;
  edit(id: bigint, title: string, url: string, isWebPage: boolean): Promise<BookmarkEdit>;
  dirty(owner: bigint): Promise<BookmarkRow[]>;
  dropRepeated(owner: bigint): Promise<void>;
  pendingCount(owner: bigint): Promise<number>;
  prepareForPush(snapshots: BookmarkSnapshot[]): Promise<BookmarkRow[]>;
  acknowledgePushed(snapshots: BookmarkSnapshot[]): Promise<void>;
  applyChanges(owner: bigint, changes: BookmarkChangeRow[], cursor: string): Promise<void>;
  adoptAnonymous(accountId: bigint): Promise<void>;
  clearAccount(accountId: bigint): Promise<void>;
}

/** The queries that can be watched, with their arguments and results. */
export interface WatchableQueries {
  history(text: string, limit: number): HistoryRow[];
  bookmarks(owner: bigint): BookmarkRow[];
  bookmarkSearch(owner: bigint, text: string, limit: number): BookmarkRow[];
  isBookmarked(url: string, owner: bigint): boolean;
  speedDial(): SpeedDialSite[];
}

export interface WatchCalls {
  /** Answers when the first result has been delivered. The page chooses the number of each watch. */
  watch(id: bigint, query: keyof WatchableQueries, args: unknown[]): Promise<void>;
  unwatch(id: bigint): Promise<void>;
}

/**
 * The page's side takes the results one after another, each in the form of `StandardCodec`. It answers
 * whether the watch is still wanted.
 */
export interface WatchListener {
  deliver(id: bigint, result: Uint8Array): Promise<boolean>;
  fail(id: bigint, message: string): Promise<boolean>;
}
