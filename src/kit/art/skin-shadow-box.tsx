import type { ReactNode } from "react";
import { type BoxShadow, cssShadows } from "../../theme/box-shadow.ts";
import type { NSkinShadow } from "../../theme/skins/css-values.ts";
import { cssInsetEdges } from "./skin-shadow.ts";
import styles from "./skin-shadow-box.module.css";

/** The shadows of a skin around a rounded box. */
export function NShadowPaint(props: { shadows: readonly BoxShadow[]; radius: number; children: ReactNode }) {
  const { shadows, radius, children } = props;
  if (shadows.length === 0) return children;
  return <div style={{ borderRadius: radius, boxShadow: cssShadows(shadows) }}>{children}</div>;
}

/** Everything that a skin's shadow value says: the shadows around the box, and the lit edges inside of it. */
export function NSkinShadowBox(props: { shadow: NSkinShadow; radius: number; children: ReactNode }) {
  const { shadow, radius, children } = props;
  const edges = cssInsetEdges(shadow);
  return (
    <NShadowPaint shadows={shadow.shadows} radius={radius}>
      {edges === "none" ? (
        children
      ) : (
        <div className={styles.box}>
          {children}
          <div className={styles.edges} style={{ borderRadius: radius, boxShadow: edges }} />
        </div>
      )}
    </NShadowPaint>
  );
}
