import { type CSSProperties, type ReactNode, useRef } from "react";
import { cssColor, withOpacity } from "../../base/color.ts";
import { useTheme } from "../use-theme.tsx";
import { useBoundedMotion } from "./ambient-motion.tsx";
import styles from "./breathing-logo-tile.module.css";

/** The brand's mark over a glow that breathes a few times. */
export function NBreathingLogoTile({ children }: { children: ReactNode }) {
  const element = useRef<HTMLSpanElement>(null);
  const { primary, secondary } = useTheme().colors;
  // The deep breath lies over the shallow one and fades in: opacity costs no painting.
  useBoundedMotion(element, {
    keyframes: { opacity: [0, 1] },
    periodMs: 2000,
    budgetMs: 8000,
    reverse: true,
    easing: "cubic-bezier(0.42, 0, 0.58, 1)",
    pseudoElement: "::after",
  });
  const colors = {
    "--shallow": cssColor(withOpacity(primary, 0.6)),
    "--deep": cssColor(withOpacity(secondary, 0.7)),
  } as CSSProperties;
  return (
    <span ref={element} className={styles.tile} style={colors}>
      {children}
    </span>
  );
}
