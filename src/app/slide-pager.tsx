import { Children, type CSSProperties, type PointerEvent, type ReactNode, useRef, useState } from "react";
import styles from "./slide-pager.module.css";

/** A finger that has moved less is pressing, one that moves up or down first is scrolling. */
const SLOP = 10;
/** A swipe over more than this part of the width turns to the next slide. */
const TURN = 0.2;

interface Swipe {
  readonly x: number;
  readonly y: number;
  isTurning: boolean;
}

/** Slides as wide as the pager, one of them in sight. A swipe leads to its neighbours. */
export function SlidePager(props: { current: number; onChanged: (index: number) => void; children: ReactNode }) {
  const { current, onChanged, children } = props;
  const count = Children.count(children);
  const swipe = useRef<Swipe | null>(null);
  const [offset, setOffset] = useState<number | null>(null);

  const onMove = (event: PointerEvent<HTMLElement>) => {
    const start = swipe.current;
    if (!start) return;
    const x = event.clientX - start.x;
    if (!start.isTurning) {
      if (Math.abs(event.clientY - start.y) > SLOP) swipe.current = null;
      if (Math.abs(x) <= SLOP || !swipe.current) return;
      start.isTurning = true;
      event.currentTarget.setPointerCapture(event.pointerId);
    }
    const hasNeighbour = x > 0 ? current > 0 : current < count - 1;
    setOffset(hasNeighbour ? x : x / 4);
  };
  const onEnd = (event: PointerEvent<HTMLElement>) => {
    const turned = swipe.current?.isTurning && event.type === "pointerup" ? event.clientX - swipe.current.x : 0;
    swipe.current = null;
    setOffset(null);
    const next = current - Math.sign(turned);
    if (Math.abs(turned) > TURN * event.currentTarget.clientWidth && next >= 0 && next < count) onChanged(next);
  };
  return (
    <div
      className={styles.pager}
      onPointerDown={(event) => {
        if (event.isPrimary) swipe.current = { x: event.clientX, y: event.clientY, isTurning: false };
      }}
      onPointerMove={onMove}
      onPointerUp={onEnd}
      onPointerCancel={onEnd}
    >
      <div
        className={`${styles.slides} ${offset === null ? "" : styles.pulled}`}
        style={{ "--current": current, "--offset": `${offset ?? 0}px` } as CSSProperties}
      >
        {Children.map(children, (slide, index) => (
          <div className={styles.slide} inert={index !== current}>
            {slide}
          </div>
        ))}
      </div>
    </div>
  );
}
