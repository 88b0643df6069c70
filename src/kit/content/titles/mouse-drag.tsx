import { type MouseEvent, type PointerEvent, type RefObject, useRef } from "react";

/** A mouse that has moved fewer pixels is pressing and not dragging. */
const SLOP = 6;

/** Lets a mouse drag a scroller sideways, as fingers do by themselves: spread the result on it. */
export function useMouseDrag(scroller: RefObject<HTMLElement | null>) {
  const start = useRef<{ x: number; left: number; moved: boolean } | null>(null);
  return {
    onPointerDown(event: PointerEvent) {
      if (event.pointerType !== "mouse" || event.button !== 0) return;
      start.current = { x: event.clientX, left: scroller.current!.scrollLeft, moved: false };
    },
    onPointerMove(event: PointerEvent) {
      const drag = start.current;
      if (!drag || event.pointerType !== "mouse") return;
      if (event.buttons === 0) {
        start.current = null;
        return;
      }
      const distance = event.clientX - drag.x;
      if (!drag.moved) {
        if (Math.abs(distance) < SLOP) return;
        drag.moved = true;
        scroller.current!.setPointerCapture(event.pointerId);
      }
      scroller.current!.scrollLeft = drag.left - distance;
    },
    /** The click that ends a drag presses nothing. */
    onClickCapture(event: MouseEvent) {
      // The keyboard's clicks have no detail.
      if (start.current?.moved && event.detail > 0) event.stopPropagation();
      start.current = null;
    },
    /** The browser would drag pictures and links out of the strip. */
    onDragStart(event: MouseEvent) {
      event.preventDefault();
    },
  };
}
