/*
 * Lists deleted files page by page, with the days each has left, and lets a person restore one,
 * delete one for good or empty the whole trash. A tap on a row's button opens an action sheet. The
 * deletions put a question before the call to the API, while restoring starts at once. All three
 * changes then go through the same helper, which reloads the list after a success, so entries are
 * not removed from it by hand.
 */
import { counted } from "../base/counted.ts";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { NListRow } from "../kit/content/rows/file-thumbnail.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { systemClock } from "../toolkit/clock.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import type { DriveApi, DriveTrashItem } from "./drive-api.ts";
import { driveKindOf } from "./drive-file.ts";
import { DriveScaffold, orToast, useListTexts } from "./drive-screen.tsx";
import styles from "./drive-trash-page.module.css";
import { sheetSubjectOf } from "./sheet-subject.tsx";
import { trashDaysLeft } from "./trash-days.ts";

/** With so few days left, an entry is marked as urgent. */
const FEW_DAYS = 3;

/** What was deleted and can still be restored: of the drive, or of the private space, which has a trash of its own. */
export function DriveTrashPage({ api, inVault = false }: { api: DriveApi; inVault?: boolean }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // The controller supplies the cursor, and inVault goes along with each page, so one list can't
  // mix the two trashes.
  const items = useOwned(() => cursorPagedController((cursor) => api.listTrash(cursor, inVault)));

  // When orToast gives a falsy result, this ends here: no reload and no success message. Otherwise
  // the list is reloaded before the message appears. The page may have been closed during either
  // wait, so mounted is checked just before the toast. Deletions pass no text and end with the
  // reload.
  const run = async (operation: () => Promise<unknown>, success: string | null = null) => {
    if (!(await orToast(context, operation))) return;
    await items.refresh();
    if (success && context.mounted) showToast(context, success);
  };
  const emptyLabel = texts.pick("清空回收站", "Empty Trash");
  const empty = async () => {
    const question = texts.pick(
      "回收站里的内容会全部彻底删除，无法恢复，确定吗？",
      "Everything in Trash will be deleted for good. Continue?",
    );
    const isSure = await showConfirmDialog(context, question, { title: emptyLabel, confirmLabel: emptyLabel });
    // The trash to empty has to be named by inVault, while deleting or restoring a single entry
    // needs only its id.
    if (isSure) await run(() => api.emptyTrash(inVault));
  };
  const deleteLabel = texts.pick("彻底删除", "Delete forever");
  const deleteForever = async (id: string) => {
    const question = texts.pick("彻底删除后无法恢复，确定吗？", "This cannot be undone. Delete forever?");
    const isSure = await showConfirmDialog(context, question, { title: deleteLabel, confirmLabel: deleteLabel });
    if (isSure) await run(() => api.deleteFromTrash(id));
  };
  const showActions = ({ file }: DriveTrashItem) =>
    showActionSheet(
      context,
      [
        {
          icon: glyphs.undo2,
          label: texts.pick("还原", "Restore"),
          // A tap on Restore calls the API with the file's id, reloads the list, and then shows
          // the message if the page is still there.
          onTap: () => run(() => api.restoreFromTrash(file.id), texts.pick("已还原", "Restored")),
        },
        { icon: glyphs.trash2, label: deleteLabel, onTap: () => deleteForever(file.id), destructive: true },
      ],
      { subject: sheetSubjectOf(file) },
    );
  return (
    <DriveScaffold
      title={texts.pick("回收站", "Trash")}
      actions={<NToolbarButton icon={glyphs.trash2} label={emptyLabel} onPressed={empty} />}
    >
      <NPagedListView
        controller={items}
        itemBuilder={(item) => <TrashRow item={item} onMore={() => showActions(item)} />}
        emptyIcon={glyphs.trash2}
        emptyText={texts.pick(
          "回收站是空的。删除的文件会在这里保留 30 天，期间可以还原，到期后自动彻底删除",
          "Trash is empty. Deleted files stay here for 30 days and can be restored; after that they are deleted for good",
        )}
        {...useListTexts()}
      />
    </DriveScaffold>
  );
}

function TrashRow({ item: { file, purgeAt }, onMore }: { item: DriveTrashItem; onMore: () => unknown }) {
  const texts = driveLocalizationsOf(useUiContext());
  const { iconTileSize } = useTheme().tokens;
  // The clock is read while rendering, so the number changes only when the row is drawn again, not
  // by itself at midnight.
  const days = trashDaysLeft(purgeAt, systemClock.now());
  // The limit itself counts as urgent: with 3 days left the row is marked, with 4 it is not.
  return (
    <div className={days <= FEW_DAYS ? styles.urgent : undefined}>
      <NInfoRow
        leading={<NListRow kind={driveKindOf(file)} size={iconTileSize} />}
        title={file.name}
        subtitle={texts.pick(`还剩 ${days} 天`, `${counted(days, "day")} left`)}
        trailing={
          <NToolbarButton
            icon={glyphs.ellipsis}
            label={`${texts.pick("更多", "More")}: ${file.name}`}
            onPressed={onMore}
          />
        }
      />
    </div>
  );
}
