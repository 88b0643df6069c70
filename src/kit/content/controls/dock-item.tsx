/*
 * Draws an icon over a label and lets two animated values of its `item` drive the styles through
 * refs: `selection` sets a custom property on the tile, and `pulse` transforms the icon alone.
 * Presses are handled by what `usePress` spreads onto the tile, and `aria-current` marks the
 * selected item.
 */
import { type CSSProperties, useRef } from "react";
import { cssColor } from "../../../base/color.ts";
import { reducedMotion } from "../../../theme/motion.ts";
import { useMotion } from "../../../toolkit/use-animation.tsx";
import type { Glyph } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { type PressAction, usePress } from "../../press.tsx";
import { useTheme } from "../../use-theme.tsx";
import styles from "./dock-item.module.css";
import { type NIndicatorItem, pulseOf } from "./tab-strip-state.ts";

/** An icon over its name, in a strip whose indicator lies behind it. */
export function NDockItem(props: { icon: Glyph; label: string; item: NIndicatorItem; onTap: PressAction }) {
  const { icon, label, item, onTap } = props;
  const { brightness, colors } = useTheme();
  const tile = useRef<HTMLDivElement>(null);
  // Halfway through a change of selection, 0.5 becomes "50%".
  useMotion(tile, item.selection, (selection) => ({ "--selection": `${selection * 100}%` }));
  const glyph = useRef<HTMLSpanElement>(null);
  // At a progress of 0.4 `pulseOf` gives 1, so the icon is turned by -0.105 rad and scaled to
  // 1.28; at 0 and at 1 it is upright and at its own size. Reduced motion is asked for at each
  // step and makes the beat 0, which keeps the icon still.
  useMotion(glyph, item.pulse, (progress) => {
    const beat = reducedMotion() ? 0 : pulseOf(progress);
    return { transform: `rotate(${-0.105 * beat}rad) scale(${1 + 0.28 * beat})` };
  });
  const active = brightness === "dark" ? colors.primary : colors.onPrimary;
  return (
    <div
      {...usePress({ onTap })}
      ref={tile}
      className={styles.item}
      style={{ "--active": cssColor(active) } as CSSProperties}
      aria-current={item.selected || undefined}
    >
      <span className={styles.icon}>
        <span ref={glyph}>
          <NIcon glyph={icon} size={22} />
        </span>
      </span>
      <span className={styles.label}>{label}</span>
    </div>
  );
}
