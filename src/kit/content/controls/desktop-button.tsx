/*
 * Renders a button whose colours are picked by `kind`, mostly from the skin's tokens, and handed
 * to the stylesheet as custom properties. The primary kind also gets a gradient layer and, while
 * it can be pressed, a sheen overlay. Presses go through `runAction`; with a null `onPressed` the
 * button is disabled and has no click handler.
 */
import type { CSSProperties } from "react";
import { black, cssColor, white } from "../../../base/color.ts";
import { skinTokensOf } from "../../../theme/app-theme.ts";
import { GradientFill } from "../../../theme/theme-provider.tsx";
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { armorPaletteOf } from "../../armor-palette.ts";
import { NSheenOverlay } from "../../art/sheen-overlay.tsx";
import type { Glyph } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { type PressAction, runAction } from "../../press.tsx";
import styles from "./desktop-button.module.css";

export type NDesktopButtonKind = "primary" | "secondary" | "text" | "danger" | "warning";

/** The small button of dense panels, in the colours of the skin. */
export function NDesktopButton(props: {
  label: string;
  /** Null disables the button. */
  onPressed: PressAction | null;
  kind: NDesktopButtonKind;
  compact?: boolean;
  icon?: Glyph | null;
}) {
  const { label, onPressed, kind, compact = false, icon } = props;
  const context = useUiContext();
  const skin = skinTokensOf(context);
  // The text colour is looked up by `kind`, so a new kind needs an entry here as well as a class
  // in the stylesheet. Fill and border single out one kind each: "warning" in a dark skin gets
  // black text on orange with the ordinary glass border, while "danger" gets its own colour for
  // text and border. The cast is there because `CSSProperties` doesn't know custom properties.
  const colors = {
    "--text": cssColor(
      {
        primary: skin.onAccent,
        secondary: skin.text,
        text: skin.accentText,
        danger: skin.danger,
        warning: skin.isDark ? black : white,
      }[kind],
    ),
    "--fill": cssColor(kind === "warning" ? armorPaletteOf(context).orange : skin.segmentBackground),
    "--border": cssColor(kind === "danger" ? skin.danger : skin.glassBorder),
    "--hover": cssColor(skin.hover),
    "--glow": cssColor(skin.glow),
    borderRadius: skin.radiusButton,
  } as CSSProperties;
  return (
    <button
      type="button"
      className={`${styles.button} ${styles[kind]} ${compact ? styles.compact : ""}`}
      style={colors}
      disabled={onPressed === null}
      onClick={onPressed ? () => runAction(onPressed) : undefined}
    >
      {kind === "primary" && <GradientFill gradient={skin.accentGradient} className={styles.fill} />}
      {icon && <NIcon glyph={icon} size={compact ? 13 : 14} className={styles.icon} />}
      <span className={styles.label}>{label}</span>
      {kind === "primary" && onPressed && <NSheenOverlay skin={skin} />}
    </button>
  );
}
