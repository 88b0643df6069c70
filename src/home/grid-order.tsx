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
import { runAction } from "../kit/press.tsx";
import { systemClock, type Timer } from "../toolkit/clock.ts";
import styles from "./grid-order.module.css";

const HOLD_MS = 350;
const SETTLE_MS = 160;
/** A finger that has moved further before it was lifted is scrolling. */
const SLOP = 10;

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
 * Lets a person put the cells of a grid into an order: a cell that is held can be moved, its neighbours make room. The
 * arrow keys move it too. Spread the result on each cell. The first `fixed` ones stay where they are.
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
  const start = useRef<{ x: number; y: number; hold: Timer } | null>(null);
  const settled = useRef<Timer | null>(null);
  const wasHeld = useRef(false);
  const isMoving = useRef(false);
  useEffect(() => {
    // The browser scrolls with a finger unless it is told not to at the very first movement.
    const keep = (event: TouchEvent) => isMoving.current && event.preventDefault();
    document.addEventListener("touchmove", keep, { passive: false });
    return () => {
      document.removeEventListener("touchmove", keep);
      start.current?.hold.cancel();
      settled.current?.cancel();
    };
  }, []);

  const lift = (index: number, element: Element, pointer: number) => {
    wasHeld.current = isMoving.current = true;
    onLifted?.();
    element.setPointerCapture(pointer);
    const places = cells.current.slice(0, count).map((cell) => cell!.getBoundingClientRect());
    setDrag({ from: index, to: index, x: 0, y: 0, places, settling: false });
  };
  const end = (event: PointerEvent) => {
    const begin = start.current;
    begin?.hold.cancel();
    start.current = null;
    if (!isMoving.current || !drag || !begin) return;
    isMoving.current = false;
    // From where the finger was lifted: a slow phone may not have drawn that yet.
    const place = nearest(drag, event.clientX - begin.x, event.clientY - begin.y);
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
      start.current = { x, y, hold: systemClock.after(HOLD_MS, () => lift(index, currentTarget, pointerId)) };
    },
    onPointerMove(event) {
      const { current } = start;
      if (!current) return;
      const [x, y] = [event.clientX - current.x, event.clientY - current.y];
      if (isMoving.current) setDrag((old) => old && { ...old, x, y, to: Math.max(nearest(old, x, y), fixed) });
      else if (Math.hypot(x, y) > SLOP) current.hold.cancel();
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
