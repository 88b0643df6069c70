import type { AccountManager } from "../account/account-manager.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import type { AppDatabase } from "../data/app-database.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import { registerSyncedSettingKeys } from "../settings/synced-settings.ts";
import type { PageCompanion } from "../tabs/browser-page-link.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { Clock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { BookmarkSyncScheduler } from "./bookmark-sync-scheduler.ts";
import { BookmarkSyncService } from "./bookmark-sync-service.ts";
import { followOpenTabs } from "./open-tabs.ts";
import { SettingsSyncService } from "./settings-sync-service.ts";
import { TabSyncService } from "./tab-sync-service.ts";

export interface Sync {
  readonly bookmarks: BookmarkSyncScheduler;
  /** Null where the brand has it switched off. */
  readonly tabs: TabSyncService | null;
}

/** What the signed-in account takes from device to device: bookmarks, open tabs and a few settings. */
export async function startSync(services: {
  accounts: AccountManager;
  database: AppDatabase;
  settings: SettingsStore;
  clock: Clock;
}): Promise<Sync> {
  const { accounts, database, settings, clock } = services;
  const service = new BookmarkSyncService(accounts, database);
  const bookmarks = new BookmarkSyncScheduler(accounts, service, database, clock);
  accounts.pendingBookmarkHook.install((id, token, waitMs) => bookmarks.syncAndWait(id, token, waitMs));
  registerSyncedSettingKeys(settings, await SettingsSyncService.open(accounts, database, clock));
  if (!BrandPack.current.isFeatureEnabled(FeatureFlags.tabSync)) return { bookmarks, tabs: null };
  const tabs = new TabSyncService(accounts, clock);
  logFailure(settings.attachTabSync(tabs), "tab sync: ");
  return { bookmarks, tabs };
}

/** Tells the other devices of the browser page's tabs, and looks for their bookmarks when the app comes to the front. */
export function syncCompanion({ bookmarks, tabs }: Sync, lifecycle: AppLifecycle, clock: Clock): PageCompanion {
  return (page) => {
    const releases = [lifecycle.onResume(() => void bookmarks.requestSync())];
    if (tabs) {
      releases.push(
        followOpenTabs(page.tabs, clock, (windows) => tabs.updateLocalTabs(windows)),
        // Not awaited: the app may pause before the server has answered.
        lifecycle.onPause(() => void tabs.reportNow()),
      );
    }
    return () => {
      for (const release of releases) release();
    };
  };
}
