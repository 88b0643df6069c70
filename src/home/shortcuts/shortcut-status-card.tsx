/*
 * Draws the card that tells the state of a tile's page, and turns download tasks into what the
 * card and the tile show. The object from statusOfDownloads is spread into the props of
 * ShortcutStatusCard, while downloadsProgress gives one fraction for the tile itself. Both work on
 * the tasks handed in, and nothing is kept between calls.
 */
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import type { DownloadTaskView } from "../../downloads/download-task.ts";
import { FileName } from "../../kit/content/rows/file-name.tsx";
import styles from "./shortcut-status-card.module.css";

export interface StatusCardRow {
  /** Mostly the name of a file. */
  readonly label: string;
  readonly detail?: string | null;
  /** Drawn from 0 to 1. */
  readonly progress?: number | null;
}

/** Tells more about the page behind a tile while the mouse is over that. */
export function ShortcutStatusCard(props: {
  heading: string;
  subtitle?: string | null;
  rows: readonly StatusCardRow[];
  footer?: string | null;
  footerAction?: string | null;
}) {
  const { heading, subtitle, rows, footer, footerAction } = props;
  return (
    <div className={styles.card}>
      <b className={styles.heading}>{heading}</b>
      {subtitle && <span className={styles.detail}>{subtitle}</span>}
      {rows.map(({ label, detail, progress }, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two rows may say the same.
        <div key={i} className={styles.row}>
          <span className={styles.label}>
            <FileName name={label} />
          </span>
          {detail && <span className={styles.detail}>{detail}</span>}
          {typeof progress === "number" && (
            <span className={styles.track}>
              <span style={{ width: `${100 * Math.min(Math.max(progress, 0), 1)}%` }} />
            </span>
          )}
        </div>
      ))}
      {(footer || footerAction) && (
        <div className={styles.footer}>
          <span className={styles.label}>{footer}</span>
          <b>{footerAction}</b>
        </div>
      )}
    </div>
  );
}

const MAX_ROWS = 3;

/**
 * Of 5 tasks the first 3 become rows and the footer says 2 more; with 3 or fewer there is no
 * footer. A total that is null or 0 gives neither percentage nor bar, which also avoids dividing
 * by zero. Percentages round down, so 999 of 1000 reads 99%.
 */
export function statusOfDownloads(texts: NimbrelPagesLocalizations, tasks: readonly DownloadTaskView[]) {
  const more = tasks.length - MAX_ROWS;
  return {
    rows: tasks.slice(0, MAX_ROWS).map(
      ({ filePath, received, total }): StatusCardRow => ({
        label: filePath.slice(filePath.lastIndexOf("/") + 1),
        detail: total ? `${Math.floor((100 * received) / total)}%` : null,
        progress: total ? received / total : null,
      }),
    ),
    footer: more > 0 ? texts.pick(`还有 ${more} 个`, `還有 ${more} 個`, `${more} more`) : null,
  };
}

/** How much of all the downloads has arrived, from 0 to 1; null while no size is known. */
export function downloadsProgress(tasks: readonly DownloadTaskView[]): number | null {
  // Tasks without a size are left out of both sums, or their received part would push the fraction
  // up. Summing before dividing weighs by size: 50 of 100 and 0 of 300 give 50 / 400 = 0.125, not
  // the mean of 0.25.
  const sized = tasks.filter(({ total }) => total);
  const sum = (part: (task: DownloadTaskView) => number) => sized.reduce((all, task) => all + part(task), 0);
  return sized.length === 0 ? null : sum(({ received }) => received) / sum(({ total }) => total!);
}
