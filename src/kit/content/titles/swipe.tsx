import { type MouseEvent, type PointerEvent, useRef } from "react";

/** How fast a movement must be to count as a swipe, in pixels a second. */
const FLING = 200;
const SLOP = 18;

/**
 * Hears quick movements to the side, by finger or mouse: spread the result on an element whose style has
 * `touch-action: pan-y`. 1 is to the right, whatever the direction of texts.
 */
export function useSwipe(onSwipe: (direction: 1 | -1) => void) {
  const drag = useRef<{ startX: number; x: number; time: number; speed: number; moved: boolean } | null>(null);
  return {
    onPointerDown(event: PointerEvent) {
      if (!event.isPrimary || event.button !== 0) return;
      const { clientX: x, timeStamp: time } = event;
      drag.current = { startX: x, x, time, speed: 0, moved: false };
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      const { current } = drag;
      if (!current || !event.isPrimary) return;
      const took = Math.max(event.timeStamp - current.time, 1);
      // Smoothed: one event that comes late or early says little.
      current.speed += (((event.clientX - current.x) / took) * 1000 - current.speed) * Math.min(took / 40, 1);
      current.x = event.clientX;
      current.time = event.timeStamp;
      if (current.moved || Math.abs(current.x - current.startX) < SLOP) return;
      current.moved = true;
      event.currentTarget.setPointerCapture(event.pointerId);
    },
    onPointerUp(event: PointerEvent) {
      const { current } = drag;
      if (!current?.moved) return;
      const rested = event.timeStamp - current.time > 100;
      if (!rested && Math.abs(current.speed) >= FLING) onSwipe(current.speed > 0 ? 1 : -1);
    },
    onPointerCancel() {
      drag.current = null;
    },
    /** The click that ends a swipe presses nothing. The keyboard's clicks have no detail. */
    onClickCapture(event: MouseEvent) {
      if (drag.current?.moved && event.detail > 0) event.stopPropagation();
      drag.current = null;
    },
  };
}
