/*
 * Draws one panel from top to bottom: a picture in a glowing halo, a title, a message, short
 * badges and a filled button. The theme chooses between a still mascot and a shield icon, and
 * colours the halo together with the brand palette. It keeps no state: the texts and the action
 * come from the caller.
 */
import { cssColor, withOpacity } from "../../base/color.ts";
import { currentPalette } from "../../brand/brand-palette.ts";
import { NMascotImage } from "../art/mascot-image.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NBadge } from "../content/rows/badges.tsx";
import { glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import type { PressAction } from "../press.tsx";
import { useTheme } from "../use-theme.tsx";
import styles from "./notice-panel.module.css";

/** Explains a mode of the app while there is nothing in it yet. */
export function NNoticePanel(props: {
  title: string;
  message: string;
  /** A few words each. */
  points: readonly string[];
  actionLabel: string;
  onAction: PressAction;
}) {
  const { title, message, points, actionLabel, onAction } = props;
  const { colors, tokens } = useTheme();
  const { onDark } = currentPalette.value;
  // Set inline, as these colours are known only at run time: `onDark` at 10 % in the middle passes
  // into `secondary` at 28 % at the nearest side.
  const halo = {
    background: `radial-gradient(closest-side, ${cssColor(withOpacity(onDark, 0.1))}, ${cssColor(withOpacity(colors.secondary, 0.28))})`,
    borderColor: cssColor(withOpacity(colors.tertiary, 0.45)),
    boxShadow: `0 0 42.6px ${cssColor(withOpacity(colors.secondary, 0.45))}`,
  };
  // Each point is its own React key, so two equal points would clash.
  return (
    <div className={styles.scroller}>
      <div className={styles.panel}>
        <div className={styles.halo} style={halo} aria-hidden="true">
          {tokens.showMascot ? (
            <NMascotImage mood="normal" size={97.68} animate={false} />
          ) : (
            <NIcon glyph={glyphs.shield} size={59.2} />
          )}
        </div>
        <h2 className={styles.title}>{title}</h2>
        <p className={styles.message}>{message}</p>
        <div className={styles.points}>
          {points.map((point) => (
            <NBadge key={point} text={point} tone="brand" />
          ))}
        </div>
        <NActionButton label={actionLabel} filled onPressed={onAction} />
      </div>
    </div>
  );
}
