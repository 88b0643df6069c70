import { fileInDir } from "../base/file-in-dir.ts";
import { HookSlot } from "../base/hook-slot.ts";
import { watchNetwork } from "../platform/app-shell.ts";
import { openBegunDownloads } from "../platform/engine/begun-downloads.ts";
import { BEGUN_FROM } from "../platform/engine/gateway-protocol.ts";
import type { Platform } from "../platform/platform.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { DownloadManager, type DownloadNetwork } from "./download-manager.ts";

/**
 * Gives a new address for a file of the drive, by the hint of its download. They end after a day, and somebody may
 * wait longer for Wi-Fi.
 */
export const driveUrlRenewal = new HookSlot<(driveFile: string) => Promise<string>>();

let opening: Promise<DownloadManager | null> = Promise.resolve(null);

/** The downloads of the app, once their list has been read; null where there can't be any. */
export function downloadManager(): Promise<DownloadManager | null> {
  return opening;
}

/** Opens the downloads in the app's files directory: once, when the app starts. Nothing has to wait for it. */
export function startDownloads(
  platform: Platform,
  filesDir: string | null,
  settings: Pick<SettingsStore, "downloadConcurrency">,
  engine: EngineHost,
): void {
  opening = filesDir === null ? Promise.resolve(null) : open(platform, filesDir, settings, engine);
}

async function open(
  { files, workers, messenger }: Platform,
  filesDir: string,
  settings: Pick<SettingsStore, "downloadConcurrency">,
  engine: EngineHost,
): Promise<DownloadManager | null> {
  const manager = new DownloadManager({
    files,
    workers,
    clock: systemClock,
    lifecycle: appLifecycle,
    directory: fileInDir(filesDir, "downloads/state"),
    begun: openBegunDownloads(messenger),
    network: networkOf(engine),
  });
  try {
    manager.setConcurrency(settings.downloadConcurrency);
    await manager.restore();
  } catch (error) {
    debugPrint(`downloads open failed: ${errorText(error)}`);
    // Not `shutdown`, which would save the list that hasn't been read.
    manager.dispose();
    return null;
  }
  const onNetworkChanged = () => void manager.onNetworkChanged();
  void watchNetwork(onNetworkChanged);
  engine.onlineNotifier.subscribe(onNetworkChanged);
  engine.networkSwitches.listen(onNetworkChanged);
  appLifecycle.onDetach(() => manager.shutdown());
  return manager;
}

function networkOf(engine: EngineHost): DownloadNetwork {
  return {
    openSource: ({ url, headers, keyHeaders, storage, pageUrl }) => {
      const named = { ...headers, ...keyHeaders, ...(pageUrl && { [BEGUN_FROM]: pageUrl }) };
      return engine.createMediaUrlForPartition(storage, url, new Map(Object.entries(named)));
    },
    closeSource: (address) => engine.api.revokeMediaUrl(address),
    renewUrl: async ({ hints: { driveFile } }) =>
      (typeof driveFile === "string" && (await driveUrlRenewal.current?.(driveFile))) || null,
    isMetered: () => engine.isMeteredNetwork(),
    isOnline: () => engine.onlineNotifier.value,
  };
}
