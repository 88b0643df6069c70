import type { ReactNode } from "react";
import { CircularProgress } from "../content/controls/circular-progress.tsx";
import type { Glyph } from "../glyphs.ts";
import { Ink } from "../ink.tsx";
import { type PressAction, usePress } from "../press.tsx";
import styles from "./load-state-view.module.css";
import { NStatusPanel } from "./status-panel.tsx";

/** Shows the loaded content with `builder`, or that it is loading, has failed or is empty. */
export function NLoadStateView(props: {
  loading: boolean;
  error?: string | null;
  errorIcon: Glyph;
  /** Stands below the error as what can be pressed, such as "Tap to retry". */
  retryHint?: string | null;
  /** Runs when the error is pressed. */
  onRetry?: PressAction | null;
  empty: boolean;
  emptyIcon: Glyph;
  emptyText: string;
  /** Leaves room around the progress indicator. */
  padded?: boolean;
  builder: () => ReactNode;
}) {
  const { loading, error, errorIcon, retryHint, onRetry, empty, emptyIcon, emptyText, padded, builder } = props;
  const press = usePress({ onTap: onRetry });
  if (loading) {
    return (
      <div className={`${styles.loading} ${padded ? styles.padded : ""}`} aria-busy="true">
        <CircularProgress size={36} strokeWidth={4} />
      </div>
    );
  }
  if (error && onRetry) {
    return (
      <div {...press} className={styles.retry}>
        <Ink />
        <NStatusPanel
          icon={errorIcon}
          message={
            <>
              {error}
              {retryHint && <span className={styles.hint}>{retryHint}</span>}
            </>
          }
        />
      </div>
    );
  }
  if (error) return <NStatusPanel icon={errorIcon} message={error} />;
  if (empty) return <NStatusPanel icon={emptyIcon} message={emptyText} />;
  return builder();
}
