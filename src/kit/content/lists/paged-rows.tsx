import { type CSSProperties, useEffect, useRef } from "react";
import { useNotifier } from "../../../toolkit/use-value.ts";
import { useScroll } from "../../use-scroll.tsx";
import { NListFooter } from "./list-footer.tsx";
import { NoItems } from "./no-items.tsx";
import type { PagedListController } from "./paged-list-controller.ts";
import type { ListLook } from "./paged-list-view.tsx";
import styles from "./paged-rows.module.css";
import { Refreshable } from "./refreshable.tsx";

/** How many pixels from the end of the list the next page is asked for. */
const AHEAD = 300;

/**
 * So many rows are one block, which the browser skips as a whole: checking thousands of rows in each frame would
 * stutter.
 */
const BLOCK = 40;

/** The items of all pages so far. They stay in the document, and the browser skips what can't be seen. */
export function PagedRows<T>(props: ListLook<T> & { controller: PagedListController<T> }) {
  const { controller, itemBuilder, errorText, retryLabel, columns = 1, childAspectRatio, padding, header } = props;
  const { items, hasMore, isLoading, error } = useNotifier(controller);
  const scroller = useRef<HTMLDivElement>(null);

  const loadAhead = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement) => {
    // A hidden list has no height, and would ask for page after page.
    if (clientHeight > 0 && scrollHeight - clientHeight - scrollTop < AHEAD) void controller.loadMore();
  };
  useScroll(scroller, loadAhead);
  // Short pages are followed by more until the screen is full, also where one was empty.
  useEffect(() => loadAhead(scroller.current!));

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
            <div style={look}>
              {blocksOf(items, columns).map((block, i) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: pages are only ever added at the end.
                <ul key={i} className={`${styles.items} ${columns > 1 ? styles.grid : ""}`}>
                  {block.map((item, at) => (
                    // biome-ignore lint/suspicious/noArrayIndexKey: see above.
                    <li key={at}>{itemBuilder(item, i * BLOCK + at)}</li>
                  ))}
                </ul>
              ))}
            </div>
            {isLoading && <NListFooter busy />}
            {error !== null && (
              <NListFooter message={errorText(error)} retryLabel={retryLabel} onRetry={() => controller.retry()} />
            )}
          </>
        ) : (
          <NoItems
            look={props}
            // All items of the pages so far may have been deleted, while others follow.
            loading={hasMore && error === null}
            error={hasMore ? error : null}
            onRetry={() => controller.refresh()}
          />
        )}
      </div>
    </Refreshable>
  );
}

/** The items in blocks of `BLOCK`. A grid is a single block, since its rows wouldn't end with the blocks. */
function blocksOf<T>(items: readonly T[], columns: number): (readonly T[])[] {
  if (columns > 1) return [items];
  return Array.from({ length: Math.ceil(items.length / BLOCK) }, (_, i) => items.slice(i * BLOCK, (i + 1) * BLOCK));
}
