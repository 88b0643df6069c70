import { Ink } from "../../ink.tsx";
import { type PressAction, useBusyPress } from "../../press.tsx";
import { CircularProgress } from "../controls/circular-progress.tsx";
import styles from "./number-cell.module.css";

export interface NNumberCellItem {
  readonly label: string;
  readonly badge?: string | null;
  /** Whether the person is at this one, such as the episode that they watch. */
  readonly current?: boolean;
  readonly muted?: boolean;
}

/** One of many numbered items, such as the episodes of a series. */
export function NNumberCell(props: {
  item: NNumberCellItem;
  /** Without it the cell can't be pressed. */
  onTap: PressAction | null;
  /** Whether several cells can be chosen: `picked` tells whether this is one of them. */
  selectable?: boolean;
  picked?: boolean;
}) {
  const { item, onTap, selectable = false, picked = false } = props;
  const { label, badge, current = false, muted = false } = item;
  const [busy, press] = useBusyPress(onTap, label);
  const look = selectable
    ? [picked && styles.highlighted, picked && styles.picked]
    : [current ? styles.current : muted && styles.muted, current && styles.highlighted];
  return (
    <button
      type="button"
      className={[styles.cell, ...look].filter(Boolean).join(" ")}
      aria-label={badge ? `${label} ${badge}` : label}
      aria-pressed={selectable ? picked : undefined}
      aria-current={(!selectable && current) || undefined}
      disabled={!onTap}
      aria-busy={busy || undefined}
      onClick={press}
    >
      {onTap && <Ink />}
      {busy ? <CircularProgress size={18} strokeWidth={2} /> : <span className={styles.label}>{label}</span>}
      {!selectable && current && !busy && <span className={styles.underline} />}
      {badge && <span className={styles.badge}>{badge}</span>}
    </button>
  );
}
