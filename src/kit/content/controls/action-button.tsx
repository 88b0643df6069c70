import type { CSSProperties } from "react";
import { cssColor, white } from "../../../base/color.ts";
import type { LinearGradient } from "../../../base/gradient.ts";
import { type BoxShadow, cssShadows } from "../../../theme/box-shadow.ts";
import { GradientFill } from "../../../theme/theme-provider.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, useBusyPress } from "../../press.tsx";
import { fillBehindTexts } from "../../text-fill.ts";
import { useTheme } from "../../use-theme.tsx";
import styles from "./action-button.module.css";
import { CircularProgress } from "./circular-progress.tsx";

/** `block` takes the whole width, `compact` only what its text needs. */
export type NButtonSize = "block" | "compact";

/**
 * The kit's button: outlined, unless it is `filled` or `textOnly`.
 *
 * While the promise that `onPressed` returns is on its way the button is busy and takes no further press.
 */
export function NActionButton(props: {
  label: string;
  /** Null disables the button. */
  onPressed: PressAction | null;
  filled?: boolean;
  busy?: boolean;
  size?: NButtonSize;
  textOnly?: boolean;
  danger?: boolean;
  /** Fills the `filled` form; by default the theme's gradient for actions, except where there is `danger`. */
  gradient?: LinearGradient | null;
  shadows?: readonly BoxShadow[];
  /** Digits of equal width, for labels that count. */
  tabularFigures?: boolean;
  /** A second, lighter text after the label. */
  trailingText?: string | null;
  /** Named differently to people who can't see it. */
  semanticLabel?: string;
}) {
  const { label, onPressed, filled = false, textOnly = false, danger = false, size = "block" } = props;
  const { tokens } = useTheme();
  const [running, press] = useBusyPress(onPressed, label);
  const busy = running || props.busy === true;

  const gradient = props.gradient ?? (danger ? null : tokens.actionGradient);
  const hasGradient = filled && !textOnly && gradient !== null && (busy || onPressed !== null);
  const form = hasGradient ? "gradient" : textOnly ? "text" : filled ? "filled" : "outlined";
  const shadows = props.shadows ?? (props.gradient ? [] : tokens.actionShadows);
  return (
    <button
      type="button"
      className={[
        styles.button,
        styles[form],
        styles[size],
        danger && styles.danger,
        busy && styles.busy,
        tokens.surfaceStyle === "glass" && styles.glass,
        props.tabularFigures && styles.tabular,
      ]
        .filter(Boolean)
        .join(" ")}
      style={hasGradient ? gradientStyle(gradient, shadows) : undefined}
      // A busy button keeps the focus, which a disabled one would lose.
      disabled={onPressed === null && !busy}
      aria-disabled={busy || undefined}
      aria-busy={busy || undefined}
      aria-label={props.semanticLabel}
      onClick={() => !busy && press()}
    >
      {hasGradient && <GradientFill gradient={fillBehindTexts(gradient)} className={styles.fill} />}
      {!busy && <Ink />}
      <span className={styles.label}>
        {label}
        {props.trailingText && "  "}
        {props.trailingText && <span className={styles.trailing}>{props.trailingText}</span>}
      </span>
      {busy && (
        <span className={styles.progress}>
          <CircularProgress size={20} strokeWidth={2} />
        </span>
      )}
    </button>
  );
}

/** Pressed, the button sinks towards its shadow. */
function gradientStyle({ texts = white }: LinearGradient, shadows: readonly BoxShadow[]): CSSProperties {
  const sunk = shadows.map((shadow) => ({ ...shadow, x: shadow.x * 0.4, y: shadow.y * 0.4, blur: shadow.blur * 0.4 }));
  const values = { "--shadows": cssShadows(shadows), "--pressed-shadows": cssShadows(sunk) };
  return { ...values, "--texts": cssColor(texts) } as CSSProperties;
}
