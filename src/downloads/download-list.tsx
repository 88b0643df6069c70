/*
 * Draws the downloads as a list that grows in steps and turns each task's state into a row's bar,
 * tone, button and gestures. `DownloadList` asks the model for pace and selection and hands each
 * row plain values, which lets `memo` skip the rows that stayed the same. Taps and buttons go back
 * through the handler, which runs the action or changes the selection.
 */
import { memo } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { fileKindOf } from "../formats/file-kind.ts";
import { useGrowingCount } from "../kit/content/lists/growing-list.tsx";
import { NDownloadRow } from "../kit/content/rows/download-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { DownloadActionHandler } from "./download-actions.tsx";
import styles from "./download-list.module.css";
import { mainActionOf, showDownloadMenu } from "./download-menu.tsx";
import { pictureOf } from "./download-picture.ts";
import type { DownloadTaskView } from "./download-task.ts";
import { statusTextOf } from "./download-texts.ts";
import { type DownloadsViewModel, isUnderWay, titleOf } from "./downloads-view-model.ts";
import type { TransferPace } from "./transfer-pace.ts";

/** How many rows are added at a time. */
const STEP = 100;

/** Rows of downloads; of a long list more join as one comes near them. */
export function DownloadList(props: {
  views: readonly DownloadTaskView[];
  model: DownloadsViewModel;
  handler: DownloadActionHandler;
}) {
  const { views, model, handler } = props;
  // `end` marks the empty element below the rows; `count` says how many of the views are drawn.
  const { count, end } = useGrowingCount(views.length, { step: STEP });
  return (
    <>
      <NListGroup>
        {views.slice(0, count).map((view) => (
          <DownloadRow
            key={view.id}
            view={view}
            pace={model.paceOf(view.id)}
            isSelecting={model.isSelecting}
            isSelected={model.isSelected(view.id)}
            handler={handler}
          />
        ))}
      </NListGroup>
      <div ref={end} />
    </>
  );
}

/** Is drawn again only when its own download has changed. */
const DownloadRow = memo(function DownloadRow(props: {
  view: DownloadTaskView;
  pace: TransferPace | null;
  isSelecting: boolean;
  isSelected: boolean;
  /**
   * Compared by identity: a new handler on each drawing would make every row draw again.
   */
  handler: DownloadActionHandler;
}) {
  const { view, pace, isSelecting, isSelected, handler } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  const { id, state, error, received, total } = view;
  // Without a main action, the row's button opens the menu instead.
  const main = mainActionOf(texts, view);
  const showMenu = () => showDownloadMenu(handler, view);
  // Dims the row, and takes precedence over the error tone of a failed task.
  const isMissing = error === "fileMissing";
  // With a bar and a known total, progress is a share: 50 of 200 bytes give 0.25, and more bytes
  // than announced stay at 1. With an unknown total it is 0 until the first byte arrives and null
  // afterwards; a running task is then marked as indeterminate, a paused one is not.
  const hasBar = isUnderWay(view) || state === "paused";
  // Used for taps on completed rows only; a tap on any other row opens the menu, and while
  // selecting, a tap toggles the row.
  const open = () => handler.run(view, handler.canPlay(view) ? "play" : "open");
  return (
    <div className={styles.row}>
      <NDownloadRow
        title={titleOf(view)}
        statusText={statusTextOf(texts, view, pace)}
        kind={fileKindOf(view.filePath)}
        picture={pictureOf(view, handler.host)}
        progress={
          hasBar && total !== null && total > 0 ? Math.min(1, received / total) : hasBar && received === 0 ? 0 : null
        }
        indeterminate={state === "running" && !total && received > 0}
        mutedProgress={state !== "running"}
        tone={isMissing ? "dimmed" : state === "failed" ? "error" : "normal"}
        action={
          main
            ? { icon: main.icon, label: main.label, onPressed: () => handler.run(view, main.action) }
            : {
                icon: glyphs.ellipsisVertical,
                label: `${texts.pick("更多", "更多", "More")}: ${titleOf(view)}`,
                onPressed: showMenu,
              }
        }
        selecting={isSelecting}
        selected={isSelected}
        onTap={isSelecting ? () => handler.model.toggle(id) : state === "completed" ? open : showMenu}
        onLongPress={isSelecting ? null : () => handler.model.beginSelection(id)}
      />
    </div>
  );
});
