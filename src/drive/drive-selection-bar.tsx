/*
 * Draws the bar for a folder's selection: a line with the count and a select-all button, above the
 * actions for moving and deleting. It keeps no state of its own. Count, selection and working flag
 * come from the list state, and taps go back to that state or to the folder actions.
 */
import { driveLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NBottomBar } from "../kit/overlays/bottom-bar.tsx";
import { NSelectionBar } from "../kit/shells/selection-bar.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { FolderActions } from "./drive-folder-actions.tsx";
import type { DriveFolderListState } from "./drive-folder-list-state.ts";
import styles from "./drive-selection-bar.module.css";

/** How many entries are selected and what can be done with them, in reach of the thumb. */
export function DriveSelectionBar(props: { state: DriveFolderListState; actions: FolderActions; overTabs: boolean }) {
  const { state, actions, overTabs } = props;
  const { selection, selectedCount, isWorking } = state;
  const texts = driveLocalizationsOf(useUiContext());
  const total = state.listing.knownExtent;
  const title = texts.pick(`已选 ${selectedCount} 项`, `${selectedCount} selected`);
  const clearLabel = texts.pick("取消选择", "Clear selection");
  // False without a selection, too. It stays true when single entries were taken out again: 10
  // entries with 2 taken out count as 8, and the banner still offers to clear.
  const isAll = selection?.isAll === true;
  // Gives null in place of a handler while work is going on, so that select-all, move and delete
  // can't start a second action on the same entries.
  const unlessWorking = (action: () => unknown) => (isWorking ? null : action);
  // The banner's button has three cases. With 5 of 40 selected it offers to select all 40; with
  // all 40 picked one by one it has no label and disappears; with `isAll` it clears the selection.
  return (
    <div className={`${styles.place} ${overTabs ? styles.overTabs : ""}`}>
      <NBottomBar>
        <NSelectAllBanner
          text={title}
          isAll={isAll}
          label={
            isAll
              ? clearLabel
              : selectedCount < total
                ? texts.pick(`选择全部 ${total} 项`, `Select all ${total} items`)
                : null
          }
          onTap={unlessWorking(() => (isAll ? state.clearSelection() : state.selectAll()))}
        />
        <NSelectionBar
          asRow
          title={title}
          actions={[
            {
              icon: glyphs.folder,
              label: texts.pick("移动到…", "Move to…"),
              onTap: unlessWorking(() => actions.moveSelected()),
            },
            {
              icon: glyphs.trash2,
              label: texts.pick("删除", "Delete"),
              onTap: unlessWorking(() => actions.removeSelected()),
              destructive: true,
            },
          ]}
          clearLabel={clearLabel}
          onClear={() => state.clearSelection()}
        />
      </NBottomBar>
    </div>
  );
}

/**
 * A null `label` removes the button, while a null `onTap` leaves it in place without a handler.
 * The status role lets screen readers announce the count when it changes.
 */
function NSelectAllBanner(props: {
  text: string;
  isAll: boolean;
  label: string | null;
  onTap: (() => unknown) | null;
}) {
  const { text, isAll, label, onTap } = props;
  return (
    <div className={`${styles.banner} ${isAll ? styles.all : ""}`}>
      <span role="status">{text}</span>
      {label !== null && <NActionButton label={label} textOnly size="compact" onPressed={onTap} />}
    </div>
  );
}
