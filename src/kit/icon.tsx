import { type Color, cssColor } from "../base/color.ts";
import type { Glyph } from "./glyphs.ts";
import styles from "./icon.module.css";
import "./kit.css";

/** A line icon in the colour and size of the text around it, unless it gets its own. */
export function NIcon(props: { glyph: Glyph; size?: number; color?: Color; className?: string }) {
  const { glyph, size, color, className } = props;
  return (
    <span
      className={`${styles.icon} ${className ?? ""}`}
      style={{ fontSize: size, color: color === undefined ? undefined : cssColor(color) }}
      aria-hidden="true"
    >
      {String.fromCodePoint(glyph)}
    </span>
  );
}
