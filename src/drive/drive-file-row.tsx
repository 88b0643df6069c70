/*
 * Draws one drive entry as a list row, with its thumbnail, name, a second line and something at
 * the end. What stands at the end depends on the props: during a selection the circle wins over
 * everything, otherwise `trailing` comes before "More". The row keeps no state of its own. It only
 * watches `fileOpenings`, to show an entry as busy while its opening is awaited.
 */
import type { ReactNode } from "react";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NListRow } from "../kit/content/rows/file-thumbnail.tsx";
import { NListTile } from "../kit/content/rows/list-tile.tsx";
import { glyphs } from "../kit/glyphs.ts";
import type { PressAction } from "../kit/press.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import { type DriveFile, driveFileSubtitle, driveKindOf } from "./drive-file.ts";
import styles from "./drive-file-row.module.css";
import { driveThumbnailOf } from "./drive-thumbnail.ts";
import { fileOpenings } from "./file-openings.ts";

/** One entry of the drive in a list. At its end stands "More" or, while entries are selected, a circle. */
export function DriveFileRow(props: {
  file: DriveFile;
  /**
   * Also runs when the circle is pressed, so during a selection the list has to pass a handler
   * that toggles the entry.
   */
  onTap: PressAction;
  onLongPress?: PressAction | null;
  /**
   * Without this and without `trailing`, the end of the row stays empty.
   */
  onMore?: PressAction | null;
  /** Null where nothing is being selected. */
  selected?: boolean | null;
  /** In place of the line that tells size and date. */
  subtitle?: string;
  /** In place of "More". */
  trailing?: ReactNode;
}) {
  // `selected` has three states: null means no selection is going on, false draws the empty circle
  // and true the checked one. Leaving the prop out counts as null, so false must not be used for
  // "no selection".
  const { file, onTap, onLongPress, onMore, selected = null, subtitle, trailing } = props;
  const texts = driveLocalizationsOf(useUiContext());
  const { tokens } = useTheme();
  // Picks out the one answer for this file, not the whole set of openings.
  const busy = useSelected(fileOpenings, (openings) => openings.isAwaited(file.id));
  return (
    <NListTile
      className={`${styles.row} ${selected ? styles.selected : ""}`}
      aria-pressed={selected ?? undefined}
      aria-busy={busy || undefined}
      leading={
        <NListRow kind={driveKindOf(file)} picture={driveThumbnailOf(file)} size={tokens.iconTileSize} busy={busy} />
      }
      title={file.name}
      titleMaxLines={1}
      titleIsFileName
      subtitle={subtitle ?? driveFileSubtitle(file)}
      onTap={onTap}
      onLongPress={onLongPress}
      trailingGap={0}
      trailing={
        selected !== null ? (
          <NToolbarButton
            icon={selected ? glyphs.circleCheck : glyphs.circle}
            label={`${texts.pick("选择", "Select")}: ${file.name}`}
            color={selected ? tokens.activeColor : tokens.borderColor}
            onPressed={onTap}
          />
        ) : (
          (trailing ??
          (onMore && (
            <NToolbarButton
              icon={glyphs.ellipsis}
              label={`${texts.pick("更多", "More")}: ${file.name}`}
              onPressed={onMore}
            />
          )))
        )
      }
    />
  );
}
