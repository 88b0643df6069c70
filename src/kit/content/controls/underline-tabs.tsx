import { type ReactNode, useLayoutEffect, useRef } from "react";
import { reducedMotion } from "../../../theme/motion.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import { useMotion } from "../../../toolkit/use-animation.tsx";
import { useSelected } from "../../../toolkit/use-value.ts";
import { Ink } from "../../ink.tsx";
import { type PressAction, usePress } from "../../press.tsx";
import { NTabStrip } from "./tab-strip.tsx";
import { type NIndicatorItem, pulseOf } from "./tab-strip-state.ts";
import styles from "./underline-tabs.module.css";

/** A row of words, one of them underlined. It scrolls where it is longer than its room. */
export function NUnderlineTabs(props: {
  labels: readonly string[];
  selectedIndex: number;
  onSelect: (index: number) => unknown;
  /** Stands after the tabs and doesn't scroll. */
  trailing?: ReactNode;
}) {
  const { labels, selectedIndex, onSelect, trailing } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const wasShown = useRef(false);
  const isThere = selectedIndex >= 0 && selectedIndex < labels.length;
  const screenWidth = useSelected(deviceFacts, ({ value }) => value.width);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another tab has another place, and a turned phone other room.
  useLayoutEffect(() => {
    if (!isThere) return;
    const { current: element } = scroller;
    const tab = element!.querySelector<HTMLElement>("[aria-current]");
    if (!tab) return;
    const behavior = wasShown.current && !reducedMotion() ? "smooth" : "instant";
    wasShown.current = true;
    const [outer, inner] = [element!.getBoundingClientRect(), tab.getBoundingClientRect()];
    const left = inner.left + inner.width / 2 - (outer.left + outer.width / 2);
    element!.scrollBy({ left, behavior });
  }, [selectedIndex, isThere, screenWidth]);
  return (
    <div className={styles.tabs}>
      <div ref={scroller} className={styles.scroller}>
        <NTabStrip
          direction="horizontal"
          count={labels.length}
          selectedIndex={selectedIndex}
          itemBuilder={(item) => <Tab item={item} label={labels[item.index]!} onTap={() => onSelect(item.index)} />}
          indicator={<span className={styles.underline} />}
        />
      </div>
      {trailing && <div className={styles.trailing}>{trailing}</div>}
    </div>
  );
}

function Tab({ item, label, onTap }: { item: NIndicatorItem; label: string; onTap: PressAction }) {
  const text = useRef<HTMLSpanElement>(null);
  useMotion(text, item.selection, (selection) => ({ "--selection": `${selection * 100}%` }));
  const beat = useRef<HTMLSpanElement>(null);
  useMotion(beat, item.pulse, (progress) => ({ transform: `scale(${1 + 0.08 * pulseOf(progress)})` }));
  return (
    <div {...usePress({ onTap })} className={styles.tab} aria-current={item.selected || undefined}>
      <Ink />
      <span ref={beat} className={styles.beat}>
        <span ref={text} className={styles.label} data-label={label}>
          {label}
        </span>
      </span>
    </div>
  );
}
