import type { ReactNode } from "react";
import { useTheme } from "../../use-theme.tsx";
import { NListTile } from "./list-tile.tsx";
import { NProgressBar } from "./progress-bar.tsx";
import styles from "./progress-row.module.css";

/** A row that shows how far a task has come. */
export function NProgressRow(props: {
  /** What the task is about. */
  leading?: ReactNode;
  title: string;
  subtitle?: string | null;
  /** How the task stands: in the accent colour while it runs. */
  caption?: string | null;
  captionTone?: "accent" | "muted" | "danger";
  progress?: number | null;
  progressText?: string | null;
  trailing?: ReactNode;
}) {
  const { leading, title, subtitle, caption, captionTone = "accent", progress, progressText, trailing } = props;
  return (
    <NListTile
      leading={leading}
      title={title}
      subtitle={subtitle}
      subtitleMaxLines={2}
      extras={
        <>
          {caption && <div className={`${styles.caption} ${styles[captionTone] ?? ""}`}>{caption}</div>}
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
