import type { CSSProperties, ReactNode } from "react";
import { type Color, cssColor } from "../../../base/color.ts";
import type { NHue } from "../../../brand/brand-palette.ts";
import { cssShadows } from "../../../theme/box-shadow.ts";
import { cssGradient } from "../../../theme/gradients.ts";
import type { Glyph } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { useTheme } from "../../use-theme.tsx";
import { NCountBadge } from "./badges.tsx";
import styles from "./icon-tile.module.css";

/** A rounded square with an icon, a letter or a small picture, tinted where the skin has accent hues. */
export function NIconTile(props: {
  icon?: Glyph | null;
  /** Stands in place of an icon. */
  children?: ReactNode;
  hue?: NHue;
  size?: number;
  /** Shown in a badge on the corner, from 1 on. */
  count?: number;
  active?: boolean;
  /** The colour of the icon in skins without accent hues. */
  foreground?: Color;
}) {
  const { icon, children, hue = "blue", count = 0, active = false, foreground } = props;
  const { colors, tokens } = useTheme();
  const size = props.size ?? tokens.iconTileSize;
  const corner = Math.min(size * 0.28, tokens.radiusM);
  const swatches = tokens.accentSwatches;

  let look: CSSProperties;
  let gradient = null;
  if (active && tokens.actionGradient !== null) {
    gradient = tokens.actionGradient;
    look = { borderRadius: corner, boxShadow: cssShadows(tokens.actionShadows), color: "var(--color-on-action)" };
  } else if (swatches === null) {
    const color = cssColor(foreground ?? colors.onSurfaceVariant);
    look = { borderRadius: tokens.radiusM, background: cssColor(colors.containerHigh), color };
  } else {
    gradient = swatches.gradients[hue];
    const border = `1px solid ${cssColor(colors.outlineVariant)}`;
    look = { borderRadius: corner, border, color: cssColor(swatches.textColors[hue]) };
  }
  const tile = (
    <span className={styles.tile} style={{ ...look, width: size, height: size, fontSize: size * 0.5 }}>
      {gradient && <span className={styles.fill} style={{ backgroundImage: cssGradient(gradient, 1, 1) }} />}
      {icon ? <NIcon glyph={icon} /> : <span className={styles.content}>{children}</span>}
    </span>
  );
  return count >= 1 ? <NCountBadge count={count}>{tile}</NCountBadge> : tile;
}
