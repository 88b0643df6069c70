import type { AccountManager } from "../account/account-manager.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { AppDatabase } from "../data/app-database.ts";
import { openAppDatabaseConnection } from "../data/database-connection.ts";
import { dataWorkers } from "../data/workers.node.ts";
import type { CloudPlace } from "../platform/cloud-place.node.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { BookmarkSyncScheduler } from "./bookmark-sync-scheduler.ts";
import { BookmarkSyncService } from "./bookmark-sync-service.ts";

type TestEnd = { after(release: () => Promise<void>): void };

/** A device of a test's own with accounts, a real database and the sync of its bookmarks. */
export interface SyncedTestDevice {
  readonly accounts: AccountManager;
  readonly database: AppDatabase;
  readonly scheduler: BookmarkSyncScheduler;
  /** The scheduler's clock: retries and delays wait until a test turns it. */
  readonly clock: FakeClock;
}

export function openSyncedDevice(test: TestEnd, cloud: CloudPlace, name: string): SyncedTestDevice {
  const platform = openTestPlatform(test, { workers: dataWorkers });
  const database = new AppDatabase(openAppDatabaseConnection(platform));
  const clearAccountBookmarks = (id: bigint) => database.clearAccountBookmarks(id);
  const accounts = openTestDevice(test, cloud, name, { clearAccountBookmarks });
  const clock = new FakeClock();
  const scheduler = new BookmarkSyncScheduler(accounts, new BookmarkSyncService(accounts, database), database, clock);
  accounts.pendingBookmarkHook.install((id, token, waitMs) => scheduler.syncAndWait(id, token, waitMs));
  return { accounts, database, scheduler, clock };
}
