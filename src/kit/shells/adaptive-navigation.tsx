import { type ReactNode, useRef, useState } from "react";
import { NCountBadge } from "../content/rows/badges.tsx";
import type { Glyph } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { Ink } from "../ink.tsx";
import { NBottomBar } from "../overlays/bottom-bar.tsx";
import { runAction } from "../press.tsx";
import styles from "./adaptive-navigation.module.css";
import { useWidth } from "./use-width.tsx";

/** Where the destinations of an adaptive navigation stand. */
export type NNavLayout = "bottom" | "rail" | "sidebar";

export interface NTabItem {
  readonly icon: Glyph;
  readonly label: string;
  /** Shown in a badge, from 1 on. */
  readonly count?: number;
}

/**
 * The main parts of a screen, chosen in a bar at the bottom on phones, in a rail or a sidebar where there is room
 * for it. `children` keep their state through all of it.
 */
export function NAdaptiveNavigation(props: {
  items: readonly NTabItem[];
  selectedIndex: number;
  onSelect: (index: number) => unknown;
  /** Whether something lies over the bar at the bottom, which then takes no keys either. */
  covered?: boolean;
  /** Lies over the page where the items are at the bottom. */
  floatingAction?: ReactNode;
  /** The pages of all items, the selected one shown. */
  children: ReactNode;
}) {
  const { items, selectedIndex, onSelect, covered = false, floatingAction, children } = props;
  const frame = useRef<HTMLDivElement>(null);
  const [layout, setLayout] = useState<NNavLayout>("bottom");
  useWidth(frame, (width) => setLayout(layoutForWidth(width)));
  const navigation = (
    <nav className={styles.items} inert={covered && layout === "bottom"}>
      {items.map((item, i) => (
        <NNavItem
          key={item.label}
          item={item}
          layout={layout}
          selected={i === selectedIndex}
          onTap={() => runAction(() => onSelect(i))}
        />
      ))}
    </nav>
  );
  return (
    <div ref={frame} className={`${styles.frame} ${styles[layout]}`}>
      {layout === "bottom" ? <NBottomBar>{navigation}</NBottomBar> : navigation}
      <div className={styles.body}>
        {children}
        {layout === "bottom" && floatingAction && <div className={styles.action}>{floatingAction}</div>}
      </div>
    </div>
  );
}

function layoutForWidth(width: number): NNavLayout {
  return width < 600 ? "bottom" : width < 1024 ? "rail" : "sidebar";
}

function NNavItem(props: { item: NTabItem; layout: NNavLayout; selected: boolean; onTap: () => void }) {
  const { item, layout, selected, onTap } = props;
  const { icon, label, count = 0 } = item;
  const wide = layout === "sidebar";
  const glyph = <NIcon glyph={icon} size={wide ? 18 : 22} />;
  return (
    <button
      type="button"
      className={styles.item}
      aria-label={count > 0 ? `${label}, ${count}` : undefined}
      aria-current={selected ? "page" : undefined}
      onClick={onTap}
    >
      <Ink />
      {wide ? (
        glyph
      ) : (
        <span className={styles.glyph}>
          <NCountBadge count={count}>{glyph}</NCountBadge>
        </span>
      )}
      <span className={styles.label}>{label}</span>
      {wide && <NCountBadge count={count} />}
    </button>
  );
}
