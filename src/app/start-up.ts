import { resolveApiEndpoint } from "../backend/api-endpoint.ts";
import { publishAppForeground } from "../base/app-foreground.ts";
import { BrandPack } from "../base/brand-pack.ts";
import { loadBrandPack } from "../base/brand-pack-reader.ts";
import { fileInDir } from "../base/file-in-dir.ts";
import { EngineHost } from "../browser/engine-host.ts";
import { TabThumbnails } from "../browser/tab-thumbnails.ts";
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
import { errorText, logFailure } from "../toolkit/error-reporter.ts";
import { reportInstallOnce } from "./install-attribution.ts";

/** What lives as long as the app and is handed to its screens. */
export interface AppParts {
  readonly platform: Platform;
  readonly database: AppDatabase;
  readonly settings: SettingsStore;
  readonly engine: EngineHost;
  readonly thumbnails: TabThumbnails;
  /** The app's own files lie in here; null where the shell has no place for them. */
  readonly filesDir: string | null;
}

/** Without this part the app can't run. */
export class StartUpError extends Error {
  override readonly name = "StartUpError";
  readonly part: "brand" | "data" | "engine";

  constructor(part: StartUpError["part"], cause: unknown) {
    super(errorText(cause), { cause });
    this.part = part;
  }
}

/**
 * Creates every long-lived service, in an order in which each finds what it needs.
 *
 * Optional services that fail are left out with one log line. A `StartUpError` means that the app can't run.
 */
export async function startUp(platform: Platform, apiEnvironment: string): Promise<AppParts> {
  publishAppForeground(appLifecycle);
  connectAppShell(platform.messenger);
  const engine = EngineHost.start(platform.messenger);

  await needed("brand", step("brand pack", loadBrandPack(platform)));
  const filesDir = await step(
    "files directory",
    appFilesDir().catch(() => null),
  );
  const connection = openAppDatabaseConnection(platform);
  const database = new AppDatabase(connection);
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
  const settings = await needed("data", step("settings", SettingsStore.load(database)));
  logFailure(reportInstallOnce(database, settings.onboardingDone), "install attribution: ");
  await needed("brand", () => resolveApiEndpoint(BrandPack.current, apiEnvironment));
  await needed("engine", step("page engine", engine.capabilities()));
  const thumbnails = new TabThumbnails(platform, connection, systemClock);
  return { platform, database, settings, engine, thumbnails, filesDir };
}

async function needed<T>(part: StartUpError["part"], work: Promise<T> | (() => T)): Promise<T> {
  try {
    return await (typeof work === "function" ? work() : work);
  } catch (error) {
    throw new StartUpError(part, error);
  }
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
