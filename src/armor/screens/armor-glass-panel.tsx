/*
 * Draws the card from the theme's tokens: shadow, corner radius and backdrop saturation come from
 * the skin, the contents from the caller. The title doubles as the accessible name of the section,
 * and className lands on the inner body, not on the outer section.
 */
import type { ReactNode } from "react";
import { NSkinShadowBox } from "../../kit/art/skin-shadow-box.tsx";
import { skinTokensOf } from "../../theme/app-theme.ts";
import { backdropFilter } from "../../theme/theme-css.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import styles from "./armor-glass-panel.module.css";

/** The card on which nearly everything of the armor's page stands. Without a title it has no header at all. */
export function ArmorGlassPanel(props: {
  title?: string;
  /**
   * Shown only inside the header, like trailing, so both are dropped silently when title is
   * undefined.
   */
  subtitle?: string;
  trailing?: ReactNode;
  className?: string;
  children: ReactNode;
}) {
  const { title, subtitle, trailing, className, children } = props;
  const skin = skinTokensOf(useUiContext());
  return (
    <NSkinShadowBox shadow={skin.cardShadow} radius={skin.radiusCard}>
      <section
        className={styles.panel}
        style={{ backdropFilter: backdropFilter(0, skin.saturation) }}
        aria-label={title}
      >
        {title !== undefined && (
          <header className={styles.header}>
            <h2>{title}</h2>
            <span className={styles.subtitle}>{subtitle}</span>
            {trailing}
          </header>
        )}
        <div className={`${styles.body} ${className ?? ""}`}>{children}</div>
      </section>
    </NSkinShadowBox>
  );
}
