import { cssColor } from "../../base/color.ts";
import type { NBackdropGrid } from "../../theme/appearance.ts";
import styles from "./backdrop-grid.module.css";

/** Fills its parent with a fine pattern of dots or lines. The browser draws one tile and repeats it. */
export function NBackdropGridLayer({ grid }: { grid: NBackdropGrid }) {
  const { kind, gap, weight } = grid;
  const color = cssColor(grid.color);
  const radius = weight / 2;
  const background =
    kind === "dots"
      ? `radial-gradient(${color} ${radius - 0.25}px, transparent ${radius + 0.25}px) 0 0 / ${gap}px ${gap}px`
      : `conic-gradient(from 90deg at ${weight}px ${weight}px, transparent 25%, ${color} 0) 0 0 / ${gap}px ${gap}px`;
  return <div className={styles.grid} style={{ background }} />;
}
