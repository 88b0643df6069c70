/*
 * Asks the engine what it can report, then loads the stored settings and recent media together and
 * builds the controller around them. The engine's answer comes first, so nothing is read from
 * storage when sniffing can't work. A failure on the way is logged and ends in null, so a caller
 * has one case to handle besides success.
 */
import { fileInDir } from "../base/file-in-dir.ts";
import type { Platform } from "../platform/platform.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { RecentMedia } from "./recent-media.ts";
import { SnifferController } from "./sniffer-controller.ts";
import { SnifferHost } from "./sniffer-host.ts";
import { SnifferSettings } from "./sniffer-settings.ts";

/** What the engine can report: the bits of `sniffBits`. */
const REQUESTS = 1;
const BODIES = 2;

/** Opens the sniffer with what it has stored. Null without a directory for that, or when the engine reports nothing. */
export async function openSniffer(
  { files, http }: Platform,
  filesDir: string | null,
  engine: EngineHost,
  appSettings: SettingsStore,
): Promise<SnifferController | null> {
  try {
    const { resourceSniffing, sniffBits } = await engine.capabilities();
    // Missing bits count as 0. Reports of requests are indispensable, reports of bodies aren't.
    if (filesDir === null || !resourceSniffing || !((sniffBits ?? 0) & REQUESTS)) return null;
    const directory = fileInDir(filesDir, "sniffer/state");
    const store = (what: string) => {
      // `what` only names the store in the log; a failed write is reported there and goes no
      // further.
      const onError = (error: unknown) => debugPrint(`${what} write failed: ${errorText(error)}`);
      return { files, clock: systemClock, lifecycle: appLifecycle, onError };
    };
    // If either store rejects, the whole opening ends in the catch below.
    const [settings, recent] = await Promise.all([
      SnifferSettings.open(fileInDir(directory, "settings.json"), store("settings")),
      RecentMedia.open(fileInDir(directory, "recent.json"), store("recent store")),
    ]);
    // Asks for no more than the engine offers: bits 1 give 1, bits 3 or 7 give 3. The bits can't
    // be missing here, because the check above has returned by then.
    const reportMask = REQUESTS | (sniffBits! & BODIES);
    const host = new SnifferHost({ engine, settings: appSettings });
    return new SnifferController({
      engine,
      http,
      settings,
      recent,
      host,
      reportMask,
      clock: systemClock,
    });
  } catch (error) {
    debugPrint(`sniffer open failed: ${errorText(error)}`);
    return null;
  }
}
