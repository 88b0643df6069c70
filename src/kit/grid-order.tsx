import { type CSSProperties, type HTMLAttributes, type PointerEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { systemClock } from "../toolkit/clock.ts";
import { onNextFrame } from "../toolkit/frame-ticker.ts";
import styles from "./grid-order.module.css";
import { ignoreClickOfThisPress, runAction } from "./press.tsx";
import { scrollerOf } from "./scroller-of.tsx";

const HOLD_MS = 350;
const SETTLE_MS = 160;
/** A finger that has moved further before it has lifted a cell is scrolling. */
const SLOP = 10;
/** A cell that is held this near to the upper or lower edge scrolls what it lies in, by SCROLL_STEP pixels a frame. */
const EDGE = 72;
const SCROLL_STEP = 10;

/** The cell that is moved. Let go now, it would land at `to`. */
interface Drag {
  readonly from: number;
  readonly to: number;
  /** How far the cell is from its own place, in pixels. */
  readonly x: number;
  readonly y: number;
  readonly places: readonly DOMRect[];
  readonly settling: boolean;
}

type CellProps = HTMLAttributes<HTMLElement> & {
  ref: (element: HTMLElement | null) => void;
  className: string;
  style: CSSProperties;
};

/**
 * Lets a person put the cells of a grid or the rows of a list into an order: a cell that is held can be moved, its
 * neighbours make room. The arrow keys move it too. Where cells have a button with the attribute "data-grip", that one
 * moves them at once, and the keys belong to it alone. Spread the result on each cell. The first `fixed` ones stay where
 * they are.
 */
export function useGridOrder(options: {
  count: number;
  columns: number;
  fixed: number;
  onMoved: (from: number, to: number) => unknown;
  /** A cell has been held long enough to be moved. */
  onLifted?: () => void;
}): (index: number) => CellProps {
  const { count, columns, fixed, onMoved } = options;
  const latest = useRef(options);
  const [lastDrag, setDrag] = useState<Drag | null>(null);
  // Another device may have changed the list under the finger.
  const drag = lastDrag?.places.length === count ? lastDrag : null;
  const cells = useRef<(HTMLElement | null)[]>([]);
  /** Ends what goes on, from the first touch until the cell lies in its new place. */
  const stop = useRef<(() => void) | null>(null);
  useEffect(() => {
    latest.current = options;
  });
  useEffect(() => {
    // Where nobody listens when a finger comes down, the browser won't ask later whether it may scroll.
    const listen = () => {};
    document.addEventListener("touchmove", listen, { passive: false });
    return () => {
      document.removeEventListener("touchmove", listen);
      stop.current?.();
    };
  }, []);

  const press = (from: number, event: PointerEvent<HTMLElement>) => {
    let drag: Drag | null = null;
    const move = (x: number, y: number) => {
      if (latest.current.count !== count) return false;
      const places = drag?.places ?? cells.current.slice(0, count).map((cell) => cell!.getBoundingClientRect());
      const inside = keepInside(places, places[from]!, x, y);
      drag = { from, to: Math.max(nearest(places, from, inside), fixed), ...inside, places, settling: false };
      setDrag(drag);
      return inside.y === y;
    };
    const settle = ({ places }: Drag, to: number) => {
      setDrag({ from, to, ...between(places[from]!, places[to]!), places, settling: true });
      const timer = systemClock.after(SETTLE_MS, () => {
        stop.current = null;
        // Both in one drawing: the cells stand in their new order exactly where they have moved to.
        flushSync(() => {
          const { count, onMoved } = latest.current;
          if (to !== from && places.length === count) runAction(() => onMoved(from, to));
          setDrag(null);
        });
      });
      stop.current = () => timer.cancel();
    };
    stop.current = followPointer(event, {
      lifted() {
        ignoreClickOfThisPress();
        latest.current.onLifted?.();
        move(0, 0);
      },
      moved: move,
      ended(isDropped) {
        stop.current = null;
        if (drag) settle(drag, isDropped ? drag.to : from);
      },
    });
  };

  return (index) => ({
    ref: (element) => {
      cells.current[index] = element;
    },
    className: drag
      ? `${styles.cell} ${drag.from === index ? styles.lifted : ""} ${drag.settling ? styles.settling : ""}`
      : styles.cell!,
    style: { translate: drag ? moveOf(drag, index) : undefined },
    onPointerDown(event) {
      if (index >= fixed && !stop.current && event.button === 0 && event.isPrimary) press(index, event);
    },
    onContextMenu: (event) => event.preventDefault(),
    onKeyDown(event) {
      const button = event.target as HTMLElement;
      const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[event.key];
      const to = index + (step ?? 0);
      const isForOrder = button.matches("[data-grip]") || !event.currentTarget.querySelector("[data-grip]");
      if (!isForOrder || step === undefined || index < fixed || to < fixed || to >= count || stop.current) return;
      event.preventDefault();
      flushSync(() => runAction(() => onMoved(index, to)));
      // It may have moved in the document, which takes the focus from it.
      button.focus();
    },
  });
}

/**
 * Follows the finger or mouse that has just been put on a cell, whatever other fingers do. It lifts the cell after a
 * while, at once by its grip, and not at all when it scrolls.
 */
function followPointer(
  { currentTarget, target, pointerId, clientX: startX, clientY: startY }: PointerEvent<HTMLElement>,
  hear: {
    lifted(): void;
    /** How far it is from where it began, scrolling included. False when the cell can't follow it up or down. */
    moved(x: number, y: number): boolean;
    /** `isDropped`: somebody has let go of the cell. Otherwise it stays where it was. */
    ended(isDropped: boolean): void;
  },
): () => void {
  const scroller = scrollerOf(currentTarget);
  const startTop = scroller.scrollTop;
  let [x, y] = [startX, startY];
  let isLifted = false;
  let isFollowed = true;
  const over = new AbortController();
  const { signal } = over;
  const move = () => {
    isFollowed = hear.moved(x - startX, y - startY + scroller.scrollTop - startTop);
  };
  const scrollAtEdge = () => {
    if (signal.aborted) return;
    const { top, bottom } = scroller.getBoundingClientRect();
    const before = scroller.scrollTop;
    // What was lifted near an edge scrolls only when it is moved towards it.
    if (isFollowed && y < Math.min(top + EDGE, startY)) scroller.scrollTop -= SCROLL_STEP;
    else if (isFollowed && y > Math.max(bottom - EDGE, startY)) scroller.scrollTop += SCROLL_STEP;
    if (scroller.scrollTop !== before) move();
    onNextFrame(scrollAtEdge);
  };
  const lift = () => {
    isLifted = true;
    hear.lifted();
    onNextFrame(scrollAtEdge);
  };
  const hold = systemClock.after(HOLD_MS, lift);
  const stop = () => {
    hold.cancel();
    over.abort();
  };
  const follow = (event: globalThis.PointerEvent) => {
    if (event.pointerId !== pointerId) return;
    const isDropped = event.type === "pointerup";
    if (event.type !== "pointercancel") [x, y] = [event.clientX, event.clientY];
    if (isLifted) move();
    const isScrolling = !isLifted && Math.hypot(x - startX, y - startY) > SLOP;
    if (event.type === "pointermove" && !isScrolling) return;
    stop();
    hear.ended(isDropped);
  };
  for (const type of ["pointermove", "pointerup", "pointercancel"] as const) {
    window.addEventListener(type, follow, { signal, capture: true });
  }
  // On the touched part itself: it may leave the document when the cell is lifted, and then nobody else hears of the finger.
  const keepStill = (touch: Event) => isLifted && touch.preventDefault();
  target.addEventListener("touchmove", keepStill, { signal, passive: false });
  if ((target as Element).closest("[data-grip]")) {
    hold.cancel();
    lift();
  }
  return stop;
}

/** The way that a cell can go without leaving the others. */
function keepInside(places: readonly DOMRect[], own: DOMRect, x: number, y: number): { x: number; y: number } {
  const clamp = (way: number, start: "left" | "top") => {
    const starts = places.map((place) => place[start] - own[start]);
    return Math.min(Math.max(way, Math.min(...starts)), Math.max(...starts));
  };
  return { x: clamp(x, "left"), y: clamp(y, "top") };
}

/** The place whose middle is nearest to that of the lifted cell. */
function nearest(places: readonly DOMRect[], from: number, { x, y }: { x: number; y: number }): number {
  const own = places[from]!;
  const distances = places.map((place) => Math.hypot(place.left - own.left - x, place.top - own.top - y));
  return distances.indexOf(Math.min(...distances));
}

function moveOf(drag: Drag, index: number): string {
  const { from, to, places, x, y } = drag;
  if (index === from) return `${x}px ${y}px`;
  const isPassed = index > Math.min(from, to) - 1 && index < Math.max(from, to) + 1;
  const next = isPassed ? index + (to > from ? -1 : 1) : index;
  const move = between(places[index]!, places[next] ?? places[index]!);
  return `${move.x}px ${move.y}px`;
}

function between(from: DOMRect, to: DOMRect): { x: number; y: number } {
  return { x: to.left - from.left, y: to.top - from.top };
}
