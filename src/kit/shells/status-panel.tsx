import type { ReactNode } from "react";
import type { NMascotMood } from "../art/mascot-animation-state.ts";
import { NMascotImage } from "../art/mascot-image.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import type { Glyph } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import type { PressAction } from "../press.tsx";
import { useTheme } from "../use-theme.tsx";
import styles from "./status-panel.module.css";

/** Says why there is nothing to see here, and what can be done about it. It stands in the middle of its room. */
export function NStatusPanel(props: {
  /** The icon for skins that show no mascot. */
  icon?: Glyph | null;
  mood?: NMascotMood;
  title?: string | null;
  message?: ReactNode;
  /** An address or an error's own words. */
  detail?: string | null;
  primaryLabel?: string | null;
  onPrimary?: PressAction | null;
  secondaryLabel?: string | null;
  onSecondary?: PressAction | null;
}) {
  const { icon, mood = "curious", title, message, detail, primaryLabel, secondaryLabel } = props;
  const { tokens } = useTheme();
  return (
    <div className={styles.frame}>
      <div className={styles.panel}>
        {tokens.showMascot ? (
          <NMascotImage mood={mood} size={110} animate={false} />
        ) : (
          icon && <NIcon glyph={icon} size={48} />
        )}
        {title && <h2 className={styles.title}>{title}</h2>}
        {message && <p className={styles.message}>{message}</p>}
        {detail && <p className={styles.detail}>{detail}</p>}
        {primaryLabel && (
          <div className={styles.primary}>
            <NActionButton label={primaryLabel} filled size="compact" onPressed={props.onPrimary ?? null} />
          </div>
        )}
        {secondaryLabel && (
          <div className={styles.secondary}>
            <NActionButton label={secondaryLabel} textOnly size="compact" onPressed={props.onSecondary ?? null} />
          </div>
        )}
      </div>
    </div>
  );
}
