import {
  type CSSProperties,
  type HTMLAttributes,
  type MouseEvent,
  type PointerEvent,
  useEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { systemClock, type Timer } from "../toolkit/clock.ts";
import { onNextFrame } from "../toolkit/frame-ticker.ts";
import styles from "./grid-order.module.css";
import { runAction } from "./press.tsx";

const HOLD_MS = 350;
const SETTLE_MS = 160;
/** A finger that has moved further before it was lifted is scrolling. */
const SLOP = 10;
/** A cell that is held this near to the upper or lower edge scrolls what it lies in, by SCROLL_STEP pixels a frame. */
const EDGE = 72;
const SCROLL_STEP = 10;

/** The finger or mouse on a cell. */
interface Pointer {
  readonly hold: Timer;
  readonly startX: number;
  readonly startY: number;
  readonly scroller: Element;
  readonly startTop: number;
  x: number;
  y: number;
}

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
 * neighbours make room. Where it has a part with the attribute "data-grip", that part moves it at once. The arrow keys
 * move it too. Spread the result on each cell. The first `fixed` ones stay where they are.
 */
export function useGridOrder(options: {
  count: number;
  columns: number;
  fixed: number;
  onMoved: (from: number, to: number) => unknown;
  /** A cell has been held long enough to be moved. */
  onLifted?: () => void;
}): (index: number) => CellProps {
  const { count, columns, fixed, onMoved, onLifted } = options;
  const [drag, setDrag] = useState<Drag | null>(null);
  const cells = useRef<(HTMLElement | null)[]>([]);
  const pointer = useRef<Pointer | null>(null);
  const settled = useRef<Timer | null>(null);
  const wasHeld = useRef(false);
  const isMoving = useRef(false);
  useEffect(() => {
    // The browser scrolls with a finger unless it is told not to at the very first movement.
    const keep = (event: TouchEvent) => isMoving.current && event.preventDefault();
    document.addEventListener("touchmove", keep, { passive: false });
    return () => {
      document.removeEventListener("touchmove", keep);
      pointer.current?.hold.cancel();
      pointer.current = null;
      settled.current?.cancel();
    };
  }, []);

  const follow = (held: Pointer) => {
    const { x, y } = distanceOf(held);
    setDrag((old) => old && { ...old, x, y, to: Math.max(nearest(old, x, y), fixed) });
  };
  const scrollAtEdge = () => {
    const held = pointer.current;
    if (!held || !isMoving.current) return;
    const { top, bottom } = held.scroller.getBoundingClientRect();
    const step = held.y < top + EDGE ? -SCROLL_STEP : held.y > bottom - EDGE ? SCROLL_STEP : 0;
    if (step !== 0) {
      held.scroller.scrollTop += step;
      follow(held);
    }
    onNextFrame(scrollAtEdge);
  };
  const lift = (index: number, element: Element, pointerId: number) => {
    wasHeld.current = isMoving.current = true;
    onLifted?.();
    element.setPointerCapture(pointerId);
    onNextFrame(scrollAtEdge);
    const places = cells.current.slice(0, count).map((cell) => cell!.getBoundingClientRect());
    setDrag({ from: index, to: index, x: 0, y: 0, places, settling: false });
  };
  const end = (event: PointerEvent) => {
    const held = pointer.current;
    held?.hold.cancel();
    pointer.current = null;
    if (!isMoving.current || !held) return;
    isMoving.current = false;
    // Let go before it was drawn as lifted.
    if (!drag) return setDrag(null);
    // From where the finger was lifted: a slow phone may not have drawn that yet.
    const { x, y } = distanceOf({ ...held, x: event.clientX, y: event.clientY });
    const place = nearest(drag, x, y);
    const to = event.type === "pointerup" ? Math.max(place, fixed) : drag.from;
    setDrag({ ...drag, to, ...between(drag.places[drag.from]!, drag.places[to]!), settling: true });
    settled.current = systemClock.after(SETTLE_MS, () => {
      // Both in one drawing: the cells stand in their new order exactly where they have moved to.
      flushSync(() => {
        if (to !== drag.from) runAction(() => onMoved(drag.from, to));
        setDrag(null);
      });
    });
  };

  return (index) => ({
    ref: (element) => {
      cells.current[index] = element;
    },
    className: drag
      ? `${styles.cell} ${drag.from === index ? styles.lifted : ""} ${drag.settling ? styles.settling : ""}`
      : styles.cell!,
    style: { transform: drag ? moveOf(drag, index) : undefined },
    onPointerDown(event) {
      wasHeld.current = false;
      if (index < fixed || drag || event.button !== 0 || !event.isPrimary) return;
      const { currentTarget, pointerId, clientX: x, clientY: y } = event;
      const scroller = scrollerOf(currentTarget);
      const hold = systemClock.after(HOLD_MS, () => lift(index, currentTarget, pointerId));
      pointer.current = { hold, startX: x, startY: y, scroller, startTop: scroller.scrollTop, x, y };
      if (!(event.target as Element).closest("[data-grip]")) return;
      hold.cancel();
      lift(index, currentTarget, pointerId);
    },
    onPointerMove(event) {
      const held = pointer.current;
      if (!held) return;
      [held.x, held.y] = [event.clientX, event.clientY];
      if (isMoving.current) follow(held);
      else if (Math.hypot(held.x - held.startX, held.y - held.startY) > SLOP) held.hold.cancel();
    },
    onPointerUp: end,
    onPointerCancel: end,
    onContextMenu: (event) => event.preventDefault(),
    onClickCapture(event: MouseEvent) {
      // The click that ends a move presses nothing. The keyboard's clicks have no detail.
      if (wasHeld.current && event.detail > 0) event.stopPropagation();
    },
    onKeyDown(event) {
      const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[event.key];
      const to = index + (step ?? 0);
      if (step === undefined || index < fixed || to < fixed || to >= count || drag) return;
      event.preventDefault();
      flushSync(() => runAction(() => onMoved(index, to)));
      (cells.current[to]!.querySelector<HTMLElement>("button, [role=button]") ?? cells.current[to]!).focus();
    },
  });
}

function scrollerOf(element: Element): Element {
  let scroller = element;
  while (scroller.parentElement && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) {
    scroller = scroller.parentElement;
  }
  return scroller;
}

/** How far the pointer has moved over the grid, scrolling included. */
function distanceOf({ x, y, startX, startY, scroller, startTop }: Pointer): { x: number; y: number } {
  return { x: x - startX, y: y - startY + scroller.scrollTop - startTop };
}

/** The place whose middle is nearest to that of the lifted cell. */
function nearest({ places, from }: Drag, x: number, y: number): number {
  const own = places[from]!;
  const distances = places.map((place) => Math.hypot(place.left - own.left - x, place.top - own.top - y));
  return distances.indexOf(Math.min(...distances));
}

function moveOf(drag: Drag, index: number): string {
  const { from, to, places, x, y, settling } = drag;
  if (index === from) return `translate(${x}px, ${y}px) scale(${settling ? 1 : 1.06})`;
  const isPassed = index > Math.min(from, to) - 1 && index < Math.max(from, to) + 1;
  const next = isPassed ? index + (to > from ? -1 : 1) : index;
  const move = between(places[index]!, places[next] ?? places[index]!);
  return `translate(${move.x}px, ${move.y}px)`;
}

function between(from: DOMRect, to: DOMRect): { x: number; y: number } {
  return { x: to.left - from.left, y: to.top - from.top };
}
