import { type CSSProperties, useEffect, useLayoutEffect, useRef } from "react";
import { useNotifier } from "../../toolkit/use-value.ts";
import type { Glyph } from "../icon.tsx";
import { NLoadStateView } from "../shells/load-state-view.tsx";
import { NListFooter } from "./list-footer.tsx";
import type { PagedListController } from "./paged-list-controller.ts";
import type { ListLook } from "./paged-list-view.tsx";
import styles from "./paged-rows.module.css";
import { Refreshable } from "./refreshable.tsx";

export const cloudOff: Glyph = 0xe08d;

/** How much of the list may still be below when the next page is asked for. */
const AHEAD = 300;

/** The items of all pages so far. They stay in the document, and the browser skips what can't be seen. */
export function PagedRows<T>(props: ListLook<T> & { controller: PagedListController<T> }) {
  const { controller, itemBuilder, errorText, retryLabel, columns = 1, childAspectRatio, padding, header } = props;
  const { items, hasLoaded, isLoading, error } = useNotifier(controller);
  const scroller = useRef<HTMLDivElement>(null);

  const loadAhead = useRef(() => {
    const { scrollTop, scrollHeight, clientHeight } = scroller.current!;
    // Hidden, it has no height, and would ask for page after page.
    if (clientHeight > 0 && scrollHeight - clientHeight - scrollTop < AHEAD) void latest.current.loadMore();
  });
  const latest = useRef(controller);
  useLayoutEffect(() => {
    latest.current = controller;
  });
  // After every change: short pages are followed by more until the screen is full.
  useEffect(() => loadAhead.current());
  useEffect(() => {
    const element = scroller.current!;
    const check = loadAhead.current;
    element.addEventListener("scroll", check, { passive: true });
    const observer = new ResizeObserver(check);
    observer.observe(element);
    return () => {
      element.removeEventListener("scroll", check);
      observer.disconnect();
    };
  }, []);

  const look = {
    padding: `${padding?.top ?? 0}px ${padding?.sides ?? 0}px ${padding?.bottom ?? 0}px`,
    "--columns": columns,
    "--ratio": childAspectRatio,
  } as CSSProperties;
  return (
    <Refreshable scroller={scroller} onRefresh={() => controller.refresh()}>
      <div className={styles.list}>
        {header}
        {items.length > 0 ? (
          <>
            <ul className={`${styles.items} ${columns > 1 ? styles.grid : ""}`} style={look}>
              {items.map((item, i) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: pages are only ever added at the end.
                <li key={i}>{itemBuilder(item, i)}</li>
              ))}
            </ul>
            {isLoading && <NListFooter busy />}
            {error !== null && (
              <NListFooter message={errorText(error)} retryLabel={retryLabel} onRetry={() => void controller.retry()} />
            )}
          </>
        ) : (
          <div className={styles.filler}>
            <NLoadStateView
              loading={isLoading && !hasLoaded}
              error={hasLoaded || error === null ? null : errorText(error)}
              errorIcon={cloudOff}
              retryHint={retryLabel}
              onRetry={() => void controller.refresh()}
              empty
              emptyIcon={props.emptyIcon}
              emptyText={props.emptyText}
              builder={() => null}
            />
          </div>
        )}
      </div>
    </Refreshable>
  );
}
