import { resolveApiEndpoint } from "../backend/api-endpoint.ts";
import { publishAppForeground } from "../base/app-foreground.ts";
import { BrandPack } from "../base/brand-pack.ts";
import { loadBrandPack } from "../base/brand-pack-reader.ts";
import { fileInDir } from "../base/file-in-dir.ts";
import { EngineHost } from "../browser/engine-host.ts";
import { AppDatabase } from "../data/app-database.ts";
import { AppServices, installAppServices } from "../data/app-services.ts";
import { openAppDatabaseConnection } from "../data/database-connection.ts";
import { initFaviconStore } from "../data/favicon-store.ts";
import { NetWorker } from "../data/net-worker.ts";
import { appFilesDir, connectAppShell } from "../platform/app-shell.ts";
import type { Platform } from "../platform/platform.ts";
import { SettingsStore } from "../settings/settings-store.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { reportInstallOnce } from "./install-attribution.ts";

/** What lives as long as the app and is handed to its screens. */
export interface AppParts {
  readonly platform: Platform;
  readonly database: AppDatabase;
  readonly settings: SettingsStore;
  readonly engine: EngineHost;
  /** The app's own files lie in here; null where the shell has no place for them. */
  readonly filesDir: string | null;
}

/**
 * Creates every long-lived service, in an order in which each finds what it needs.
 *
 * Optional services that fail are left out with one log line. An error that leaves here means that the app
 * can't run, and whoever called shows it.
 */
export async function startUp(platform: Platform, apiEnvironment: string): Promise<AppParts> {
  publishAppForeground(appLifecycle);
  connectAppShell(platform.messenger);
  const engine = EngineHost.start(platform.messenger);

  await step("brand pack", loadBrandPack(platform));
  const filesDir = await step(
    "files directory",
    appFilesDir().catch(() => null),
  );
  const database = new AppDatabase(openAppDatabaseConnection(platform));
  const favicons =
    filesDir === null
      ? null
      : initFaviconStore(fileInDir(filesDir, "favicons"), {
          platform,
          netWorker: new NetWorker(platform.workers, systemClock),
          clock: systemClock,
          isDecodableImage,
        });
  installAppServices(new AppServices(database, await step("site icons", favicons)));
  const settings = await step("settings", SettingsStore.load(database));
  logFailure(reportInstallOnce(database, settings.onboardingDone), "install attribution: ");
  resolveApiEndpoint(BrandPack.current, apiEnvironment);
  await step("page engine", engine.capabilities());
  return { platform, database, settings, engine, filesDir };
}

/** Leaves the time that a step took in the browser's own performance timeline. */
async function step<T>(name: string, work: Promise<T> | T): Promise<T> {
  const start = performance.now();
  const result = await work;
  performance.measure(`start-up: ${name}`, { start, end: performance.now() });
  return result;
}

async function isDecodableImage(bytes: Uint8Array): Promise<boolean> {
  try {
    const picture = await createImageBitmap(new Blob([bytes as Uint8Array<ArrayBuffer>]));
    picture.close();
    return true;
  } catch {
    return false;
  }
}
