/*
 * Lets somebody share a drive file by code and lets somebody else save a file by such a code.
 * Sharing goes from a choice of duration through a request to a dialog that offers to copy the
 * code. Saving asks for the code, looks it up, has the person confirm name and size, and hands the
 * resulting job to the queue, which follows it from there. Since the person may leave during any
 * wait, the context is checked before more is shown in it.
 */
import { counted } from "../base/counted.ts";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { controlLabelsOf } from "../kit/control-labels.ts";
import { glyphs } from "../kit/glyphs.ts";
import { showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { Dialog, showConfirmDialog, showDialog } from "../kit/overlays/dialogs.tsx";
import { promptForText } from "../kit/overlays/prompts.tsx";
import { showToast, toastPresenterOf } from "../kit/overlays/toasts.tsx";
import { writeClipboard } from "../platform/engine/view/app-clipboard.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { DriveApi } from "./drive-api.ts";
import { driveErrorMessage } from "./drive-error-texts.ts";
import { type DriveFile, driveSizeLabel } from "./drive-file.ts";
import type { DriveParts } from "./drive-parts.ts";
import { orToast } from "./drive-screen.tsx";
import styles from "./share-sheets.module.css";
import { sheetSubjectOf } from "./sheet-subject.tsx";

/** Shares a file for as long as the person wants, and shows the code that they can pass on. */
export async function showShareSheet(context: UiContext, api: DriveApi, file: DriveFile): Promise<void> {
  const texts = driveLocalizationsOf(context);
  // Runs when a duration is tapped. The number of days goes to the server as it is, so "No expiry"
  // is sent as 0.
  const share = (days: number) =>
    orToast(context, async () => {
      const { code } = await api.createShare(file.id, days);
      if (context.mounted) await showShareCodeDialog(context, code);
    });
  await showActionSheet(
    context,
    [7, 1, 30, 0].map((days) => ({
      icon: glyphs.link,
      label:
        days === 0
          ? texts.pick("永久有效", "No expiry")
          : texts.pick(`分享 ${days} 天`, `Share for ${counted(days, "day")}`),
      onTap: () => share(days),
    })),
    { subject: sheetSubjectOf(file) },
  );
}

export async function showShareCodeDialog(context: UiContext, code: string): Promise<void> {
  // Copying closes the dialog with true, cancelling with no value; whatever isn't true leaves the
  // clipboard alone.
  const isWanted = await showDialog<boolean>(context, (close) => <ShareCode code={code} close={close} />);
  if (!isWanted) return;
  await writeClipboard({ text: code, html: "" });
  if (context.mounted) showToast(context, driveLocalizationsOf(context).pick("已复制", "Copied"));
}

/**
 * A code of ten characters is shown as groups of 4, 4 and 2, while the label keeps it whole. The
 * pattern counts code points, so no surrogate pair is torn apart.
 */
function ShareCode({ code, close }: { code: string; close: (copy?: boolean) => void }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  return (
    <Dialog
      title={texts.pick("分享码", "Share code")}
      actions={
        <>
          <NActionButton label={controlLabelsOf(context).cancel} textOnly size="compact" onPressed={() => close()} />
          <NActionButton label={texts.pick("复制", "Copy")} filled size="compact" onPressed={() => close(true)} />
        </>
      }
    >
      {/* In groups that one can read out. What is copied has no gap. */}
      <output className={styles.code} aria-label={code}>
        {(code.match(/.{1,4}/gu) ?? []).map((group, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the groups of one code stay where they are.
          <span key={i}>{group}</span>
        ))}
      </output>
    </Dialog>
  );
}

/** Copies a file into the drive that somebody has shared. Answers whether the server has begun with it. */
export async function saveByShareCode(
  context: UiContext,
  { api, queue }: DriveParts,
  parentId: string | null,
): Promise<boolean> {
  const texts = driveLocalizationsOf(context);
  // Taken before the first wait, because the outcome is told at the end without another look at
  // whether the context is still mounted.
  const toasts = toastPresenterOf(context);
  const title = texts.pick("用分享码保存", "Save by share code");
  const typed = await promptForText(context, texts.pick("输入分享码", "Enter the share code"), title);
  // Without the gaps of a code that was read out or copied from a message.
  const code = typed?.replace(/\s+/g, "");
  // A dismissed prompt and an entry of nothing but spaces both end here, before any request.
  if (!code || !context.mounted) return false;
  try {
    const { name, size } = await api.lookupShareCode(code);
    if (!context.mounted) return false;
    const confirmLabel = texts.pick("存到这里", "Save here");
    if (!(await showConfirmDialog(context, `${name}（${driveSizeLabel(size)}）`, { title, confirmLabel })))
      return false;
    // Once confirmed, the save goes on even if the screen closes. The job is added only after the
    // server has accepted it; a refusal goes to the catch below and answers false.
    queue.addJob(await api.saveShareCode(code, parentId));
  } catch (error) {
    toasts.show(driveErrorMessage(texts, error));
    return false;
  }
  toasts.show(texts.pick("已交给后台处理，进度在「传输」里看", "Handed to the background; see progress in Transfers"));
  return true;
}
