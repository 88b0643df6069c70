import { snifferLocalizationsOf } from "../base/localizations.ts";
import { tellOfDownload } from "../downloads/download-notice.ts";
import { askToWaitForWifi, needsMeteredConfirmation } from "../downloads/mobile-data.ts";
import { showChoiceSheet } from "../kit/overlays/choice-sheet.tsx";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { fileNameOf } from "./media-name.ts";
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

/** Plays what a person has chosen in the app's own player. */
export async function playMedium(context: UiContext, host: SnifferHost, medium: ChosenMedium): Promise<void> {
  try {
    await host.handOffPageMedia(context, medium);
  } catch (error) {
    debugPrint(`sniffer: not played: ${errorText(error)}`);
    if (!context.mounted) return;
    showToast(context, snifferLocalizationsOf(context).pick("没能播放", "Couldn't play it"), { tone: "error" });
  }
}
