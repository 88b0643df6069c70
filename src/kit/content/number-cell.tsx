/*
 * Draws a numbered item as a button with an optional badge, in one of two modes. Normally the
 * current item stands out; with `selectable` the picked ones do, and being current or muted no
 * longer changes the look. Colors and radii come from the sheet theme that is passed in.
 */
import type { CSSProperties } from "react";
import { cssColor } from "../../base/color.ts";
import { Ink } from "../ink.tsx";
import type { NSheetTheme } from "../overlays/sheet-theme.ts";
import { type PressAction, runAction } from "../press.tsx";
import styles from "./number-cell.module.css";

export interface NNumberCellItem {
  readonly label: string;
  /**
   * Null and an empty text both mean no badge.
   */
  readonly badge?: string | null;
  /** The one that the person is on. */
  readonly current?: boolean;
  readonly muted?: boolean;
}

/** One of many numbered items, such as the episodes of a series. */
export function NNumberCell(props: {
  item: NNumberCellItem;
  onTap: PressAction;
  sheetTheme: NSheetTheme;
  /** Several can be chosen: `picked` tells whether this is one of them. */
  selectable?: boolean;
  /**
   * Has no effect unless `selectable` is set.
   */
  picked?: boolean;
}) {
  const { item, onTap, sheetTheme: theme, selectable = false, picked = false } = props;
  const { label, badge, current = false, muted = false } = item;
  const highlighted = selectable ? picked : current;
  // The order matters: an item that is both current and muted gets the accent color.
  const text = selectable ? theme.text : current ? theme.accent : muted ? theme.mutedText : theme.text;
  const look = {
    "--accent": cssColor(theme.accent),
    color: cssColor(text),
    borderColor: cssColor(highlighted ? theme.accent : theme.border),
    borderWidth: selectable && picked ? 2 : 1,
    borderRadius: theme.radiusMedium,
    background: cssColor(highlighted ? theme.accentSoft : theme.surface),
  } as CSSProperties;
  // The radii run clockwise from the top left, so the rounded top right corner matches that of the
  // cell.
  const corner: CSSProperties = {
    background: cssColor(theme.warning),
    color: cssColor(theme.onAccent),
    borderRadius: `0 ${theme.radiusMedium}px 0 ${theme.radiusSmall}px`,
  };
  return (
    <button
      type="button"
      className={`${styles.cell} ${highlighted ? styles.highlighted : ""}`}
      style={look}
      aria-label={badge ? `${label} ${badge}` : label}
      aria-pressed={highlighted}
      onClick={() => runAction(onTap)}
    >
      <Ink />
      <span className={styles.label}>{label}</span>
      {!selectable && current && <span className={styles.underline} />}
      {badge && (
        <span className={styles.badge} style={corner}>
          {badge}
        </span>
      )}
    </button>
  );
}
