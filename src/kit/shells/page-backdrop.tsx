import type { ReactNode } from "react";
import { skinTokensOf } from "../../theme/app-theme.ts";
import { NBackdropGrid } from "../../theme/appearance.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NBackdropGridLayer } from "../art/backdrop-grid.tsx";
import { NParticleField } from "../art/particle-field.tsx";
import { NSkinBackdrop } from "../art/skin-backdrop.tsx";
import { NSpaceBackdropPainter } from "../art/space-backdrop.tsx";
import { useTheme } from "../use-theme.tsx";
import styles from "./page-backdrop.module.css";

/**
 * A page on the backdrop of its skin, which hides everything below.
 *
 * `horizon` adds a rising planet to skins with a sky. With `quiet` the sky is calm and dark, in light mode, too, and a
 * skin's own wall doesn't move.
 */
export function NPageBackdrop(props: { horizon?: boolean; quiet?: boolean; children: ReactNode }) {
  const { horizon = false, quiet = false, children } = props;
  const skin = skinTokensOf(useUiContext());
  const { brightness, tokens } = useTheme();
  const style = tokens.backdropStyle;
  const grid = quiet || style === "skin" ? NBackdropGrid.none : tokens.backdropGrid;
  return (
    <div className={styles.frame}>
      <div className={styles.backdrop}>
        {style === "space" && (
          <NSpaceBackdropPainter dark={quiet || brightness === "dark"} horizon={horizon} quiet={quiet} />
        )}
        {style === "skin" && <NSkinBackdrop skin={skin} />}
        {style === "skin" && !quiet && <NParticleField skin={skin} />}
        {grid.isVisible && <NBackdropGridLayer grid={grid} />}
      </div>
      <div className={styles.content}>{children}</div>
    </div>
  );
}
