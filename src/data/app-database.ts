import { isWebPageUrl } from "../addresses/page-kinds.ts";
import { HookList } from "../base/hook-slot.ts";
import type { Messenger } from "../platform/messenger.ts";
import { remoteService, serveService } from "../platform/remote-service.ts";
import { Bookmark, type BookmarkChange, type BookmarkEdit, bookmarkChangeRow } from "./bookmark.ts";
import type {
  BookmarkCalls,
  BookmarkSnapshot,
  BookmarkToggle,
  HistoryCalls,
  SettingsCalls,
  SpeedDialCalls,
  WatchCalls,
  WatchListener,
} from "./database-calls.ts";
import { HistoryEntry } from "./history-entry.ts";
import { type LiveQuery, OpenWatches } from "./live-query.ts";
import type { PinResult, SpeedDialSite } from "./speed-dial-site.ts";
import { toStoredTime } from "./stored-time.ts";

/**
 * The app's one database: settings, history and bookmarks.
 *
 * Each operation is one call to the worker that holds the file, and is on the disk when it settles. Failures
 * of the database reach the caller.
 */
export class AppDatabase {
  /** Hooks of services that keep something of visited pages, too: each clears its own. */
  readonly onHistoryCleared = new HookList<() => Promise<unknown>>();
  readonly #settings: SettingsCalls;
  readonly #history: HistoryCalls;
  readonly #bookmarks: BookmarkCalls;
  readonly #speedDial: SpeedDialCalls;
  readonly #watches: OpenWatches;

  /** Takes the connection of `openAppDatabaseConnection`. */
  constructor(connection: Messenger) {
    this.#settings = remoteService<SettingsCalls>(connection, "settings");
    this.#history = remoteService<HistoryCalls>(connection, "history");
    this.#bookmarks = remoteService<BookmarkCalls>(connection, "bookmarks");
    this.#speedDial = remoteService<SpeedDialCalls>(connection, "speedDial");
    this.#watches = new OpenWatches(remoteService<WatchCalls>(connection, "live"));
    serveService<WatchListener>(connection, "watches", this.#watches);
  }

  /** Null for a key that was never written. */
  getSetting(key: string): Promise<string | null> {
    return this.#settings.get(key);
  }

  /** Of several writes to one key the last one stays, also when nobody awaits them. */
  setSetting(key: string, value: string): Promise<void> {
    return this.#settings.set(key, value);
  }

  /**
   * For values that change too often to be written each time. The database worker holds the value and writes it when
   * the app ends, since a busy page is ended before it could send anything more. A later `setSetting` takes its place.
   */
  holdSetting(key: string, value: string): Promise<void> {
    return this.#settings.hold(key, value);
  }

  /** Only web pages leave a trace in the history, not the app's own pages. */
  async recordVisit(url: string, title: string): Promise<void> {
    if (isWebPageUrl(url)) await this.#history.recordVisit(url, title);
  }

  async updateHistoryTitle(url: string, title: string): Promise<void> {
    await this.#history.updateTitle(url, title);
  }

  /** The newest entries whose title or address contains the text; all of them for an empty one. */
  searchHistory(text: string, limit = 500): LiveQuery<HistoryEntry[]> {
    return this.#watches.query("history", text, limit).map((rows) => rows.map(HistoryEntry.fromRow));
  }

  /** Answers how many entries there were: 0 or 1. */
  deleteHistoryEntry(id: bigint): Promise<number> {
    return this.#history.deleteEntry(id);
  }

  async clearHistory(): Promise<number> {
    // The history goes first: some hooks take seconds, and it must be gone even when the app is closed by then.
    const cleared = this.#history.clear();
    const all = await Promise.allSettled([cleared, ...this.onHistoryCleared.all.map((clear) => clear())]);
    // By now everything is cleared that can be; a failure tells the person that something is left.
    for (const one of all) if (one.status === "rejected") throw one.reason;
    return cleared;
  }

  /** The home page's sites, and again whenever visits or settings have changed them. */
  watchTableChanges(): LiveQuery<SpeedDialSite[]> {
    return this.#watches.query("speedDial");
  }

  loadSpeedDial(): Promise<SpeedDialSite[]> {
    return this.watchTableChanges().first();
  }

  pinSpeedDialSite(url: string, title: string): Promise<PinResult> {
    return this.#speedDial.pin(url, title);
  }

  /** Keeps a site off the home page, however often one goes there. `pinned`: also unpins it. */
  removeSpeedDialSite(url: string, { pinned }: { pinned: boolean }): Promise<void> {
    return this.#speedDial.remove(url, pinned);
  }

  /** Bookmarks the page, or removes its bookmarks when it has some. `owner` is the account's id, 0 without one. */
  toggleBookmark(url: string, title: string, owner: bigint): Promise<BookmarkToggle> {
    return this.#bookmarks.toggle(url, title, owner, isWebPageUrl(url));
  }

  deleteBookmark(id: bigint): Promise<void> {
    return this.#bookmarks.delete(id);
  }

  /** An empty title becomes the address. */
  editBookmark(id: bigint, title: string, url: string): Promise<BookmarkEdit> {
    return this.#bookmarks.edit(id, title, url, isWebPageUrl(url.trim()));
  }

  /** The owner's bookmarks without folders, newest first. */
  watchBookmarks(owner: bigint): LiveQuery<Bookmark[]> {
    return this.#watches.query("bookmarks", owner).map((rows) => rows.map(Bookmark.fromRow));
  }

  /** The owner's newest bookmarks whose title or address contains the text. */
  searchBookmarks(owner: bigint, text: string, limit: number): LiveQuery<Bookmark[]> {
    return this.#watches.query("bookmarkSearch", owner, text, limit).map((rows) => rows.map(Bookmark.fromRow));
  }

  watchIsBookmarked(url: string, owner: bigint): LiveQuery<boolean> {
    return this.#watches.query("isBookmarked", url, owner);
  }

  /** Everything that the sync has to send: tombstones and folders too. */
  async dirtyBookmarks(owner: bigint): Promise<Bookmark[]> {
    return (await this.#bookmarks.dirty(owner)).map(Bookmark.fromRow);
  }

  /** Removes what needn't be sent because another bookmark has its address. Call it when all of the server's changes are in. */
  dropRepeatedBookmarks(owner: bigint): Promise<void> {
    return this.#bookmarks.dropRepeated(owner);
  }

  /** How many bookmarks the server hasn't got yet. */
  pendingBookmarkCount(owner: bigint): Promise<number> {
    return this.#bookmarks.pendingCount(owner);
  }

  /**
   * Claims rows for a push, before it is sent, and answers them as they are now. A row that was changed since
   * it was read is left to the next push.
   */
  async prepareBookmarksForPush(rows: readonly Bookmark[]): Promise<Bookmark[]> {
    return (await this.#bookmarks.prepareForPush(rows.map(snapshotOf))).map(Bookmark.fromRow);
  }

  /** After the push: takes what was prepared for it. Rows that were changed meanwhile stay dirty. */
  acknowledgePushedBookmarks(rows: readonly Bookmark[]): Promise<void> {
    return this.#bookmarks.acknowledgePushed(rows.map(snapshotOf));
  }

  /**
   * Stores a page of changes from the server together with the cursor that follows it, or nothing of both.
   * The cursor is the setting `bookmarkSyncCursorKey`.
   */
  applyBookmarkChanges(owner: bigint, changes: readonly BookmarkChange[], cursor: string): Promise<void> {
    return this.#bookmarks.applyChanges(owner, changes.map(bookmarkChangeRow), cursor);
  }

  /** Hands what was bookmarked while signed out to the account that has signed in. */
  adoptAnonymousBookmarks(accountId: bigint): Promise<void> {
    return this.#bookmarks.adoptAnonymous(accountId);
  }

  /** Removes an account's bookmarks from this device, not from the server. */
  clearAccountBookmarks(accountId: bigint): Promise<void> {
    return this.#bookmarks.clearAccount(accountId);
  }
}

function snapshotOf(row: Bookmark): BookmarkSnapshot {
  return [row.id, toStoredTime(row.updatedAt), BigInt(row.localRev), row.deletedAt !== null];
}
