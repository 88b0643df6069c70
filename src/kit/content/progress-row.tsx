/*
 * Fills an `NListTile` for one task: title and subtitle go straight to the tile, while caption,
 * bar and bar text travel together in its `extras`. The title also serves as the label of the bar.
 */
import type { ReactNode } from "react";
import { useTheme } from "../use-theme.tsx";
import { NListTile } from "./list-tile.tsx";
import { NProgressBar } from "./progress-bar.tsx";
import styles from "./progress-row.module.css";

/** A row that shows how far a task has come. */
export function NProgressRow(props: {
  title: string;
  subtitle?: string | null;
  /** A line in the accent colour. */
  caption?: string | null;
  /**
   * Null and undefined both leave the bar out, while 0 still draws one.
   */
  progress?: number | null;
  /**
   * Stands beside the bar, so without `progress` it isn't shown either.
   */
  progressText?: string | null;
  trailing?: ReactNode;
}) {
  const { title, subtitle, caption, progress, progressText, trailing } = props;
  return (
    <NListTile
      title={title}
      subtitle={subtitle}
      subtitleMaxLines={2}
      extras={
        <>
          {caption && <div className={styles.caption}>{caption}</div>}
          {progress !== null && progress !== undefined && (
            <div className={styles.progress}>
              <NProgressBar value={progress} label={title} />
              {progressText && <span>{progressText}</span>}
            </div>
          )}
        </>
      }
      trailing={trailing}
      trailingGap={useTheme().tokens.spaceM}
    />
  );
}
