import { type Color, cssColor } from "../../../base/color.ts";
import { GradientFill } from "../../../theme/theme-provider.tsx";
import type { Glyph } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, runAction } from "../../press.tsx";
import { useTheme } from "../../use-theme.tsx";
import styles from "./toolbar-button.module.css";

/** An icon that is pressed: plain, a `boxed` switch or a `filled` circle. Its label is also its tooltip. */
export function NToolbarButton(props: {
  icon: Glyph;
  label: string;
  /** Without one the button is disabled. */
  onPressed?: PressAction | null;
  /** Of the icon, in the plain look. */
  color?: Color | undefined;
  boxed?: boolean;
  filled?: boolean;
  /** In the boxed look: it is switched on. */
  active?: boolean;
}) {
  const { icon, label, onPressed, color, boxed, filled, active = false } = props;
  const { actionGradient } = useTheme().tokens;
  const look = boxed ? "boxed" : filled ? "filled" : "plain";
  const accent = boxed && actionGradient ? { "--accent": cssColor(actionGradient.colors[0]!) } : {};
  return (
    <button
      type="button"
      className={`${styles.button} ${styles[look] ?? ""} ${active ? styles.active : ""}`}
      style={{ ...accent, color: look === "plain" && color !== undefined && onPressed ? cssColor(color) : undefined }}
      disabled={!onPressed}
      title={label}
      aria-label={label}
      aria-pressed={boxed ? active : undefined}
      onClick={onPressed ? () => runAction(onPressed) : undefined}
    >
      {look === "filled" && onPressed && actionGradient && (
        <GradientFill gradient={actionGradient} className={styles.fill} />
      )}
      <Ink />
      <NIcon glyph={icon} size={22} className={styles.icon} />
    </button>
  );
}
