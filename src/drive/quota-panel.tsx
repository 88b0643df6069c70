/*
 * Draws a titled box with the used and allowed amounts as ready-made texts and a bar for their
 * ratio. The raw byte counts set the bar's width and, through the quota level, the colours.
 */
import type { CSSProperties } from "react";
import { cssColor, withOpacity } from "../base/color.ts";
import { useTheme } from "../kit/use-theme.tsx";
import { quotaLevelOf } from "./quota.ts";
import styles from "./quota-panel.module.css";

/** How full the drive is, in a few lines beside something else. */
export function NQuotaPanel(props: {
  title: string;
  /** In bytes. */
  used: number;
  limit: number;
  usedText: string;
  limitText: string;
}) {
  const { title, used, limit, usedText, limitText } = props;
  const { colors, tokens } = useTheme();
  const level = quotaLevelOf(used, limit);
  // With 95 of 100 bytes used, the ratio 0.95 gives "nearFull" and the warning colour; from 100 on
  // it is "full" and the error colour. Null means no alarm, and then the section gets no inline
  // style.
  const alarm = level === "full" ? colors.error : level === "nearFull" ? tokens.warning : null;
  const look = alarm !== null && {
    "--value": cssColor(alarm),
    "--border": cssColor(withOpacity(alarm, 0.6)),
  };
  // Even the first small file makes a visible part.
  const share = used > 0 ? Math.max(Math.min(used / Math.max(limit, 1), 1), 0.015) : 0;
  return (
    <section className={styles.panel} style={(look || undefined) as CSSProperties} aria-label={title}>
      <div className={styles.title}>{title}</div>
      <div className={styles.line}>
        <span className={styles.value}>{usedText}</span>
        <span className={styles.limit}>{limitText}</span>
      </div>
      <div className={styles.track} aria-hidden="true">
        <div style={{ width: `${share * 100}%` }} />
      </div>
    </section>
  );
}
