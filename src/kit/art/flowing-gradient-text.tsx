/*
 * Fills the letters' line with a gradient whose background position moves by two tile widths'
 * worth of percent in each period.
 */
import { type CSSProperties, useRef } from "react";
import { type Color, cssColor } from "../../base/color.ts";
import { useBoundedMotion } from "./ambient-motion.tsx";
import styles from "./flowing-gradient-text.module.css";

/** One line of text through which the brand's colours flow twice. */
export function NFlowingGradientText(props: { text: string; colors: readonly Color[]; style?: CSSProperties }) {
  const { text, colors, style } = props;
  const element = useRef<HTMLSpanElement>(null);
  useBoundedMotion(element, {
    keyframes: { backgroundPositionX: ["0%", "-200%"] },
    periodMs: 6000,
    budgetMs: 12_000,
  });
  const [first, last] = [colors[0]!, colors.at(-1)!];
  // Three colours give index 1, four give index 2; with fewer the first colour serves again. The
  // list must not be empty.
  const middle = colors.length >= 3 ? colors[Math.floor(colors.length / 2)]! : first;
  // The gradient ends in the colour it begins with, so repeated copies meet without a visible
  // edge.
  const [a, b, c] = [first, middle, last].map(cssColor);
  return (
    <span
      ref={element}
      className={styles.text}
      style={{ ...style, backgroundImage: `linear-gradient(to right, ${a}, ${b} 20%, ${c} 50%, ${b} 80%, ${a})` }}
    >
      {text}
    </span>
  );
}
