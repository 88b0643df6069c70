import { useRef, useState } from "react";
import { Ink } from "../../ink.tsx";
import { useWidth } from "../../shells/use-width.tsx";
import { useTextScale } from "../../use-theme.tsx";
import styles from "./episode-pager.module.css";
import { NNumberCell, type NNumberCellItem } from "./number-cell.tsx";

const CELL = 56;
const FEWEST_COLUMNS = 4;

/** The episodes of a series as numbered cells. Where there are many of them, one page at a time. */
export function EpisodePager(props: {
  total: number;
  pageSize: number;
  /** From 0, as all indexes are. */
  page: number;
  /** How many cells the page has by now. */
  count: number;
  /** Whether the other cells are still loading: their places are kept free, so that nothing below moves. */
  loading?: boolean;
  /** Gives the cell for a place on the page. */
  cellOf: (index: number) => NNumberCellItem;
  /** Without it the cells can't be pressed. */
  onTap: ((index: number) => unknown) | null;
  onPage: (page: number) => void;
}) {
  const { total, pageSize, page, count, loading = false, cellOf, onTap, onPage } = props;
  const cells = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(0);
  useWidth(cells, setWidth);
  const columns = Math.max(FEWEST_COLUMNS, Math.floor(width / (CELL * useTextScale())));
  const pages = Math.ceil(total / pageSize);
  const missing = loading ? Math.max(0, Math.min(pageSize, total - page * pageSize) - count) : 0;
  return (
    <div>
      {pages > 1 && (
        <div className={styles.pages}>
          {Array.from({ length: pages }, (_, i) => (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: a page is known by its place.
              key={i}
              type="button"
              className={styles.page}
              aria-pressed={i === page}
              onClick={() => onPage(i)}
            >
              <Ink />
              {i * pageSize + 1}–{Math.min((i + 1) * pageSize, total)}
            </button>
          ))}
        </div>
      )}
      <div ref={cells} className={styles.cells} style={{ gridTemplateColumns: `repeat(${columns}, 1fr)` }}>
        {Array.from({ length: count }, (_, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a cell is known by its place.
          <NNumberCell key={i} item={cellOf(i)} onTap={onTap && (() => onTap(i))} />
        ))}
        {Array.from({ length: missing }, (_, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a cell is known by its place.
          <span key={count + i} className={styles.missing} />
        ))}
      </div>
    </div>
  );
}
