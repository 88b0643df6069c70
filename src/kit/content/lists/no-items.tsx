import { glyphs } from "../../glyphs.ts";
import { NLoadStateView } from "../../shells/load-state-view.tsx";
import styles from "./no-items.module.css";
import type { ListLook } from "./paged-list-view.tsx";

/** Fills a list without items: they are loading, couldn't be loaded, or there are none. */
export function NoItems<T>(props: {
  look: ListLook<T>;
  loading: boolean;
  /** Why there are no items; null when nothing has failed. */
  error: unknown;
  onRetry: () => Promise<void>;
}) {
  const { look, loading, error, onRetry } = props;
  return (
    <div className={styles.place}>
      <NLoadStateView
        loading={loading}
        error={error === null ? null : look.errorText(error)}
        errorIcon={glyphs.cloudOff}
        retryHint={look.retryLabel}
        onRetry={onRetry}
        empty
        emptyIcon={look.emptyIcon}
        emptyText={look.emptyText}
        builder={() => null}
      />
    </div>
  );
}
