import { snifferLocalizationsOf } from "../base/localizations.ts";
import { tellOfDownload } from "../downloads/download-notice.ts";
import { askToWaitForWifi, needsMeteredConfirmation } from "../downloads/mobile-data.ts";
import { saveToDrive } from "../drive/save-to-drive.tsx";
import type { DriveUploadManager } from "../drive/uploads/drive-upload-manager.ts";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { WANTED_VARIANT } from "../platform/engine/gateway-protocol.ts";
import { playPageMediaInApp } from "../player/play-media.tsx";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { fileNameOf } from "./media-name.ts";
import { effectiveUrl, sniffClassOf } from "./sniffed-item.ts";
import type { ChosenMedium, SnifferHost } from "./sniffer-host.ts";

/** Downloads what a person has chosen, and says so. Large things may wait for Wi-Fi. */
export async function downloadMedium(context: UiContext, host: SnifferHost, medium: ChosenMedium): Promise<void> {
  const screen: Pick<PromptScreen, "context" | "choose" | "showToast"> = {
    context,
    choose: (options, current, title) => showChoiceSheet(context, options, current, title),
    showToast: (text, tone) => showToast(context, text, { tone }),
  };
  const fileName = fileNameOf(medium.item);
  const size = medium.quality.size ?? 0;
  const isMetered = await needsMeteredConfirmation(host, size);
  if (!context.mounted) return;
  const wifiOnly = isMetered && (await askToWaitForWifi(screen, fileName, size));
  if (wifiOnly === undefined) return;
  try {
    await host.downloadLocally(medium, { wifiOnly });
    tellOfDownload(screen, fileName, wifiOnly ? "waiting" : "started");
  } catch (error) {
    debugPrint(`sniffer: not downloaded: ${errorText(error)}`);
    tellOfDownload(screen, fileName, "refused");
  }
}

/** Has the cloud drive load by itself what a person has chosen. */
export function saveMediumToDrive(
  context: UiContext,
  drive: DriveUploadManager,
  { item, quality }: ChosenMedium,
): Promise<void> {
  return saveToDrive(context, drive, { url: effectiveUrl(item, quality), title: item.title });
}

/** Plays what a person has chosen in the app's own player. */
export async function playMedium(context: UiContext, medium: ChosenMedium): Promise<void> {
  try {
    await handOffPageMedia(context, medium);
  } catch (error) {
    debugPrint(`sniffer: not played: ${errorText(error)}`);
    if (!context.mounted) return;
    showToast(context, snifferLocalizationsOf(context).pick("播放失败", "Couldn't play it"), { tone: "error" });
  }
}

/** Moves a medium from its page to the app's own player. Fails when that can't play it. */
async function handOffPageMedia(context: UiContext, { item, quality, tab }: ChosenMedium): Promise<void> {
  if (tab.closed) throw new Error("no usable tab");
  const { variant, isDefault } = quality;
  const headers = Object.entries(item.requestHeaders);
  // The player gets the playlist of all qualities: only that one leads to separate sound tracks and subtitles.
  if (item.kind === "hls" && variant !== null && !isDefault) headers.push([WANTED_VARIANT, variant]);
  const wasShown = await playPageMediaInApp(context, {
    tab,
    url: item.url,
    title: item.title || item.url,
    kind: quality.isAudioOnly || sniffClassOf(item) === "audio" ? "audio" : "video",
    headers: headers.length > 0 ? new Map(headers) : null,
    stableKey: item.id,
  });
  if (!wasShown) throw new Error("no playback address");
}
