import { appLocalizationsOf, driveLocalizationsOf } from "../base/localizations.ts";
import { tellOfDownload } from "../downloads/download-notice.ts";
import { downloadManager } from "../downloads/open-downloads.ts";
import { showToast, showToastInFront } from "../kit/overlays/toasts.tsx";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { type ShownFile, showFile } from "../tabs/show-file.tsx";
import { systemClock } from "../toolkit/clock.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { driveErrorMessage } from "./drive-error-texts.ts";

/** After a longer wait the file doesn't open by itself: the person may be doing something else. */
const PATIENCE_MS = 10_000;

/** The last download that somebody wants to see. */
let awaited = "";

/**
 * Shows a file as soon as it is there, to somebody who still waits for it. Others are told that it is, and whoever has
 * gone elsewhere finds it among the downloads.
 */
export async function showWhenThere(context: UiContext, id: string, name: string): Promise<void> {
  const begunAt = systemClock.elapsed();
  awaited = id;
  const manager = await downloadManager();
  const task = await manager?.whenOver(id);
  if (!context.mounted || !task) return;
  if (task.error === "noSpace") {
    const reason = driveErrorMessage(driveLocalizationsOf(context), new PlatformCallError("noSpace"));
    showToast(context, reason, { tone: "error" });
  } else if (task.state === "failed") tellOfFile(context, name, "refused");
  if (task.state !== "completed") return;
  const isAwaited = awaited === id && context.route?.isCurrent && systemClock.elapsed() - begunAt < PATIENCE_MS;
  if (isAwaited && (await showFile(context, task))) return;
  const texts = appLocalizationsOf(context);
  const open = { label: texts.pick("打开", "Open"), onPressed: () => showOrTell(context, task) };
  showToastInFront(context, texts.pick(`已下载 ${name}`, `Downloaded ${name}`), {
    tone: "success",
    // It has just turned out that nothing opens it.
    action: isAwaited ? null : open,
  });
}

export async function showOrTell(context: UiContext, file: ShownFile): Promise<void> {
  if ((await showFile(context, file)) || !context.mounted) return;
  const texts = appLocalizationsOf(context);
  showToast(context, texts.pick("打不开这个文件", "Couldn't open this file"), { tone: "error" });
}

export function tellOfFile(context: UiContext, name: string, outcome: "started" | "waiting" | "refused"): void {
  tellOfDownload({ context, showToast: (text, tone) => showToast(context, text, { tone }) }, name, outcome);
}
