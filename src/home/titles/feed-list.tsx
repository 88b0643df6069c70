import { memo, type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { Feed } from "../../feed/feed.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { scrollerOf } from "../../kit/scroller-of.tsx";
import { useWidth } from "../../kit/shells/use-width.tsx";
import { useTextScale, useTheme } from "../../kit/use-theme.tsx";
import type { AppTheme } from "../../theme/app-theme.ts";
import { systemClock, type Timer } from "../../toolkit/clock.ts";
import styles from "./feed-list.module.css";
import { arrangeRows, type CardForm, columnsFor, type FeedRow, type InsertedRow, placeInserts } from "./feed-rows.ts";
import { aspectRatios, TitleCard } from "./title-card.tsx";

const COLUMN_GAP = 12;
const ROW_GAP = 20;
const ARTICLE_HEIGHT = 80;
const FOLD_MS = 200;
/** In screens: what is drawn above and below what can be seen, and how much may be left when more is asked for. */
const DRAWN_ABOVE = 0.75;
const DRAWN_BELOW = 1.5;
const LEFT_BELOW = 1.5;
/** Rows out of sight are drawn only so long after the last change of the page: those in sight come first. */
const SETTLE_MS = 100;
/** Titles count as shown when they have stayed in sight for so long. */
const REST_MS = 300;

/** Something else than a title. */
export interface FeedInsert extends InsertedRow {
  readonly height: number;
  render(): ReactNode;
}

const noInserts: readonly FeedInsert[] = [];
/** The width of the last list that was drawn: mostly the next one is as wide. */
let lastWidth = 0;

/**
 * Titles in rows, as many as there are: only those around what can be seen are in the document. It lies anywhere inside
 * of an element that scrolls.
 */
export function FeedList(props: {
  items: readonly FeedItem[];
  /** No more will come. */
  complete: boolean;
  feed: Feed;
  onOpen: (item: FeedItem, position: number) => unknown;
  /** Stand between the rows. When one goes, the rows below it move up. */
  inserts?: readonly FeedInsert[];
  /** Called when the end of the list is near, perhaps again and again. */
  onNearEnd?: () => void;
  /** Titles that stay in sight, with the place of the first one. */
  onShown?: (items: readonly FeedItem[]) => void;
}) {
  const { items, complete, feed, onOpen, inserts = noInserts, onNearEnd, onShown } = props;
  const theme = useTheme();
  const textScale = useTextScale();
  const list = useRef<HTMLUListElement>(null);
  const [width, setWidth] = useState(lastWidth);
  useWidth(list, (now) => {
    lastWidth = now;
    setWidth(now);
  });
  const columns = useMemo(() => columnsFor(width, textScale), [width, textScale]);
  const titles = useMemo(() => arrangeRows(items, columns, complete), [items, columns, complete]);
  const seen = useRef(0);
  const [isFolding, setFolding] = useState(false);
  const [places, setPlaces] = useState<ReadonlyMap<string, number>>(new Map());
  if (inserts.length !== places.size || inserts.some(({ key }) => !places.has(key))) {
    setPlaces(placeInserts(inserts, places, seen.current));
    setFolding(inserts.length < places.size);
  }
  useEffect(() => {
    if (!isFolding) return;
    const end = systemClock.after(FOLD_MS, () => setFolding(false));
    return () => end.cancel();
  }, [isFolding]);
  const rows = useMemo(() => {
    const all: (FeedRow | FeedInsert)[] = [...titles];
    const waiting = inserts.filter(({ key }) => (places.get(key) ?? titles.length) < titles.length);
    for (const insert of waiting.sort((a, b) => places.get(b.key)! - places.get(a.key)!)) {
      all.splice(places.get(insert.key)!, 0, insert);
    }
    return all;
  }, [titles, inserts, places]);
  const tops = useMemo(() => {
    const heights: Record<CardForm, number> = {
      poster: heightOf("poster", width, columns.poster, theme, textScale),
      clip: heightOf("clip", width, columns.clip, theme, textScale),
      article: ARTICLE_HEIGHT * textScale,
    };
    let top = 0;
    return [0, ...rows.map((row) => (top += ("form" in row ? heights[row.form] : row.height) + ROW_GAP))];
  }, [rows, columns, width, theme, textScale]);
  const height = Math.max(tops.at(-1)! - ROW_GAP, 0);

  const [drawn, setDrawn] = useState({ first: 0, last: 0 });
  const latest = useRef({ rows, tops, onNearEnd, onShown });
  useLayoutEffect(() => {
    latest.current = { rows, tops, onNearEnd, onShown };
  });
  const rest = useRef<Timer | null>(null);
  const follow = useRef((isUrgent = false) => {
    const frame = list.current;
    if (!frame) return;
    const view = scrollerOf(frame);
    const screen = view.clientHeight;
    // Hidden, it has no height, and would ask for page after page.
    if (screen === 0) return;
    const { tops: places, onNearEnd: tellNearEnd } = latest.current;
    const top = view.getBoundingClientRect().top - frame.getBoundingClientRect().top;
    if (isUrgent) {
      const [first, last] = [rowAt(places, top), rowAt(places, top + screen)];
      setDrawn((old) => (old.first <= first && old.last >= last ? old : { first, last }));
      return;
    }
    const first = rowAt(places, top - DRAWN_ABOVE * screen);
    const last = rowAt(places, top + (1 + DRAWN_BELOW) * screen);
    setDrawn((old) => (old.first === first && old.last === last ? old : { first, last }));
    seen.current = top + screen > 0 ? rowAt(places, top + screen) + 1 : 0;
    if (places.at(-1)! - top - screen < LEFT_BELOW * screen) tellNearEnd?.();
    rest.current?.cancel();
    rest.current = systemClock.after(REST_MS, () => {
      const shown = latest.current.rows.slice(rowAt(places, top + ROW_GAP), rowAt(places, top + screen) + 1);
      if (top + screen > 0) latest.current.onShown?.(shown.flatMap((row) => ("form" in row ? row.items : [])));
    });
  });
  useEffect(() => {
    const view = scrollerOf(list.current!);
    const update = () => follow.current();
    let settling: Timer | null = null;
    view.addEventListener("scroll", update, { passive: true });
    // What stands above the list may grow and push it down.
    const sizes = new ResizeObserver(() => {
      follow.current(true);
      settling?.cancel();
      settling = systemClock.after(SETTLE_MS, update);
    });
    for (const element of [view, ...view.children]) sizes.observe(element);
    return () => {
      view.removeEventListener("scroll", update);
      sizes.disconnect();
      settling?.cancel();
      rest.current?.cancel();
    };
  }, []);
  // What can be seen is drawn at once, the rest when the page stands.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with other rows there is something else to see.
  useLayoutEffect(() => follow.current(true), [tops]);

  const [focused, setFocused] = useState<number | null>(null);
  const positions = useMemo(() => new Map(items.map((item, i) => [item.id, i])), [items]);
  const open = useRef(onOpen);
  useLayoutEffect(() => {
    open.current = onOpen;
  });
  const openItem = useMemo(() => (item: FeedItem) => open.current(item, positions.get(item.id) ?? 0), [positions]);
  return (
    <ul
      ref={list}
      className={`${styles.list} ${isFolding ? styles.folding : ""}`}
      style={{ height }}
      onFocus={({ target }) => setFocused(Number(target.closest<HTMLElement>("[data-row]")?.dataset.row))}
      onBlur={() => setFocused(null)}
    >
      {width > 0 &&
        rows.map((row, i) =>
          // The focus would be lost with the row that has it.
          !((i >= drawn.first && i <= drawn.last) || i === focused) ? null : !("form" in row) ? (
            <li key={row.key} data-row={i} className={styles.row} style={{ top: tops[i], height: row.height }}>
              {row.render()}
            </li>
          ) : (
            <Row
              key={row.items[0]!.id}
              row={row}
              index={i}
              top={tops[i]!}
              columns={columns[row.form]}
              feed={feed}
              onOpen={openItem}
            />
          ),
        )}
    </ul>
  );
}

interface RowProps {
  readonly row: FeedRow;
  readonly index: number;
  readonly top: number;
  readonly columns: number;
  readonly feed: Feed;
  readonly onOpen: (item: FeedItem) => unknown;
}

/** Drawn again only when something of its own changes: more titles make new rows of all. */
const Row = memo(
  function Row({ row, index, top, columns, feed, onOpen }: RowProps) {
    const gridTemplateColumns = `repeat(${columns}, minmax(0, 1fr))`;
    return (
      <li data-row={index} className={styles.row} style={{ top, gridTemplateColumns }}>
        {row.items.map((item) => (
          <TitleCard key={item.id} item={item} feed={feed} onOpen={() => onOpen(item)} />
        ))}
      </li>
    );
  },
  (old, next) =>
    old.top === next.top &&
    old.columns === next.columns &&
    old.feed === next.feed &&
    old.row.items.length === next.row.items.length &&
    old.row.items.every((item, i) => item === next.row.items[i]),
);

function heightOf(
  form: Exclude<CardForm, "article">,
  width: number,
  columns: number,
  { tokens, text }: AppTheme,
  textScale: number,
) {
  const cover = (width - (columns - 1) * COLUMN_GAP) / columns / aspectRatios[form];
  return cover + tokens.spaceS + (text.bodyMedium.lineHeight + text.bodySmall.lineHeight) * textScale;
}

/** The row that lies at a height, or the nearest one. `tops` has one place more than there are rows: the end. */
function rowAt(tops: readonly number[], height: number): number {
  let [low, high] = [0, Math.max(tops.length - 2, 0)];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (tops[middle]! <= height) low = middle;
    else high = middle - 1;
  }
  return low;
}
