/*
 * Turns the outcome of a download request into one localized toast naming the file, styled as an
 * error only for a refusal.
 */
import { appLocalizationsOf } from "../base/localizations.ts";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";

/** Says what has become of a download that a person has asked for. */
export function tellOfDownload(
  screen: Pick<PromptScreen, "context" | "showToast">,
  fileName: string,
  outcome: "started" | "waiting" | "refused",
): void {
  // Once the screen is unmounted the outcome is dropped silently, before its context is used for
  // texts or a toast.
  if (!screen.context.mounted) return;
  const texts = appLocalizationsOf(screen.context);
  if (outcome === "refused") {
    screen.showToast(texts.pick(`无法下载 ${fileName}`, `Couldn't download ${fileName}`), "error");
  } else if (outcome === "waiting") {
    const text = texts.pick(
      `「${fileName}」会在连上 Wi-Fi 后自动开始下载`,
      `"${fileName}" will start downloading once you are on Wi-Fi`,
    );
    // Waiting is not a failure, so it shares the tone of a started download.
    screen.showToast(text, "normal");
  } else screen.showToast(texts.pick(`已开始下载 ${fileName}`, `Downloading ${fileName}`), "normal");
}
