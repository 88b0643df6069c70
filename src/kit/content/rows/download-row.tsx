/*
 * Arranges a transfer or file as an `NListTile`, with tags, bar and status text stacked under the
 * name. Everything comes in through props and the row keeps no state. Selecting changes three
 * things together: a check mark takes the place of the thumbnail, the action button goes away, and
 * the row is announced as a checkbox.
 */
import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import type { Glyph } from "../../glyphs.ts";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import type { PressAction } from "../../press.tsx";
import { useTheme } from "../../use-theme.tsx";
import { NToolbarButton } from "../controls/toolbar-button.tsx";
import { NBadge } from "./badges.tsx";
import styles from "./download-row.module.css";
import type { NFileKind } from "./file-kinds.ts";
import { NListRow } from "./file-thumbnail.tsx";
import { NListTile } from "./list-tile.tsx";
import { LinearProgress } from "./progress-bar.tsx";

/**
 * "error" adds a class to the status text only, and "dimmed" restyles the title only; neither
 * changes the bar or the action.
 */
export type NDownloadRowTone = "normal" | "error" | "dimmed";

/** One transfer or downloaded file. */
export function NDownloadRow(props: {
  title: string;
  /** Size, speed, or what went wrong. */
  statusText: string;
  kind: NFileKind;
  /** Stands in place of the kind's icon. */
  picture?: PictureSource | null;
  /**
   * Passed on to the thumbnail, which leaves it out when it is too small for labels.
   */
  thumbLabel?: string | null;
  /**
   * Each tag is also its React key, so a list must not hold the same tag twice.
   */
  tags?: readonly string[];
  /**
   * A share from 0 to 1, which the bar clamps. Null shows no bar unless `indeterminate` is set,
   * and that wins over a number given here.
   */
  progress?: number | null;
  /** Whether it runs without telling how far it is. */
  indeterminate?: boolean;
  /** Whether it waits or is paused. */
  mutedProgress?: boolean;
  tone?: NDownloadRowTone;
  action: { readonly icon: Glyph; readonly label: string; readonly onPressed: PressAction | null };
  /**
   * Also gets the presses while selecting: the row doesn't toggle `selected` itself, so the caller
   * has to.
   */
  onTap?: PressAction | null;
  onLongPress?: PressAction | null;
  /** Whether rows of the list are being selected: `selected` tells whether this is one of them. */
  selecting?: boolean;
  /**
   * Has no effect unless `selecting` is true.
   */
  selected?: boolean;
}) {
  const { title, statusText, kind, tags = [], progress = null, indeterminate = false, tone = "normal" } = props;
  const { action, selecting = false, selected = false } = props;
  const { iconTileSize, spaceS } = useTheme().tokens;
  return (
    <NListTile
      title={title}
      titleMaxLines={1}
      titleIsFileName
      titleStyle={tone === "dimmed" ? dimmed : undefined}
      leading={
        selecting ? (
          <span className={styles.choice} data-selected={selected}>
            <NIcon glyph={selected ? glyphs.circleCheck : glyphs.circle} size={24} />
          </span>
        ) : (
          <NListRow kind={kind} picture={props.picture} size={iconTileSize} label={props.thumbLabel} />
        )
      }
      extras={
        <>
          {tags.length > 0 && (
            <div className={styles.tags}>
              {tags.map((tag) => (
                <NBadge key={tag} text={tag} tone="neutral" />
              ))}
            </div>
          )}
          {(progress !== null || indeterminate) && (
            <LinearProgress
              value={indeterminate ? null : progress}
              muted={props.mutedProgress}
              label={title}
              className={styles.progress}
            />
          )}
          <div className={`${styles.status} ${tone === "error" ? styles.error : ""}`}>{statusText}</div>
        </>
      }
      trailing={!selecting && <NToolbarButton {...action} />}
      trailingGap={spaceS}
      onTap={props.onTap}
      onLongPress={props.onLongPress}
      {...(selecting ? { role: "checkbox", "aria-checked": selected } : {})}
    />
  );
}

/**
 * Kept outside the component, so each render passes the same object.
 */
const dimmed = { color: "var(--color-on-surface-variant)", textDecoration: "line-through" };
