import { memo, type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { NFastScroller } from "../../kit/content/lists/fast-scroller.tsx";
import { Refreshable } from "../../kit/content/lists/refreshable.tsx";
import { highestElement } from "../../kit/content/lists/scroll-scale.ts";
import { useTheme } from "../../kit/use-theme.tsx";
import type { PictureSize } from "../../toolkit/picture-cache.ts";
import { useOwned, useSelected, useValue } from "../../toolkit/use-value.ts";
import styles from "./photos-grid.module.css";
import { PhotoGridLayout } from "./photos-layout.ts";
import { type DrawnPhotoRows, PhotoGridWindow } from "./photos-window.ts";

export interface PhotoSection {
  readonly count: number;
  readonly title: string;
}

interface PhotoGridProps {
  /** At least one. */
  readonly sections: readonly PhotoSection[];
  /** Gives a photo for a square of this size. The same function until something changes. */
  readonly itemBuilder: (section: number, index: number, size: number) => ReactNode;
  /** Called with the last photo of each section that somebody looks at. */
  readonly onSeen: (last: readonly { readonly section: number; readonly index: number }[]) => void;
  readonly onRefresh: () => Promise<void>;
  readonly semanticLabel: string;
}

/**
 * Squares in sections of any number and length, of which only what can be seen is there. The heading of a section
 * stays at the top for as long as it lasts, and a thumb leads to any place.
 */
export function DrivePhotoGrid({ sections, itemBuilder, onSeen, onRefresh, semanticLabel }: PhotoGridProps) {
  const { spaceXs, spaceL, spaceXl } = useTheme().tokens;
  const scroller = useRef<HTMLDivElement>(null);
  const size = useLastingSize(scroller);
  const layout = useMemo(() => {
    const measures = { width: size.width, gap: spaceXs / 2, headerExtent: spaceXl + spaceL };
    return new PhotoGridLayout(
      measures,
      sections.map(({ count }) => count),
      sections.map(({ title }) => title),
    );
  }, [sections, size.width, spaceXs, spaceL, spaceXl]);

  const view = useOwned(() => new PhotoGridWindow());
  const drawn = useSelected(view, () => view.drawn);
  useLayoutEffect(() => {
    if (size.height > 0) view.layOut(scroller.current!, layout, size.height);
  }, [view, layout, size.height]);
  useEffect(() => {
    const element = scroller.current!;
    const follow = () => view.follow();
    element.addEventListener("scroll", follow, { passive: true });
    return () => element.removeEventListener("scroll", follow);
  }, [view]);
  const seen = useValue(view.seen);
  useEffect(() => {
    onSeen(
      sectionsIn(layout, seen).flatMap(({ section, last }) => {
        const index = Math.min(layout.firstIndexOf(last) + layout.columns, sections[section]!.count) - 1;
        return index < 0 ? [] : [{ section, index }];
      }),
    );
  }, [layout, seen, sections, onSeen]);

  const [focusedRow, setFocusedRow] = useState<number | null>(null);
  const titleAt = (row: number) => sections[layout.sectionOfRow(row)]!.title;
  return (
    <NFastScroller
      itemCount={layout.totalRows}
      currentIndex={view.topRow}
      onJump={(row) => view.jumpTo(row)}
      bubbleLabel={titleAt}
      semanticLabel={semanticLabel}
    >
      <Refreshable scroller={scroller} onRefresh={onRefresh}>
        <ul
          className={styles.content}
          style={{ height: Math.min(layout.height, highestElement) }}
          onFocus={({ target }) => setFocusedRow(Number(target.closest<HTMLElement>("[data-row]")?.dataset.row))}
          onBlur={() => setFocusedRow(null)}
        >
          {sectionsIn(layout, drawn, focusedRow).map(({ section, rows }) => (
            <li
              key={section}
              className={styles.section}
              style={{ top: layout.offset[section]! - drawn.shift, height: heightOf(layout, section) }}
            >
              <div className={styles.header} style={{ height: layout.headerExtent }}>
                <h2 className={styles.title}>{sections[section]!.title}</h2>
              </div>
              {rows.map((row) => (
                <Row
                  key={row}
                  row={row}
                  section={section}
                  count={sections[section]!.count}
                  layout={layout}
                  itemBuilder={itemBuilder}
                />
              ))}
            </li>
          ))}
        </ul>
      </Refreshable>
    </NFastScroller>
  );
}

/** Drawn once, however many others come and go. */
const Row = memo(function Row(props: {
  row: number;
  section: number;
  count: number;
  layout: PhotoGridLayout;
  itemBuilder: PhotoGridProps["itemBuilder"];
}) {
  const { row, section, count, layout, itemBuilder } = props;
  const { columns, tile, gap } = layout;
  const start = layout.firstIndexOf(row);
  const place = { top: layout.offsetOfRow(row) - layout.offset[section]!, height: tile, gap };
  return (
    <div data-row={row} className={styles.row} style={place}>
      {Array.from({ length: Math.min(columns, count - start) }, (_, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a photo is known by its place.
        <div key={i} className={styles.cell} style={{ width: tile }}>
          {itemBuilder(section, start + i, tile)}
        </div>
      ))}
    </div>
  );
});

interface DrawnSection {
  readonly section: number;
  /** The rows of photos, without the heading's. */
  readonly rows: readonly number[];
  readonly last: number;
}

/** The row that has the focus stays, wherever one scrolls: the focus would be lost with it. */
function sectionsIn(layout: PhotoGridLayout, range: DrawnPhotoRows, focused: number | null = null): DrawnSection[] {
  const { first, last } = range;
  const drawn = Array.from({ length: Math.max(last - first + 1, 0) }, (_, i) => first + i);
  if (focused !== null && focused < first) drawn.unshift(focused);
  if (focused !== null && focused > last) drawn.push(focused);
  // The rows may still be those of another layout.
  const known = drawn.filter((row) => row < layout.totalRows);
  return [...Map.groupBy(known, (row) => layout.sectionOfRow(row))].map(([section, rows]) => ({
    section,
    rows: rows.filter((row) => row !== layout.firstRow[section]),
    last: rows.at(-1)!,
  }));
}

function heightOf({ offset, height }: PhotoGridLayout, section: number): number {
  return (offset[section + 1] ?? height) - offset[section]!;
}

/** The room that an element gets. Hidden, it keeps what it had. */
function useLastingSize(element: { readonly current: HTMLElement | null }): PictureSize {
  const [size, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const frame = element.current!;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = frame;
      if (height > 0) setSize((old) => (old.width === width && old.height === height ? old : { width, height }));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(frame);
    return () => observer.disconnect();
  }, [element]);
  return size;
}
