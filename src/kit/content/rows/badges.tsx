/*
 * Draws small marks in the look of the skin: a pill with a text, and a number that can sit on
 * other content. Both read the theme's tokens at render, so a skin without an action gradient or
 * action shadows gets the plainer form.
 */
import type { ReactNode } from "react";
import { GradientFill } from "../../../theme/theme-provider.tsx";
import { fillBehindTexts } from "../../text-fill.ts";
import type { NTone } from "../../tone.ts";
import { useTheme } from "../../use-theme.tsx";
import styles from "./badges.module.css";
import tones from "./tones.module.css";

/** A short text in a tinted pill. */
export function NBadge({ text, tone }: { text: string; tone: NTone }) {
  const { actionGradient } = useTheme().tokens;
  return (
    <span className={`${styles.badge} ${tones[tone]} ${tone === "brand" ? styles.brand : ""}`}>
      {tone === "brand" && actionGradient && (
        <GradientFill gradient={fillBehindTexts(actionGradient)} className={styles.fill} />
      )}
      <span className={styles.text}>{text}</span>
    </span>
  );
}

/** A number over the upper corner of `children`, or alone without them. Shows nothing for 0. */
export function NCountBadge({ count, children }: { count: number; children?: ReactNode }) {
  const { actionShadows } = useTheme().tokens;
  const glow = actionShadows.length > 0 ? styles.glow : "";
  // False for 0 and below, which React renders as nothing; 99 is written out, 100 becomes "99+".
  const badge = count > 0 && <span className={`${styles.count} ${glow}`}>{count > 99 ? "99+" : count}</span>;
  if (!children) return badge;
  return (
    <span className={styles.counted}>
      {children}
      {badge}
    </span>
  );
}
