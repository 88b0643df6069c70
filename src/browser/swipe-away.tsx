import { type PointerEvent, type ReactNode, useRef } from "react";
import { reducedMotion } from "../theme/motion.ts";
import styles from "./swipe-away.module.css";

/** How far something must be pushed for it to be meant, as a part of its width. */
const AWAY = 0.4;
/** A push that ends faster than this, in pixels a millisecond, counts wherever it ends. */
const FLING = 0.5;
const SLOP = 18;
/** A finger that has rested for so long does something else. */
const HOLD_MS = 500;
const LEAVE_MS = 180;

interface Swipe {
  readonly pointer: number;
  readonly startX: number;
  readonly startY: number;
  moving: boolean;
  x: number;
  time: number;
  speed: number;
}

/** Lets its content be pushed out to either side; `onAway` then removes it for good. It fills its parent. */
export function SwipeAway({ onAway, children }: { onAway: () => void; children: ReactNode }) {
  const swipe = useRef<Swipe | null>(null);
  const moveBy = (element: HTMLElement, distance: number) => {
    element.style.transform = distance === 0 ? "" : `translateX(${distance}px)`;
    element.style.opacity = distance === 0 ? "" : String(1 - Math.min(Math.abs(distance) / element.offsetWidth, 0.9));
  };

  const start = ({ button, isPrimary, pointerId, clientX, clientY, timeStamp }: PointerEvent) => {
    if (button !== 0 || !isPrimary) return;
    const at = { startX: clientX, startY: clientY, x: clientX, time: timeStamp };
    swipe.current = { pointer: pointerId, ...at, moving: false, speed: 0 };
  };
  const move = (event: PointerEvent<HTMLElement>) => {
    const current = swipe.current;
    if (current?.pointer !== event.pointerId) return;
    const { clientX, clientY, timeStamp, currentTarget } = event;
    const distance = clientX - current.startX;
    if (!current.moving) {
      if (Math.hypot(distance, clientY - current.startY) < SLOP) return;
      // Up and down belongs to the list.
      if (Math.abs(distance) < Math.abs(clientY - current.startY) || timeStamp - current.time > HOLD_MS) {
        swipe.current = null;
        return;
      }
      current.moving = true;
      // From here on nothing inside is pressed any more.
      currentTarget.setPointerCapture(event.pointerId);
    }
    const took = Math.max(timeStamp - current.time, 1);
    current.speed += ((clientX - current.x) / took - current.speed) * Math.min(took / 40, 1);
    Object.assign(current, { x: clientX, time: timeStamp });
    moveBy(currentTarget, distance);
  };
  const end = (event: PointerEvent<HTMLElement>) => {
    const current = swipe.current;
    swipe.current = null;
    if (!current?.moving) return;
    const element = event.currentTarget;
    const distance = current.x - current.startX;
    const isFlung = event.timeStamp - current.time < 100 && Math.abs(current.speed) > FLING;
    const isAway =
      event.type === "pointerup" &&
      (isFlung ? Math.sign(current.speed) === Math.sign(distance) : Math.abs(distance) > AWAY * element.offsetWidth);
    const { transform, opacity } = element.style;
    const goal = isAway
      ? { transform: `translateX(${Math.sign(distance) * 120}%)`, opacity: 0 }
      : { transform: "none" };
    const way = element.animate(
      [
        { transform, opacity },
        { opacity: 1, ...goal },
      ],
      {
        duration: reducedMotion() ? 0 : LEAVE_MS,
        easing: "ease-out",
        fill: isAway ? "forwards" : "none",
      },
    );
    moveBy(element, 0);
    if (isAway) way.onfinish = onAway;
  };
  return (
    <div className={styles.content} onPointerDown={start} onPointerMove={move} onPointerUp={end} onPointerCancel={end}>
      {children}
    </div>
  );
}
