import type { AccountManager } from "../account/account-manager.ts";
import type { AppDatabase } from "../data/app-database.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, type Timer, within } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { BookmarkSyncService } from "./bookmark-sync-service.ts";
import { Retry } from "./retry.ts";

const SOON_MS = 3_000;
const WAIT_MS = 8_000;

/** Decides when the signed-in account's bookmarks are synced: one sync at a time, and again after a failure. */
export class BookmarkSyncScheduler {
  /** Whose bookmarks the app shows: 0 while nobody is signed in. */
  readonly currentAccountId = new ValueNotifier(0n);
  readonly #service: BookmarkSyncService;
  readonly #database: AppDatabase;
  readonly #clock: Clock;
  readonly #retry: Retry;
  #soon: Timer | null = null;
  #run: Promise<void> = Promise.resolve();
  #isRunning = false;
  #isAskedAgain = false;

  constructor(
    { currentUser }: Pick<AccountManager, "currentUser">,
    service: BookmarkSyncService,
    database: AppDatabase,
    clock: Clock,
  ) {
    this.#service = service;
    this.#database = database;
    this.#clock = clock;
    this.#retry = new Retry(clock, () => this.requestSync());
    const follow = () => this.#onAccount(currentUser.value?.id ?? 0n);
    currentUser.subscribe(follow);
    follow();
  }

  /** Syncs the bookmarks. Settles when all changes made until now were tried, and never fails. */
  requestSync(): Promise<void> {
    if (this.#isRunning) this.#isAskedAgain = true;
    else {
      this.#isRunning = true;
      this.#run = this.#syncUntilDone();
    }
    return this.#run;
  }

  /** For changes that seldom come alone: syncs 3 s after the last one. */
  scheduleSoon(): void {
    this.#soon?.cancel();
    this.#soon = this.#clock.after(SOON_MS, () => this.requestSync());
  }

  /**
   * Gives an account the chance to sync, for `waitMs` at most, and answers how many bookmarks the server still lacks
   * then. An account that isn't the signed-in one needs its token.
   */
  async syncAndWait(accountId: bigint, token: string | null = null, waitMs = WAIT_MS): Promise<number> {
    if (accountId < 1n) return 0;
    const synced = token === null ? this.requestSync() : this.#service.sync(accountId, token);
    const isDone = synced.then(
      () => true,
      () => false,
    );
    const isInTime = await within(this.#clock, waitMs, isDone, () => false);
    if (!isInTime && token !== null) this.#service.stop(accountId);
    return this.#database.pendingBookmarkCount(accountId);
  }

  #onAccount(id: bigint): void {
    // A new name or address of the same person changes nothing here.
    if (id === this.currentAccountId.value) return;
    this.currentAccountId.value = id;
    this.#retry.reset();
    if (id !== 0n) void this.#welcome(id);
  }

  /** Gives the account the bookmarks that were made while nobody was signed in, then syncs. */
  async #welcome(id: bigint): Promise<void> {
    try {
      await this.#database.adoptAnonymousBookmarks(id);
    } catch (error) {
      debugPrint(`bookmarks not adopted: ${errorText(error)}`);
    }
    await this.requestSync();
  }

  async #syncUntilDone(): Promise<void> {
    do {
      this.#isAskedAgain = false;
      try {
        await this.#service.sync(this.currentAccountId.value);
        this.#retry.reset();
      } catch (error) {
        const seconds = this.#retry.schedule() / 1000;
        debugPrint(`bookmark sync failed, retry in ${seconds}s: ${error}`);
        break;
      }
    } while (this.#isAskedAgain);
    this.#isRunning = false;
  }
}
