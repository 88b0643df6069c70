import type { ReactNode } from "react";
import { NBackdropGrid } from "../../theme/appearance.ts";
import { NBackdropGridLayer } from "../art/backdrop-grid.tsx";
import { NSpaceBackdropPainter } from "../art/space-backdrop.tsx";
import { useTheme } from "../use-theme.tsx";
import styles from "./page-backdrop.module.css";

/**
 * What lies behind a whole page, as the skin wants it. It hides everything below.
 *
 * `horizon` adds a rising planet where there is a sky. `quiet` asks for a calm, dark one, in light mode too.
 */
export function NPageBackdrop(props: { horizon?: boolean; quiet?: boolean; children: ReactNode }) {
  const { horizon = false, quiet = false, children } = props;
  const { brightness, tokens } = useTheme();
  const grid = quiet ? NBackdropGrid.none : tokens.backdropGrid;
  return (
    <div className={styles.frame}>
      <div className={styles.backdrop}>
        {tokens.backdropStyle !== "plain" && (
          <NSpaceBackdropPainter dark={quiet || brightness === "dark"} horizon={horizon} quiet={quiet} />
        )}
        {grid.isVisible && <NBackdropGridLayer grid={grid} />}
      </div>
      <div className={styles.content}>{children}</div>
    </div>
  );
}
