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
  const showSelected = (glides: boolean) => {
    const element = scroller.current!;
    const tab = element.querySelector("[aria-current]");
    if (!tab) return;
    const [outer, inner] = [element.getBoundingClientRect(), tab.getBoundingClientRect()];
    const left = inner.left + inner.width / 2 - (outer.left + outer.width / 2);
    // Below another screen nothing glides.
    const behavior = glides && !reducedMotion() && element.checkVisibility() ? "smooth" : "instant";
    element.scrollBy({ left, behavior });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: another tab that is selected has another place.
  useLayoutEffect(() => {
    if (!isThere) return;
    showSelected(wasShown.current);
    wasShown.current = true;
  }, [selectedIndex, isThere]);
  // Another language, font or skin moves the tabs, and a turned phone has other room for them.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it begins anew with another width of the screen.
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => showSelected(false));
    observer.observe(scroller.current!.firstElementChild!);
    return () => observer.disconnect();
  }, [screenWidth]);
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
