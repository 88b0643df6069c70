import { memo, useLayoutEffect, useRef, useState } from "react";
import { TabCard } from "../kit/content/tiles/tab-card.tsx";
import { runAction } from "../kit/press.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import { useSecondTapsOnGone } from "../toolkit/second-taps.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected, useValue } from "../toolkit/use-value.ts";
import { SwipeAway } from "./swipe-away.tsx";
import styles from "./tab-grid.module.css";
import { displayTitle } from "./tab-title.ts";

/** What can be done with a tab that is shown as a card. */
export interface TabActions {
  open(tab: BrowserTab): unknown;
  close(tab: BrowserTab): unknown;
  showMenu(tab: BrowserTab): unknown;
}

/** Width by height of a card. */
const CARD_RATIO = 0.66;
/** From this width on, more than two cards fit side by side. */
const WIDE = 600;
const WIDE_CARD = 200;
/** Rows that are ready above and below those that can be seen. */
const SPARE_ROWS = 1;

interface Layout {
  readonly columns: number;
  readonly width: number;
  readonly height: number;
  readonly gap: number;
}

/** Open tabs as cards. Only those around what can be seen are there: there may be hundreds. */
export function TabGrid(props: {
  manager: TabManager;
  tabs: readonly BrowserTab[];
  /** What the tabs were searched for; empty for all. */
  query: string;
  actions: TabActions;
}) {
  const { manager, tabs, query, actions } = props;
  const gap = useTheme().tokens.spaceM;
  const scroller = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState({ width: 0, height: 0 });
  const [top, setTop] = useState(0);
  useLayoutEffect(() => {
    const element = scroller.current!;
    const measure = () => setRoom({ width: element.clientWidth, height: element.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const columns = room.width < WIDE ? 2 : Math.floor((room.width - gap) / (WIDE_CARD + gap));
  const width = (room.width - gap * (columns + 1)) / columns;
  const layout: Layout = { columns, width, height: width / CARD_RATIO, gap };
  const rowExtent = layout.height + gap;
  const contentHeight = Math.ceil(tabs.length / columns) * rowExtent + gap;

  const dropSecondTap = useSecondTapsOnGone(tabs.length);

  // All tabs open at the current one, and what is searched for at the first that was found.
  const placedFor = useRef<string | null>(null);
  useLayoutEffect(() => {
    if (placedFor.current === query || room.width === 0) return;
    placedFor.current = query;
    const row = Math.floor((manager.current && query === "" ? tabs.indexOf(manager.current) : 0) / columns);
    // A card that is higher than the room for it begins at the top, where its name stands.
    scroller.current!.scrollTop = row * rowExtent - Math.max((room.height - rowExtent) / 2, 0);
  });

  const firstRow = Math.max(Math.floor(top / rowExtent) - SPARE_ROWS, 0);
  const lastRow = Math.floor((top + room.height) / rowExtent) + SPARE_ROWS;
  const first = firstRow * columns;
  const drawn = room.width === 0 ? [] : tabs.slice(first, (lastRow + 1) * columns);
  return (
    <div
      ref={scroller}
      className={styles.scroller}
      onClickCapture={dropSecondTap}
      onScroll={({ currentTarget }) => {
        // Between two rows nothing comes or goes.
        const row = Math.floor(currentTarget.scrollTop / rowExtent);
        setTop(row * rowExtent);
      }}
    >
      <ul className={styles.tabs} style={{ height: contentHeight }}>
        {drawn.map((tab, i) => (
          <TabCell
            key={String(tab.id)}
            manager={manager}
            tab={tab}
            actions={actions}
            index={first + i}
            count={tabs.length}
            {...layout}
          />
        ))}
      </ul>
    </div>
  );
}

const TabCell = memo(function TabCell(
  props: { manager: TabManager; tab: BrowserTab; actions: TabActions; index: number; count: number } & Layout,
) {
  const { manager, tab, actions, index, count, columns, width, height, gap } = props;
  const context = useUiContext();
  useValue(tab.state);
  const thumbnail = useSelected(manager, () => manager.thumbnailOf(tab));
  const isCurrent = useSelected(manager, () => manager.current === tab);
  const x = gap + (index % columns) * (width + gap);
  const y = gap + Math.floor(index / columns) * (height + gap);
  return (
    <li
      className={styles.tab}
      style={{ width, height, transform: `translate(${x}px, ${y}px)` }}
      aria-posinset={index + 1}
      aria-setsize={count}
    >
      <SwipeAway onAway={() => runAction(() => actions.close(tab))}>
        <TabCard
          title={displayTitle(context, manager, tab)}
          thumbnail={thumbnail?.address ?? null}
          current={isCurrent}
          incognito={tab.incognito}
          onTap={() => actions.open(tab)}
          onClose={() => actions.close(tab)}
          onLongPress={() => actions.showMenu(tab)}
        />
      </SwipeAway>
    </li>
  );
});
