import { isDefaultBrowser, requestDefaultBrowser } from "../platform/app-shell.ts";
import type { AppDatabase } from "./app-database.ts";
import type { FaviconStore } from "./favicon-store.ts";
import type { NetWorker } from "./net-worker.ts";

export type BrowsingDataKind = "history" | "cookies" | "cache";

/** The services that screens use without getting them as arguments. */
export class AppServices {
  readonly database: AppDatabase;
  /** Null when the app has no directory for its files. */
  readonly favicons: FaviconStore | null;
  readonly netWorker: NetWorker;
  /** What `clearBrowsingData` can clear, in the order in which it is offered. */
  readonly clearableKinds: readonly BrowsingDataKind[] = ["history"];

  constructor(database: AppDatabase, favicons: FaviconStore | null, netWorker: NetWorker) {
    this.database = database;
    this.favicons = favicons;
    this.netWorker = netWorker;
  }

  async clearBrowsingData(kinds: ReadonlySet<BrowsingDataKind>): Promise<void> {
    if (kinds.has("history")) await this.database.clearHistory();
  }

  /** Null when this device has no default browser that could be chosen. */
  isDefaultBrowser(): Promise<boolean | null> {
    return isDefaultBrowser();
  }

  requestDefaultBrowser(): Promise<boolean> {
    return requestDefaultBrowser();
  }
}

let installed: AppServices | null = null;

/** Null until start-up has installed them: screens don't offer then what needs them. */
export function appServices(): AppServices | null {
  return installed;
}

export function installAppServices(services: AppServices | null): void {
  installed = services;
}
