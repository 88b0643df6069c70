/*
 * Builds the action sheet for a file or folder and carries out what is chosen there.
 * `buildDriveFileActionSheet` decides which entries appear and leaves the changing ones to
 * handlers, so that a plain list and a folder with a selection can share it.
 * `showDriveFileActions` supplies the handlers for plain lists: each runs one API call and then
 * tells the caller to read its list again. Moving into the private space takes its own path:
 * unlock, move, lock, and then hide the traces.
 */
import { closePage } from "../account/account-route.tsx";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import { type NMenuEntry, showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { promptForText } from "../kit/overlays/prompts.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import type { PressAction } from "../kit/press.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { downloadMedium } from "./download-drive-file.tsx";
import type { DriveApi } from "./drive-api.ts";
import { nameProblem } from "./drive-error-texts.ts";
import type { DriveFile } from "./drive-file.ts";
import { pickMoveTarget } from "./drive-move-picker.tsx";
import type { DriveParts } from "./drive-parts.ts";
import { orToast, pushDriveScreen } from "./drive-screen.tsx";
import { mediumOf } from "./open-drive-file.tsx";
import { showShareSheet } from "./share-sheets.tsx";
import { sheetSubjectOf } from "./sheet-subject.tsx";
import { hideTraces } from "./vault/hide-traces.tsx";
import { DriveVaultPage } from "./vault/vault-page.tsx";

/**
 * What a tap on an entry does where this depends on the list that shows the sheet. Sharing and
 * downloading don't, and are handled by the sheet itself.
 */
export interface DriveFileHandlers {
  readonly rename: PressAction;
  readonly star: PressAction;
  readonly move: PressAction;
  readonly remove: PressAction;
  /** Left out where it is private already. */
  readonly moveToPrivateSpace?: PressAction | null;
  /** Left out where nothing can be selected. */
  readonly select?: PressAction | null;
}

/** Offers what can be done with a file or folder. */
export async function buildDriveFileActionSheet(
  context: UiContext,
  drive: DriveParts,
  file: DriveFile,
  handlers: DriveFileHandlers,
  { isPrivate = false }: { isPrivate?: boolean } = {},
): Promise<void> {
  const texts = driveLocalizationsOf(context);
  const { moveToPrivateSpace, select } = handlers;
  // Entries whose condition fails leave null, false or undefined here, which the filter below
  // takes out. A folder outside the private space thus gets neither "Share" nor "Download".
  const entries: (NMenuEntry | null | false | undefined)[] = [
    { icon: glyphs.pencil, label: texts.pick("重命名", "Rename"), onTap: handlers.rename },
    {
      icon: glyphs.star,
      label: file.starred ? texts.pick("取消收藏", "Remove from favorites") : texts.pick("收藏", "Add to favorites"),
      onTap: handlers.star,
    },
    !file.isFolder &&
      !isPrivate && {
        icon: glyphs.link,
        label: texts.pick("分享", "Share"),
        // Offered for files outside the private space only.
        onTap: () => showShareSheet(context, drive.api, file),
      },
    // All others are downloaded when they are opened.
    !file.isFolder &&
      !isPrivate &&
      mediumOf(file) && {
        icon: glyphs.download,
        label: texts.pick("下载", "Download"),
        onTap: () => orToast(context, () => downloadMedium(context, drive, file)),
      },
    { icon: glyphs.folder, label: texts.pick("移动到…", "Move to…"), onTap: handlers.move },
    moveToPrivateSpace && {
      icon: glyphs.lock,
      label: texts.pick("移入私密空间", "Move to private space"),
      onTap: moveToPrivateSpace,
    },
    select && { icon: glyphs.circle, label: texts.pick("选择", "Select"), onTap: select },
    { icon: glyphs.trash2, label: texts.pick("删除", "Delete"), onTap: handlers.remove, destructive: true },
  ];
  await showActionSheet(
    context,
    entries.filter((entry) => !!entry),
    { subject: sheetSubjectOf(file) },
  );
}

/** The sheet for lists that only have to be read anew afterwards: `onDone` runs whenever something has changed. */
export function showDriveFileActions(
  context: UiContext,
  drive: DriveParts,
  file: DriveFile,
  onDone: () => unknown,
): Promise<void> {
  const { api } = drive;
  const texts = driveLocalizationsOf(context);
  // A failed operation ends here, with neither a success message nor `onDone`. The context is
  // checked after the wait, because its page may have been closed by then.
  const run = async (operation: () => Promise<unknown>, success: string | null = null) => {
    if (!(await orToast(context, operation)) || !context.mounted) return;
    if (success) showToast(context, success);
    await onDone();
  };
  return buildDriveFileActionSheet(context, drive, file, {
    // Renaming doesn't go through `run`, since the prompt shows its errors, so the check for a
    // mounted context is repeated here.
    rename: () => renameFile(context, api, file, () => context.mounted && onDone()),
    // Toggles from the state that `file` had when the sheet was built.
    star: () => run(() => api.setStarred(file.id, !file.starred)),
    async move() {
      // The entry itself is excluded as a target, so a folder can't be put into itself.
      const target = await pickMoveTarget(context, { api, excludedIds: new Set([file.id]), vaultRootId: null });
      // The test is for the target, not for its `folderId`: that may be null, which stands for the
      // top level.
      if (target) await run(() => api.moveFile(file.id, target.folderId), texts.pick("已移动", "Moved"));
    },
    // Always offered, as this variant leaves `isPrivate` at false.
    moveToPrivateSpace: () => moveToPrivateSpace(context, drive, file, onDone),
    remove: () => run(() => api.trashFile(file.id), movedToTrash(context)),
  });
}

export function movedToTrash(context: UiContext): string {
  return driveLocalizationsOf(context).pick(
    "已移入回收站，30 天内可以还原",
    "Moved to Trash; can be restored for 30 days",
  );
}

/** Asks for a new name until the file can have it. `onDone` runs when it has. */
export async function renameFile(
  context: UiContext,
  api: DriveApi,
  file: DriveFile,
  onDone: () => unknown,
): Promise<void> {
  const texts = driveLocalizationsOf(context);
  // Errors of the API call pass through to `nameProblem`, which turns them into the prompt's
  // message.
  const rename = async (name: string) => {
    await api.renameFile(file.id, name);
    // Not awaited, so the prompt needn't wait until the list has been read again.
    void onDone();
  };
  // A blank or unchanged name sends no request; the validator answers null for it at once.
  const isNew = (name: string) => name.trim() !== "" && name !== file.name;
  await promptForText(context, texts.pick("新名称", "New name"), texts.pick("重命名", "Rename"), {
    initialText: file.name,
    // The validator does the renaming itself, which lets the server's objection, such as a name
    // already in use, appear in the prompt.
    validator: (name) => (isNew(name) ? nameProblem(texts, name, () => rename(name)) : null),
  });
}

/**
 * Moves a file or folder into the private space, then tells the person, refreshes the list and
 * clears up.
 */
export async function moveToPrivateSpace(
  context: UiContext,
  drive: DriveParts,
  file: DriveFile,
  onDone: () => unknown,
): Promise<void> {
  // False when the space wasn't unlocked or the move failed; then nothing was moved and there are
  // no traces to hide.
  if (!(await moveThroughDoor(context, drive.api, file))) return;
  if (context.mounted) {
    showToast(context, driveLocalizationsOf(context).pick("已移入私密空间", "Moved to private space"));
    await onDone();
  }
  // Stands outside the check above, because the traces have to go even if the page was closed
  // during the move.
  await hideTraces(context, drive, file);
}

/** Opens the private space only for as long as the move takes. */
async function moveThroughDoor(context: UiContext, api: DriveApi, file: DriveFile): Promise<boolean> {
  try {
    // True comes only from `VaultDoor` after unlocking. Leaving the page in another way gives a
    // different result, and nothing is moved.
    const isOpen = await pushDriveScreen<boolean>(context, "vault", <VaultDoor api={api} />, { isPrivate: true });
    // Read after the unlocking; while it is null there is no folder to move to.
    const rootId = api.vaultRootId;
    return isOpen === true && rootId !== null && (await orToast(context, () => api.moveFile(file.id, rootId)));
  } finally {
    // Runs after success, refusal and errors alike, and before the caller gets its answer. Without
    // it the space would stay open after a cancelled or failed move.
    await api.lockVault();
  }
}

function VaultDoor({ api }: { api: DriveApi }) {
  const context = useUiContext();
  // Closes the page with true, which `moveThroughDoor` receives as the result of the pushed
  // screen.
  return <DriveVaultPage api={api} onUnlocked={() => closePage(context, true)} />;
}
