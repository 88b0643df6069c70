/*
 * Renders the items that the caller builds and measures the selected one after layout. Its
 * rectangle goes to a shared state object, whose values for movement and fading then write the
 * indicator's styles directly, without a render for each frame. The selected item is given the
 * same movement value and the one just left its complement, so that both keep step with the
 * indicator. A separate hook plays the entrance once.
 */
import { type ReactNode, type RefObject, useLayoutEffect, useMemo, useRef, useState } from "react";
import { type NRailStretch, noRailStretch } from "../../../theme/appearance.ts";
import { reducedMotion } from "../../../theme/motion.ts";
import type { ValueListenable } from "../../../toolkit/change-notifier.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { useOwned, useSelected } from "../../../toolkit/use-value.ts";
import styles from "./tab-strip.module.css";
import { type NIndicatorItem, NTabStripState, type StripDirection } from "./tab-strip-state.ts";

const ENTRANCE_MS = 600;
const ENTRANCE_STEP_MS = 30;

/**
 * A row or column of items, one of them selected, with an indicator that glides to the selected one.
 *
 * It draws neither: the caller builds the items, and `indicator` fills the place of the selected item,
 * behind it.
 */
export function NTabStrip(props: {
  direction: StripDirection;
  count: number;
  /** Any other number selects nothing. */
  selectedIndex: number;
  itemBuilder: (item: NIndicatorItem) => ReactNode;
  indicator: ReactNode;
  railStretch?: NRailStretch;
}) {
  const { direction, count, selectedIndex, itemBuilder, indicator, railStretch = noRailStretch } = props;
  const { tickersEnabled } = useUiContext();
  const state = useOwned(() => new NTabStripState(tickersEnabled));
  const strip = useRef<HTMLDivElement>(null);
  const layer = useRef<HTMLDivElement>(null);
  const isReduced = useSelected(deviceFacts, (facts) => facts.value.reducedMotion);

  // Remembers which item was left: going from 2 to 5 gives from 2 and to 5. Setting it during the
  // render makes React render again before anything is committed, and the comparison ends that
  // after one round. At first from is -1, so no item fades out.
  const [change, setChange] = useState({ from: -1, to: selectedIndex });
  if (change.to !== selectedIndex) setChange({ from: change.to, to: selectedIndex });
  const fading = useMemo(() => reversed(state.move), [state]);
  const itemAt = (index: number): NIndicatorItem => {
    const isSelected = index === selectedIndex;
    // With the movement at 0.25 the selected item stands at 0.25 and the one just left at 0.75.
    // The others get a constant, as do these two under reduced motion.
    const moves = isReduced ? null : isSelected ? state.move : index === change.from ? fading : null;
    const still = isSelected ? one : zero;
    return { index, selected: isSelected, selection: moves ?? still, pulse: isSelected ? state.pulse : zero };
  };

  // Stands before the measuring effect because effects run in order: the subscriptions must be
  // there when select is first called.
  useLayoutEffect(() => {
    const draw = () => {
      const rect = state.currentRect;
      const { style } = layer.current!;
      style.display = rect ? "" : "none";
      if (!rect) return;
      for (const side of ["left", "top", "width", "height"] as const) style[side] = `${rect[side]}px`;
      style.opacity = String(state.fade.value);
    };
    draw();
    const releases = [state.move.subscribe(draw), state.fade.subscribe(draw)];
    return () => {
      for (const release of releases) release();
    };
  }, [state]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with another count there are other elements to follow.
  useLayoutEffect(() => {
    const items = strip.current!;
    const measure = () => {
      // The indicator's layer is child 0, so item i is child i + 1. An index of -1 would find the
      // layer itself, which the check for >= 0 rules out; one past the end finds nothing.
      const item = items.children[selectedIndex + 1] as HTMLElement | undefined;
      const rect = item &&
        selectedIndex >= 0 && {
          left: item.offsetLeft,
          top: item.offsetTop,
          width: item.offsetWidth,
          height: item.offsetHeight,
        };
      state.select(selectedIndex, rect || null, direction, railStretch);
    };
    measure();
    const observer = new ResizeObserver(measure);
    // An item that grows can push the others along without resizing them, so watching the selected
    // one wouldn't do. The layer is left out because draw sets its size, which would set off
    // another measurement.
    for (const element of items.children) if (element !== layer.current) observer.observe(element);
    return () => observer.disconnect();
  }, [state, selectedIndex, count, direction, railStretch]);
  useEntrance(strip, direction, count, selectedIndex);

  return (
    <div ref={strip} className={`${styles.strip} ${styles[direction] ?? ""}`}>
      <div ref={layer} className={styles.indicator}>
        {indicator}
      </div>
      {Array.from({ length: count }, (_, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an item is known by its place.
        <div key={i} className={styles.item}>
          {itemBuilder(itemAt(i))}
        </div>
      ))}
    </div>
  );
}

/** The first items of a strip come in one after the other, and the indicator with the selected one. */
function useEntrance(strip: RefObject<HTMLElement | null>, direction: StripDirection, count: number, selected: number) {
  // Stays false while the strip is empty, so the entrance waits for the first items; those added
  // later just appear.
  const entered = useRef(false);
  useLayoutEffect(() => {
    if (entered.current || count === 0) return;
    entered.current = true;
    const still = reducedMotion();
    const away = direction === "vertical" ? "translateX(-14px)" : "translateY(-7px)";
    const enter = (element: Element, place: number, slides: boolean) => {
      const duration = still ? 200 : ENTRANCE_MS;
      const delay = still ? 0 : ENTRANCE_STEP_MS * place;
      const keyframes = { opacity: [0, 1], ...(slides && !still ? { transform: [away, "none"] } : {}) };
      // The backwards fill holds an element at opacity 0 until its delay is over. The item at
      // place 4 waits 120 ms and is done after 720.
      element.animate(keyframes, { duration, delay, easing: "cubic-bezier(0, 0, 0.58, 1)", fill: "backwards" });
    };
    const [indicator, ...items] = strip.current!.children;
    // Without a selection the index is -1, and a negative delay would start the animation part of
    // the way through.
    enter(indicator!, Math.max(selected, 0), false);
    for (const [place, item] of items.entries()) enter(item, place, true);
  }, [strip, direction, count, selected]);
}

const zero: ValueListenable<number> = { value: 0, subscribe: () => () => {} };
const one: ValueListenable<number> = { value: 1, subscribe: () => () => {} };

/**
 * Keeps no value of its own: a read takes the animation's current one, and listeners hang on the
 * animation itself.
 */
function reversed(animation: ValueListenable<number>): ValueListenable<number> {
  return {
    get value() {
      return 1 - animation.value;
    },
    subscribe: (listener) => animation.subscribe(listener),
  };
}
