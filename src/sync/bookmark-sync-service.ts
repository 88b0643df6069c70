import type { AccountManager } from "../account/account-manager.ts";
import { ApiException, hasErrorCode } from "../backend/api-exception.ts";
import type { AppDatabase } from "../data/app-database.ts";
import { type Bookmark, bookmarkSyncCursorKey } from "../data/bookmark.ts";
import { debugPrint } from "../toolkit/error-reporter.ts";
import { bookmarkJson, type ChangesPage, canBePushed, hasValidSyncId, readChangesPage } from "./bookmark-wire.ts";

const PATH = "/api/v1/sync/bookmarks";
const PAGE_LIMIT = "1000";
const MAX_BATCH = 500;
/** How many changes are stored at once. */
const STEP = 250;

/** One sync of one account. */
interface Job {
  readonly accountId: bigint;
  /** Null for the signed-in account: the client knows its token. */
  readonly token: string | null;
  /** Fails when the job is wanted no longer. */
  ensureWanted(): void;
}

class JobStopped extends Error {}

/**
 * Brings an account's bookmarks on this device and on the server together: first it takes over what has changed
 * there, then it sends what has changed here. Where both have, the server's row wins.
 *
 * A request without a token is made in the name of whoever is signed in at that moment. So each job looks directly
 * before every request whether its account still is, or one account's bookmarks would end up with another.
 */
export class BookmarkSyncService {
  readonly #accounts: Pick<AccountManager, "client" | "currentUser">;
  readonly #database: AppDatabase;
  readonly #running = new Map<bigint, Promise<void>>();
  readonly #stopped = new Set<bigint>();
  /** The accounts that have as many bookmarks as the server allows. */
  readonly #full = new Set<bigint>();
  /** Rows that the server has refused, by `refusalKey`: an edited row is sent again. */
  readonly #refused = new Set<string>();

  constructor(accounts: Pick<AccountManager, "client" | "currentUser">, database: AppDatabase) {
    this.#accounts = accounts;
    this.#database = database;
  }

  /** An account that isn't the signed-in one needs its token. Being stopped is no failure. */
  async sync(accountId: bigint, token: string | null = null): Promise<void> {
    if (accountId < 1n) return;
    if (token !== null) {
      this.#stopped.delete(accountId);
      while (this.#running.has(accountId)) await this.#running.get(accountId)!.catch(() => {});
    }
    const running = this.#running.get(accountId);
    if (running) return running;
    const run = this.#run(accountId, token).finally(() => this.#running.delete(accountId));
    this.#running.set(accountId, run);
    return run;
  }

  /** Ends the sync of an account with a token before its next step. */
  stop(accountId: bigint): void {
    this.#stopped.add(accountId);
  }

  async #run(accountId: bigint, token: string | null): Promise<void> {
    const isWanted = () =>
      token === null ? this.#accounts.currentUser.value?.id === accountId : !this.#stopped.has(accountId);
    const ensureWanted = () => {
      if (!isWanted()) throw new JobStopped();
    };
    const job: Job = { accountId, token, ensureWanted };
    try {
      await this.#pull(job);
      await this.#push(job);
    } catch (error) {
      // Requests fail, too, because somebody has signed out.
      if (isWanted() && !(error instanceof JobStopped)) throw error;
    }
  }

  async #pull(job: Job): Promise<void> {
    const { accountId } = job;
    let cursor = (await this.#database.getSetting(bookmarkSyncCursorKey(accountId))) ?? "";
    let hasStartedAnew = false;
    const asked = new Set<string>();
    for (;;) {
      let page: ChangesPage;
      try {
        page = await this.#fetchChanges(job, cursor);
      } catch (error) {
        // The server no longer knows the cursor, perhaps after it has lost data: begin again without one. Only once,
        // since a server that refuses every cursor would be asked for ever.
        if (!hasErrorCode(error, "bad_request") || cursor === "" || hasStartedAnew) throw error;
        hasStartedAnew = true;
        cursor = "";
        asked.clear();
        continue;
      }
      await this.#store(job, page, cursor);
      if (page.changes.some(({ deleted }) => deleted)) this.#full.delete(accountId);
      asked.add(cursor);
      if (!page.hasMore || asked.has(page.cursor)) return;
      cursor = page.cursor;
    }
  }

  async #fetchChanges(job: Job, cursor: string): Promise<ChangesPage> {
    job.ensureWanted();
    const query = { ...(cursor !== "" && { cursor }), limit: PAGE_LIMIT };
    return readChangesPage(await this.#accounts.client.get(`${PATH}/changes`, { ...authorisation(job), query }));
  }

  /**
   * In steps: a large page at once would keep settings and suggestions waiting for the database. Only the last step
   * moves the cursor on. After a failure the server sends the page again; storing a change twice does no harm.
   */
  async #store(job: Job, { changes, cursor }: ChangesPage, lastCursor: string): Promise<void> {
    let end = 0;
    do {
      const step = changes.slice(end, end + STEP);
      end += STEP;
      job.ensureWanted();
      await this.#database.applyBookmarkChanges(job.accountId, step, end < changes.length ? lastCursor : cursor);
    } while (end < changes.length);
  }

  async #push(job: Job): Promise<void> {
    const { accountId } = job;
    await this.#database.dropRepeatedBookmarks(accountId);
    const rows = await this.#database.dirtyBookmarks(accountId);
    const hadRoom = !this.#full.has(accountId) && (await this.#pushLive(job, rows));
    await this.#pushDeleted(job, rows);
    if (hadRoom || this.#full.has(accountId)) return;
    // The deletions have made room for the others.
    await this.#pushLive(job, await this.#database.dirtyBookmarks(accountId));
  }

  /** Answers whether the account had room for all of them. */
  #pushLive(job: Job, rows: readonly Bookmark[]): Promise<boolean> {
    const isFit = (row: Bookmark) => {
      if (canBePushed(row)) return true;
      debugPrint(`bookmark sync: skipped row ${row.id} of ${job.accountId}`);
      return false;
    };
    const live = rows.filter((row) => row.deletedAt === null && !this.#refused.has(refusalKey(row)));
    return this.#pushInBatches(job, live.filter(isFit), (batch) => this.#pushBatch(job, batch));
  }

  async #pushDeleted(job: Job, rows: readonly Bookmark[]): Promise<void> {
    const deleted = rows.filter((row) => row.deletedAt !== null && hasValidSyncId(row));
    await this.#pushInBatches(job, deleted, async (batch) => {
      await this.#post(job, { deletes: batch.map(({ serverId }) => serverId) });
      await this.#database.acknowledgePushedBookmarks(batch);
      this.#full.delete(job.accountId);
    });
  }

  async #pushInBatches(
    job: Job,
    rows: readonly Bookmark[],
    push: (batch: readonly Bookmark[]) => Promise<void>,
  ): Promise<boolean> {
    try {
      for (let start = 0; start < rows.length; start += MAX_BATCH) {
        job.ensureWanted();
        const batch = await this.#database.prepareBookmarksForPush(rows.slice(start, start + MAX_BATCH));
        if (batch.length > 0) await push(batch);
      }
      return true;
    } catch (error) {
      if (!hasErrorCode(error, "bookmark_limit")) throw error;
      this.#full.add(job.accountId);
      debugPrint(`bookmark sync: account ${job.accountId} reached the server limit`);
      return false;
    }
  }

  /** The server refuses a whole batch for one row. Halving it finds that row, and the others get through. */
  async #pushBatch(job: Job, batch: readonly Bookmark[]): Promise<void> {
    try {
      await this.#post(job, { upserts: batch.map(bookmarkJson) });
    } catch (error) {
      if (!(error instanceof ApiException) || error.errorCode !== "bad_request") throw error;
      if (batch.length === 1) {
        const [row] = batch;
        this.#refused.add(refusalKey(row!));
        debugPrint(`bookmark sync: row ${row!.id} rejected: ${error.message}`);
        return;
      }
      const half = Math.floor(batch.length / 2);
      await this.#pushBatch(job, batch.slice(0, half));
      await this.#pushBatch(job, batch.slice(half));
      return;
    }
    await this.#database.acknowledgePushedBookmarks(batch);
  }

  async #post(job: Job, body: object): Promise<void> {
    job.ensureWanted();
    await this.#accounts.client.post(`${PATH}/batch`, { ...authorisation(job), body });
  }
}

function authorisation({ token }: Job) {
  return token === null ? {} : { auth: false, headers: { Authorization: `Bearer ${token}` } };
}

/** Changes with each edit, since the server may take the row then. */
function refusalKey({ id, localRev }: Bookmark): string {
  return `${id}:${localRev}`;
}
