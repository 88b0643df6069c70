/*
 * Finds the incognito downloads, asks a single question about all of them, and removes tasks and
 * files only after a yes.
 */
import { counted } from "../base/counted.ts";
import { appLocalizationsOf } from "../base/localizations.ts";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import { downloadManager } from "./open-downloads.ts";

/** Asks what becomes of the files that were downloaded in incognito, when the last such tab has been closed. */
export async function offerIncognitoDownloadsDeletion(screen: PromptScreen): Promise<void> {
  const manager = await downloadManager();
  const ids = manager?.taskViews.filter(({ incognito }) => incognito).map(({ id }) => id) ?? [];
  // Checked after the wait for the manager, during which the screen may have gone.
  if (!manager || ids.length === 0 || !screen.context.mounted) return;
  const texts = appLocalizationsOf(screen.context);
  const question = texts.pick(
    `无痕标签都关了。无痕时下载的 ${ids.length} 个文件要删掉吗?`,
    `All incognito tabs are closed. Delete the ${counted(ids.length, "file")} you downloaded in incognito?`,
  );
  const isConfirmed = await screen.confirm(question, {
    confirmLabel: texts.pick("删除文件", "Delete files"),
    cancelLabel: texts.pick("保留", "Keep"),
  });
  // The ids were gathered before the question, so downloads added while it is open stay. One
  // failed removal rejects the whole call.
  if (isConfirmed) await Promise.all(ids.map((id) => manager.removeTask(id, { deleteFile: true })));
}
