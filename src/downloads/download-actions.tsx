/*
 * Carries out the actions of the downloads page, for one download or for the selection. `run`
 * sends each action to the download manager, the view model or the host. Deleting files first
 * passes through a confirmation, while removing records does not. Results that need telling appear
 * as toasts, provided the page is still there.
 */
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { fileKindOf } from "../formats/file-kind.ts";
import { formatByteSize } from "../formats/format-size.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { writeClipboard } from "../platform/engine/view/app-clipboard.tsx";
import { showFile } from "../tabs/show-file.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { DownloadTaskView } from "./download-task.ts";
import type { DownloadsHost } from "./downloads-host.ts";
import { type DownloadsViewModel, titleOf } from "./downloads-view-model.ts";

export type DownloadAction =
  | "open"
  | "play"
  | "openSource"
  | "copyLink"
  | "pause"
  | "resume"
  | "loadNow"
  | "retry"
  | "redownload"
  | "cancel"
  | "removeRecord"
  | "deleteFile";

/** Does what was chosen for a download, or for the selected ones, and tells what came of it. */
export class DownloadActionHandler {
  readonly context: UiContext;
  readonly model: DownloadsViewModel;
  readonly host: DownloadsHost;

  constructor(context: UiContext, model: DownloadsViewModel, host: DownloadsHost) {
    this.context = context;
    this.model = model;
    this.host = host;
  }

  /** Whether the app itself plays it. */
  canPlay(view: DownloadTaskView): boolean {
    // The kind is judged by the title's file name, not by the content. A host without `play` can't
    // play anything.
    const kind = fileKindOf(titleOf(view));
    return this.host.play !== undefined && view.state === "completed" && (kind === "video" || kind === "audio");
  }

  /**
   * Settles when the chosen step is done. Failures other than a file that can't be opened are
   * passed on to the caller.
   */
  async run(view: DownloadTaskView, action: DownloadAction): Promise<void> {
    const { manager } = this.model;
    const { id, pageUrl, url } = view;
    const texts = this.#texts;
    switch (action) {
      case "open":
        if (!(await this.model.openFile(id, (file) => showFile(this.context, file)))) {
          this.#tell(texts.pick("打不开这个文件", "打不開這個檔案", "Couldn't open this file"), "error");
        }
        return;
      case "play":
        return void (await this.host.play?.(view));
      case "openSource":
        // A download without a known page does nothing here.
        return void (pageUrl !== null && (await this.host.openPage(pageUrl)));
      case "copyLink":
        // The toast waits for the clipboard, so a failed copy is not announced as done.
        await writeClipboard({ text: url, html: "" });
        return this.#tell(texts.pick("已复制下载链接", "已複製下載連結", "Download link copied"));
      case "pause":
        return manager.pause(id);
      case "resume":
        return manager.resume(id);
      case "loadNow":
        return manager.loadNow(id);
      // Both start the task over through the same manager call; only the names of the choices
      // differ.
      case "retry":
      case "redownload":
        return manager.retry(id);
      case "cancel":
        return manager.cancel(id);
      case "removeRecord":
        return this.model.removeRecords([id]);
      case "deleteFile":
        if (await this.#confirmDeletion([view])) await this.model.deleteFiles([id]);
    }
  }

  async removeSelectedRecords(): Promise<void> {
    // The ids are collected before the first wait. If removing fails, the selection stays, since
    // `endSelection` is not reached.
    await this.model.removeRecords(this.model.selected.map(({ id }) => id));
    this.model.endSelection();
  }

  async deleteSelectedFiles(): Promise<void> {
    // Read once, so the confirmation and the deletion work on the same list. Declining keeps the
    // selection.
    const { selected } = this.model;
    if (!(await this.#confirmDeletion(selected))) return;
    await this.model.deleteFiles(selected.map(({ id }) => id));
    this.model.endSelection();
  }

  async #confirmDeletion(views: readonly DownloadTaskView[]): Promise<boolean> {
    const [first] = views;
    // Nothing to delete counts as a refusal, without a dialog.
    if (!first) return false;
    const texts = this.#texts;
    const count = views.length;
    // Adds up the bytes received, not the expected totals: an unfinished download with 3 of 10 MB
    // counts as 3.
    const size = formatByteSize(views.reduce((sum, { received }) => sum + received, 0));
    const message =
      count === 1 ? texts.deleteDownloadConfirm(titleOf(first), size) : texts.deleteDownloadsConfirm(count, size);
    return showConfirmDialog(this.context, message, {
      title:
        count === 1
          ? texts.pick("删除这个文件?", "刪除這個檔案?", "Delete this file?")
          : texts.pick(`删除这 ${count} 个文件?`, `刪除這 ${count} 個檔案?`, `Delete ${count} files?`),
      confirmLabel: texts.pick("删除文件", "刪除檔案", "Delete file"),
    });
  }

  get #texts(): NimbrelPagesLocalizations {
    return pagesLocalizationsOf(this.context);
  }

  #tell(text: string, tone?: "error"): void {
    // Most messages follow an `await`, during which the page may have been closed; then there is
    // nowhere to show a toast.
    if (this.context.mounted) showToast(this.context, text, tone && { tone });
  }
}
