/*
 * Draws a list of any length by placing only the cells near the view at computed positions. The
 * measured size, the header height and the source's count make up a layout, which is handed to a
 * `ListWindow` together with the source and the scroller. Scroll events go to the same window, and
 * the rows it publishes as `drawn` decide which cells exist. Items are read from the source while
 * rendering, with a skeleton for those it doesn't have yet. Pages that failed are offered for
 * another try by a button over the list.
 */
import { memo, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useNotifier, useOwned, useSelected } from "../../../toolkit/use-value.ts";
import { NSkeleton } from "../../shells/skeleton.tsx";
import { useTheme } from "../../use-theme.tsx";
import { type DriveFileList, ITEMS_PER_PAGE } from "./drive-file-list.ts";
import { above, contentHeight, type DrawnRows, type ListLayout, ListWindow } from "./list-window.ts";
import { NoItems } from "./no-items.tsx";
import type { ListLook, WindowedMode } from "./paged-list-view.tsx";
import { Refreshable } from "./refreshable.tsx";
import { NHeightReporter } from "./scroll-hints.tsx";
import { highestElement } from "./scroll-scale.ts";
import styles from "./windowed-rows.module.css";

/** The rows that can be seen, and a few more, of a list of any length. */
export function WindowedRows<T>(props: ListLook<T> & WindowedMode<T>) {
  const { source, itemExtent, itemBuilder, columns = 1, childAspectRatio = 1, padding = {}, header } = props;
  const { errorText, retryLabel, failedRangeLabel } = props;
  const { top: paddingTop = 0, bottom: paddingBottom = 0, sides = 0 } = padding;
  const gap = useTheme().tokens.spaceM;
  const { count, hasData, firstError } = useNotifier(source);
  // Data with a count of 0 is an empty list, while no data means that it is still loading or has
  // failed. `NoItems` is shown in both cases, and its `loading` and `error` tell them apart.
  const hasItems = hasData && count > 0;

  const scroller = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [headerHeight, setHeaderHeight] = useState(0);
  useLayoutEffect(() => {
    const element = scroller.current!;
    const measure = () => {
      const { clientWidth: width, clientHeight } = element;
      // `clientHeight` includes the padding, which isn't part of the view that rows are counted
      // for.
      const height = clientHeight - Number.parseFloat(getComputedStyle(element).paddingBottom);
      // While it is hidden, the list keeps its last size and so its place.
      if (height > 0) setSize((old) => (old.width === width && old.height === height ? old : { width, height }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  // The sides and the gaps between columns are taken off before dividing: a width of 400 with
  // sides of 20, a gap of 12 and 3 columns leaves 336, so 112 for each cell. With a ratio of 0.7 a
  // cell is 160 high and a row takes 172, its gap included. A single column uses `itemExtent` as
  // it is.
  const cellWidth = (size.width - 2 * sides - gap * (columns - 1)) / columns;
  const rowExtent = columns > 1 ? cellWidth / childAspectRatio + gap : itemExtent;
  const layout: ListLayout | null =
    hasItems && size.height > 0
      ? { count, columns, rowExtent, headerHeight, paddingTop, paddingBottom, viewport: size.height }
      : null;

  const list = useOwned(() => new ListWindow<T>());
  const drawn = useSelected(list, () => list.drawn);
  // Layout effects run in the order in which they are declared, so a new source is attached before
  // the layout is passed on. What `attach` returns serves React as the cleanup.
  useLayoutEffect(() => list.attach(source, scroller.current!), [list, source]);
  // Without dependencies, since `layout` is a new object in every render. Null is passed on too,
  // when there are no items or no size yet.
  useLayoutEffect(() => list.layOut(layout));
  useEffect(() => {
    const element = scroller.current!;
    const follow = () => list.follow();
    element.addEventListener("scroll", follow, { passive: true });
    return () => element.removeEventListener("scroll", follow);
  }, [list]);

  const [focused, setFocused] = useState<number | null>(null);
  const indexes = layout ? itemsToDraw(drawn, focused, columns, count) : [];
  // The element's height is capped at `highestElement`, so in a very long list a row's true
  // position can lie beyond it. Subtracting `drawn.shift` from each `top` brings the drawn cells
  // back into the element.
  return (
    <div className={styles.frame}>
      <Refreshable scroller={scroller} onRefresh={() => source.reload()}>
        <div
          className={layout ? styles.content : styles.fallback}
          style={{ height: layout ? Math.min(contentHeight(layout), highestElement) : undefined }}
        >
          <NHeightReporter onHeight={setHeaderHeight}>{header}</NHeightReporter>
          {layout && (
            <ul
              className={styles.items}
              onFocus={(event) => setFocused(indexOf(event.target))}
              onBlur={() => setFocused(null)}
            >
              {indexes.map((index) => (
                <Cell
                  key={index}
                  item={source.itemAt(index)}
                  index={index}
                  count={count}
                  itemBuilder={itemBuilder}
                  inGrid={columns > 1}
                  top={above(layout) + Math.floor(index / columns) * rowExtent - drawn.shift}
                  left={sides + (index % columns) * (cellWidth + gap)}
                  width={cellWidth}
                  height={columns > 1 ? rowExtent - gap : rowExtent}
                />
              ))}
            </ul>
          )}
          {!hasItems && (
            <NoItems
              look={props}
              loading={!hasData && firstError === null}
              error={firstError}
              onRetry={() => source.reload()}
            />
          )}
        </div>
      </Refreshable>
      <FailedRange source={source} rangeLabel={failedRangeLabel} errorText={errorText} retryLabel={retryLabel} />
    </div>
  );
}

function indexOf(element: Element): number {
  return Number(element.closest<HTMLElement>("[data-index]")?.dataset.index);
}

/** The item that has the focus is drawn wherever the list is scrolled to: the focus would be lost with it. */
function itemsToDraw({ first, last }: DrawnRows, focused: number | null, columns: number, count: number): number[] {
  // `last` is included and the final row may be short: rows 2 to 4 of 3 columns with 13 items give
  // the items 6 to 12.
  const start = first * columns;
  const end = Math.min((last + 1) * columns, count);
  const items = Array.from({ length: Math.max(end - start, 0) }, (_, i) => start + i);
  // A focused index that the list no longer reaches is dropped, and one already in the range isn't
  // added twice, which would repeat a key.
  if (focused === null || focused >= count || (focused >= start && focused < end)) return items;
  // Put before or after the range, the extra cell keeps the document in index order, which the Tab
  // key follows.
  return focused < start ? [focused, ...items] : [...items, focused];
}

interface CellProps<T> {
  readonly item: T | undefined;
  readonly index: number;
  readonly count: number;
  readonly itemBuilder: (item: T, index: number) => ReactNode;
  readonly inGrid: boolean;
  readonly top: number;
  readonly left: number;
  readonly width: number;
  readonly height: number;
}

/** A component of its own, so that a cell isn't drawn again when others come or go. */
const Cell = memo(function Cell({ item, index, count, itemBuilder, inGrid, ...place }: CellProps<unknown>) {
  // The memo compares props one by one, so an `itemBuilder` created anew in each render makes all
  // cells render again. Position and size are separate numbers for the same reason: an object
  // would differ every time. The ARIA attributes give the place in the whole list, as only some
  // items are in the document.
  return (
    <li data-index={index} aria-posinset={index + 1} aria-setsize={count} style={place}>
      {item === undefined ? <NSkeleton block={inGrid} /> : itemBuilder(item, index)}
    </li>
  );
}) as <T>(props: CellProps<T>) => ReactNode;

/** Tells of items around here that couldn't be read. Pressed, it tries again. */
function FailedRange<T>(props: {
  source: DriveFileList<T>;
  rangeLabel: ((first: number, last: number) => string | null) | null | undefined;
  errorText: (error: unknown) => string;
  retryLabel: string;
}) {
  const { source, rangeLabel, errorText, retryLabel } = props;
  // Finds the first failed page that the visible items touch. If a page had 50 items, the visible
  // items 40 to 120 would touch the pages 0 to 2.
  const page = useSelected(source.firstVisible, () => {
    const first = Math.floor(source.firstVisible.value / ITEMS_PER_PAGE);
    const last = Math.floor(source.lastVisible / ITEMS_PER_PAGE);
    for (let at = first; at <= last; at++) if (source.failureOf(at) !== null) return at;
    return null;
  });
  if (page === null) return null;
  // The range starts no earlier than the first visible item and ends with the list. Indexes count
  // from 0 and `last` is excluded, so only `first` needs the added 1 for the label. Without a
  // range label, the text of the error is used.
  const first = Math.max(page * ITEMS_PER_PAGE, source.firstVisible.value);
  const last = Math.min(source.count, (page + 1) * ITEMS_PER_PAGE);
  const label = rangeLabel?.(first + 1, last) ?? errorText(source.failureOf(page));
  return (
    <button type="button" className={styles.failed} onClick={() => source.retryPage(page)}>
      {label} · {retryLabel}
    </button>
  );
}
