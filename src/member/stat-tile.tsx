import type { ReactNode } from "react";
import { NSurfaceCard } from "../kit/content/tiles/surface-card.tsx";
import { Ink } from "../kit/ink.tsx";
import { type PressAction, usePress } from "../kit/press.tsx";
import styles from "./stat-tile.module.css";

/** The numbers that count, side by side. */
export function StatCard({ children }: { children: ReactNode }) {
  return (
    <NSurfaceCard padding={0}>
      <div className={styles.row}>{children}</div>
    </NSurfaceCard>
  );
}

/** One number with its name. What isn't known yet stands there as "-" and takes the same room. */
export function NStatTile(props: { value: string | number | null; label: string; onTap?: PressAction | null }) {
  const { value, label, onTap } = props;
  const press = usePress({ onTap });
  return (
    <div {...press} className={styles.tile}>
      {onTap && <Ink />}
      <span className={styles.value}>{value ?? "-"}</span>
      <span className={styles.label}>{label}</span>
    </div>
  );
}
