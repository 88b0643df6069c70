import type { ReactNode } from "react";
import { Ink } from "../../ink.tsx";
import { type PressAction, usePress } from "../../press.tsx";
import { useTheme } from "../../use-theme.tsx";
import styles from "./surface-card.module.css";

/** A rounded card of the skin around any content. With `onTap` it can be pressed. */
export function NSurfaceCard(props: {
  children: ReactNode;
  onTap?: PressAction | null;
  /** In pixels, on every side. */
  padding?: number;
}) {
  const { children, onTap, padding } = props;
  const press = usePress({ onTap });
  return (
    <div {...press} className={styles.card} style={{ padding }}>
      {onTap && <Ink />}
      {children}
    </div>
  );
}

/** A frame that shows the brand's colours around its content. */
export function NHeaderPanel(props: { children: ReactNode; radius: number; rim: number }) {
  const { children, radius, rim } = props;
  const { family } = useTheme();
  return (
    <div className={`${styles.panel} ${styles[family] ?? ""}`} style={{ padding: rim, borderRadius: radius }}>
      <div className={styles.inside} style={{ borderRadius: radius - rim }}>
        {children}
      </div>
    </div>
  );
}
