import { appForeground } from "../base/app-foreground.ts";
import { fileInDir } from "../base/file-in-dir.ts";
import type { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { JsonFileStore, readJsonFile } from "../data/json-file-store.ts";
import { pageViewSize } from "../platform/engine/view/page-view-size.ts";
import type { Platform } from "../platform/platform.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { parseChangeLog } from "./armor-changes.ts";
import { ArmorController } from "./armor-controller.ts";
import { ArmorDailyStats } from "./armor-daily-stats.ts";
import { type ArmorFileOptions, readArmorSettings } from "./armor-settings-store.ts";
import { DetectionLog } from "./detection-log.ts";
import { FingerprintWatcher, initFingerprintWatcher } from "./fingerprint-watcher.ts";

/** The version of an engine that doesn't tell its own. */
const USUAL_VERSION = 156;

/** The armor, known to the page engine before the first tab. Null where the brand has none, or it can't be opened. */
export async function openArmorIfEnabled(
  brand: BrandPack,
  platform: Platform,
  engine: EngineHost,
): Promise<ArmorController | null> {
  if (!brand.isFeatureEnabled(FeatureFlags.armor)) return null;
  try {
    const { engineVersion } = await engine.capabilities();
    const [, major] = /^(\d+)(?:\.|$)/.exec(engineVersion ?? "") ?? [];
    const watcher = new FingerprintWatcher(engine, systemClock.now);
    initFingerprintWatcher(watcher);
    // The folder is made with its first file: where that fails, the armor protects people all the same.
    const directory = fileInDir(platform.directories.support, "armor");
    return await loadArmorController(directory, watcher, major ? Number(major) : USUAL_VERSION, {
      files: platform.files,
      clock: systemClock,
      lifecycle: appLifecycle,
      onError: (error) => debugPrint(`armor write failed: ${errorText(error)}`),
    });
  } catch (error) {
    debugPrint(`started without armor: ${errorText(error)}`);
    return null;
  }
}

export async function loadArmorController(
  directory: string,
  watcher: FingerprintWatcher,
  engineMajorVersion: number,
  options: ArmorFileOptions,
): Promise<ArmorController> {
  const { files, clock } = options;
  const paths = {
    stats: fileInDir(directory, "armor_stats.json"),
    log: fileInDir(directory, "armor_log.json"),
    changes: fileInDir(directory, "armor_changes.json"),
  };
  const [settings, storedStats, storedLog, storedChanges] = await Promise.all([
    readArmorSettings(fileInDir(directory, "armor.json"), engineMajorVersion, options),
    readJsonFile(files, paths.stats),
    readJsonFile(files, paths.log),
    readJsonFile(files, paths.changes),
  ]);
  const stats = ArmorDailyStats.fromJson(storedStats, () => clock.now());
  return new ArmorController({
    settings,
    stats,
    watcher,
    clock,
    foreground: appForeground,
    view: pageViewSize,
    device: deviceFacts,
    log: DetectionLog.fromJson(storedLog, stats.day),
    changes: parseChangeLog(storedChanges),
    files: {
      stats: new JsonFileStore(paths.stats, options),
      log: new JsonFileStore(paths.log, options),
      changes: new JsonFileStore(paths.changes, options),
    },
  });
}
