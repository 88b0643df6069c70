import { type PointerEvent, type RefObject, useEffect, useLayoutEffect, useRef } from "react";

/** A pull that ends faster than this, in pixels a millisecond, decides by its direction. */
const FLING = 0.5;

/** How an element reacts to being pulled. Distances and directions are positive downwards. */
export interface PullTarget {
  /** Whether the element can move this way itself. If not, its content scrolls. */
  canMove(direction: 1 | -1): boolean;
  move(distance: number): void;
  /** The finger has let go: in a fast movement up or down, or 0 at rest. */
  end(fling: -1 | 0 | 1): void;
}

/**
 * Lets a finger pull an element up or down from anywhere on it, unless the content under the finger can still scroll
 * that way. A mouse selects text there, so it pulls by a handle: spread the result on that.
 */
export function usePull(pulled: RefObject<HTMLElement | null>, target: PullTarget | null) {
  const latest = useRef(target);
  useLayoutEffect(() => {
    latest.current = target;
  });
  const enabled = target !== null;
  useEffect(() => {
    const element = pulled.current;
    if (!element || !enabled) return;
    let pull: Pull | null = null;
    let start: Touch | null = null;
    const onStart = (event: TouchEvent) => {
      start = event.touches.length === 1 ? event.touches[0]! : null;
    };
    const onMove = (event: TouchEvent) => {
      const touch = event.touches[0]!;
      if (start) {
        // The browser scrolls unless the very first movement is taken from it.
        const [x, y] = [touch.clientX - start.clientX, touch.clientY - start.clientY];
        const direction = y > 0 ? 1 : -1;
        // An element inside may have taken the movement already.
        const isFree = !event.defaultPrevented && Math.abs(y) > Math.abs(x);
        const isOurs = isFree && latest.current?.canMove(direction);
        if (isOurs && !scrollsItself(event.target as Element, element, direction)) {
          pull = new Pull(touch.clientY, event.timeStamp);
          // A pull is no press on the control under the finger.
          event.target!.dispatchEvent(new PointerEvent("pointercancel", { bubbles: true }));
        }
        start = null;
      }
      if (!pull) return;
      event.preventDefault();
      latest.current?.move(pull.moveTo(touch.clientY, event.timeStamp));
    };
    const onEnd = (event: TouchEvent) => {
      if (pull) latest.current?.end(pull.flingAt(event.timeStamp));
      pull = null;
      start = null;
    };
    element.addEventListener("touchstart", onStart, { passive: true });
    element.addEventListener("touchmove", onMove, { passive: false });
    element.addEventListener("touchend", onEnd);
    element.addEventListener("touchcancel", onEnd);
    return () => {
      element.removeEventListener("touchstart", onStart);
      element.removeEventListener("touchmove", onMove);
      element.removeEventListener("touchend", onEnd);
      element.removeEventListener("touchcancel", onEnd);
    };
  }, [pulled, enabled]);

  const mousePull = useRef<Pull | null>(null);
  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (!enabled || event.pointerType !== "mouse" || event.button !== 0) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      mousePull.current = new Pull(event.clientY, event.timeStamp);
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (mousePull.current) latest.current?.move(mousePull.current.moveTo(event.clientY, event.timeStamp));
    },
    onLostPointerCapture(event: PointerEvent<HTMLElement>) {
      if (mousePull.current) latest.current?.end(mousePull.current.flingAt(event.timeStamp));
      mousePull.current = null;
    },
  };
}

class Pull {
  #at: number;
  #time: number;
  #speed = 0;

  constructor(at: number, time: number) {
    this.#at = at;
    this.#time = time;
  }

  moveTo(at: number, time: number): number {
    const moved = at - this.#at;
    const took = Math.max(time - this.#time, 1);
    // Smoothed: one event that comes late or early says little.
    this.#speed += (moved / took - this.#speed) * Math.min(took / 40, 1);
    this.#at = at;
    this.#time = time;
    return moved;
  }

  flingAt(time: number): -1 | 0 | 1 {
    if (time - this.#time > 100 || Math.abs(this.#speed) < FLING) return 0;
    return this.#speed < 0 ? -1 : 1;
  }
}

/** Whether something under the finger takes the movement: a list, or a control that is dragged. */
function scrollsItself(touched: Element, pulled: Element, direction: 1 | -1): boolean {
  for (let element: Element | null = touched; element && element !== pulled; element = element.parentElement) {
    const style = getComputedStyle(element);
    if (style.touchAction === "none") return true;
    if (direction > 0 && element.scrollTop > 0 && /auto|scroll/.test(style.overflowY)) return true;
  }
  return false;
}
