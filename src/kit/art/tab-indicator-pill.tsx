/*
 * Draws a decorative pill hidden from assistive technology: a gloss layer whose opacity is
 * animated and, in the light theme only, a gradient layer beneath it. The theme's primary and
 * secondary colours make the gradient, and primary alone makes the glow, handed over as `--glow`.
 */
import { type CSSProperties, useMemo, useRef } from "react";
import { cssColor, withOpacity } from "../../base/color.ts";
import type { LinearGradient } from "../../base/gradient.ts";
import { GradientFill } from "../../theme/theme-provider.tsx";
import { fillBehindTexts } from "../text-fill.ts";
import { useTheme } from "../use-theme.tsx";
import { useBoundedMotion } from "./ambient-motion.tsx";
import styles from "./tab-indicator-pill.module.css";

/** The glossy pill behind the selected item of a tab row. It fills its parent. */
export function NTabIndicatorPill() {
  const { brightness, colors } = useTheme();
  const { primary, secondary } = colors;
  const gloss = useRef<HTMLSpanElement>(null);
  useBoundedMotion(gloss, { keyframes: { opacity: [1, 0.4] }, periodMs: 3000, budgetMs: 12_000, reverse: true });
  // The memo keeps the same gradient object until one of the two colours changes. It runs in the
  // dark theme too, where the gradient isn't drawn, because a hook can't be called conditionally.
  const gradient = useMemo<LinearGradient>(
    () => fillBehindTexts({ begin: [-1, -1], end: [1, 1], colors: [primary, secondary], stops: null }),
    [primary, secondary],
  );
  const glow = { "--glow": cssColor(withOpacity(primary, brightness === "dark" ? 0.7 : 0.75)) } as CSSProperties;
  return (
    <span className={`${styles.pill} ${styles[brightness]}`} style={glow} aria-hidden="true">
      {brightness === "light" && <GradientFill gradient={gradient} className={styles.layer} />}
      <span ref={gloss} className={`${styles.layer} ${styles.gloss}`} />
    </span>
  );
}
