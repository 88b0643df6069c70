import { type CSSProperties, type PointerEvent, type ReactNode, type Ref, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { systemClock, type Timer } from "../toolkit/clock.ts";
import { onNextFrame } from "../toolkit/frame-ticker.ts";
import styles from "./reordering.module.css";

const SETTLE_MS = 160;
/** A row dragged this near to the upper or lower edge scrolls the list, by SCROLL_STEP pixels a frame. */
const EDGE = 72;
const SCROLL_STEP = 10;

interface Place {
  readonly top: number;
  readonly height: number;
}

/** The row that is dragged: `offset` pixels away from its place. Let go now, it would land at `to`. */
interface Drag {
  readonly from: number;
  readonly to: number;
  readonly offset: number;
  readonly places: readonly Place[];
  readonly settling: boolean;
}

export interface Reordering {
  /** For the element around each row. */
  row(index: number): { ref: Ref<HTMLDivElement>; className: string; style: CSSProperties };
  /** What a row is dragged by. The arrow keys move it too. */
  handle(index: number, label: string): ReactNode;
}

/** Lets a person put the rows of a list into an order. `onMoved` gets the row's old and its new place. */
export function useReordering(count: number, onMoved: (from: number, to: number) => void): Reordering {
  const [drag, setDrag] = useState<Drag | null>(null);
  const rows = useRef<(HTMLElement | null)[]>([]);
  const pointer = useRef<Pointer | null>(null);
  const settled = useRef<Timer | null>(null);
  useEffect(
    () => () => {
      pointer.current = null;
      settled.current?.cancel();
    },
    [],
  );

  const follow = () => {
    if (!pointer.current) return;
    const { offset } = pointer.current;
    setDrag((old) => old && { ...old, offset, to: placeAt(old, offset) });
  };
  const scrollAtEdge = () => {
    if (pointer.current?.scrollAtEdge()) {
      follow();
      onNextFrame(scrollAtEdge);
    } else if (pointer.current) pointer.current.scrolls = false;
  };
  const start = (event: PointerEvent<HTMLElement>, index: number) => {
    if (drag || event.button !== 0 || !event.isPrimary) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    pointer.current = new Pointer(event);
    const places = rows.current.slice(0, count).map((row) => row!.getBoundingClientRect());
    setDrag({ from: index, to: index, offset: 0, places, settling: false });
  };
  const move = (event: PointerEvent) => {
    if (!pointer.current) return;
    pointer.current.y = event.clientY;
    follow();
    if (pointer.current.scrolls) return;
    pointer.current.scrolls = true;
    onNextFrame(scrollAtEdge);
  };
  const end = (event: PointerEvent) => {
    const held = pointer.current;
    if (!drag || !held) return;
    pointer.current = null;
    held.y = event.clientY;
    // Where the finger has left, which a slow phone may not have drawn yet.
    const to = event.type === "pointerup" ? placeAt(drag, held.offset) : drag.from;
    setDrag({ ...drag, to, offset: distanceTo(drag, to), settling: true });
    settled.current = systemClock.after(SETTLE_MS, () => {
      // Both in one drawing: the rows stand in their new order exactly where they have moved to.
      flushSync(() => {
        if (to !== drag.from) onMoved(drag.from, to);
        setDrag(null);
      });
    });
  };

  return {
    row: (index) => ({
      ref: (element) => {
        rows.current[index] = element;
      },
      className: `${styles.row} ${drag ? styles.moving : ""} ${drag?.from === index ? styles.dragged : ""} ${drag?.settling ? styles.settling : ""}`,
      style: drag ? { transform: `translateY(${drag.from === index ? drag.offset : shiftOf(drag, index)}px)` } : {},
    }),
    handle: (index, label) => (
      <button
        type="button"
        className={styles.handle}
        title={label}
        aria-label={label}
        onPointerDown={(event) => start(event, index)}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
        onKeyDown={(event) => {
          const to = index + ({ ArrowUp: -1, ArrowDown: 1 }[event.key] ?? 0);
          if (to === index || to < 0 || to >= count || drag) return;
          event.preventDefault();
          const button = event.currentTarget;
          flushSync(() => onMoved(index, to));
          // The button has moved in the document, which takes the focus from it.
          button.focus();
        }}
      >
        <NIcon glyph={glyphs.gripVertical} size={20} />
      </button>
    ),
  };
}

/** The finger or mouse that drags, and the list that scrolls under it. */
class Pointer {
  readonly #startY: number;
  readonly #scroller: Element;
  readonly #startTop: number;
  y: number;
  /** Whether each frame checks if the pointer is near an edge. */
  scrolls = false;

  constructor({ clientY, currentTarget }: PointerEvent<HTMLElement>) {
    let scroller: Element = currentTarget;
    while (scroller.parentElement && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) {
      scroller = scroller.parentElement;
    }
    this.#scroller = scroller;
    this.#startTop = scroller.scrollTop;
    this.#startY = this.y = clientY;
  }

  /** How far the pointer has moved over the list, scrolling included. */
  get offset(): number {
    return this.y - this.#startY + this.#scroller.scrollTop - this.#startTop;
  }

  /** Scrolls one step if the pointer is near an edge. False when the list didn't move. */
  scrollAtEdge(): boolean {
    const { top, bottom } = this.#scroller.getBoundingClientRect();
    const before = this.#scroller.scrollTop;
    if (this.y < top + EDGE) this.#scroller.scrollTop -= SCROLL_STEP;
    else if (this.y > bottom - EDGE) this.#scroller.scrollTop += SCROLL_STEP;
    return this.#scroller.scrollTop !== before;
  }
}

/** Where the dragged row lands: beyond every other row that it covers by half. */
function placeAt({ places, from }: Drag, offset: number): number {
  const top = places[from]!.top + offset;
  const bottom = top + places[from]!.height;
  const above = places.findIndex((place, index) => index < from && top < place.top + place.height / 2);
  if (above >= 0) return above;
  const below = places.findLastIndex((place, index) => index > from && bottom > place.top + place.height / 2);
  return Math.max(below, from);
}

function distanceTo({ places, from }: Drag, to: number): number {
  const passed = to > from ? places.slice(from + 1, to + 1) : places.slice(to, from);
  return Math.sign(to - from) * passed.reduce((sum, { height }) => sum + height, 0);
}

/** How far another row makes room for the dragged one. */
function shiftOf({ places, from, to }: Drag, index: number): number {
  const { height } = places[from]!;
  if (index > from && index <= to) return -height;
  return index < from && index >= to ? height : 0;
}
