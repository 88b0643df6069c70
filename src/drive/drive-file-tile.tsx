import { driveLocalizationsOf } from "../base/localizations.ts";
import { NListRow } from "../kit/content/rows/file-thumbnail.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { Ink } from "../kit/ink.tsx";
import { type PressAction, runAction, usePress } from "../kit/press.tsx";
import type { NTokens } from "../theme/tokens.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import { type DriveFile, driveFileSubtitle, driveKindOf } from "./drive-file.ts";
import styles from "./drive-file-tile.module.css";
import { driveThumbnailOf } from "./drive-thumbnail.ts";
import { fileOpenings } from "./file-openings.ts";

/** One entry of the drive in a grid. The circle and "More" appear under the mouse, or once something is selected. */
export function DriveFileTile(props: {
  file: DriveFile;
  onTap: PressAction;
  /** Selects it, or takes it out again. */
  onSelect: PressAction;
  onMore: PressAction;
  /** Null where nothing is being selected. */
  selected: boolean | null;
}) {
  const { file, onTap, onSelect, onMore, selected } = props;
  const texts = driveLocalizationsOf(useUiContext());
  const press = usePress({ onTap, onLongPress: onSelect });
  press["aria-pressed"] = selected ?? undefined;
  const busy = useSelected(fileOpenings, (openings) => openings.isAwaited(file.id));
  press["aria-busy"] = busy || undefined;
  const subtitle = driveFileSubtitle(file);
  return (
    <div className={`${styles.tile} ${selected === null ? "" : styles.selecting} ${selected ? styles.selected : ""}`}>
      <div {...press} className={styles.main}>
        <Ink />
        <NListRow kind={driveKindOf(file)} picture={driveThumbnailOf(file)} aspectRatio={4 / 3} busy={busy} />
        <span className={styles.name}>{file.name}</span>
        {subtitle && <span className={styles.subtitle}>{subtitle}</span>}
      </div>
      <button
        type="button"
        className={styles.circle}
        aria-label={`${texts.pick("选择", "Select")}: ${file.name}`}
        aria-pressed={selected ?? false}
        onClick={() => runAction(onSelect)}
      >
        <NIcon glyph={selected ? glyphs.check : glyphs.circle} />
      </button>
      <button
        type="button"
        className={styles.more}
        aria-label={`${texts.pick("更多", "More")}: ${file.name}`}
        onClick={() => runAction(onMore)}
      >
        <NIcon glyph={glyphs.ellipsis} />
      </button>
    </div>
  );
}

/** How high a tile is, with two lines for its name, so that a whole grid of them stands in line. */
export function driveTileHeight(width: number, { spaceS, spaceXs }: NTokens, textScale: number): number {
  const art = ((width - 2 * spaceS) * 3) / 4;
  const texts = 2 * 1.25 * 13 * textScale + spaceXs / 2 + 1.5 * 12 * textScale;
  return Math.ceil(2 * spaceS + art + spaceS + texts) + 1;
}
