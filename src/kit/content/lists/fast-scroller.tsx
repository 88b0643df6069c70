import { type CSSProperties, type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from "react";
import type { ValueListenable } from "../../../toolkit/change-notifier.ts";
import { useValue } from "../../../toolkit/use-value.ts";
import { itemUnder, type ScrollMark, shownMarks, thumbPlace } from "./fast-scroll-places.ts";
import styles from "./fast-scroller.module.css";

interface TrackProps {
  readonly itemCount: number;
  /** The first item that can be seen. */
  readonly currentIndex: ValueListenable<number>;
  /** Brings an item to the top of the list. */
  readonly onJump: (index: number) => void;
  /** Stands beside the thumb while it is dragged. */
  readonly bubbleLabel?: ((index: number) => string) | null;
  /** Where the sections of the list begin, in its order. */
  readonly marks?: readonly ScrollMark[];
  readonly semanticLabel: string;
}

/** How far a step by keyboard or screen reader leads. */
const STEP = 200;

/** Gives a long list a thumb that leads to any place in it. The list follows when it is let go. */
export function NFastScroller({
  minItemCount = 200,
  children,
  ...track
}: TrackProps & { minItemCount?: number; children: ReactNode }) {
  return (
    <div className={styles.frame}>
      {children}
      {track.itemCount >= minItemCount && <Track {...track} />}
    </div>
  );
}

function Track(props: TrackProps) {
  const { itemCount, currentIndex, onJump, bubbleLabel, marks = [], semanticLabel } = props;
  const track = useRef<HTMLDivElement>(null);
  const current = useValue(currentIndex);
  /** The item under the finger while it drags. */
  const [dragged, setDragged] = useState<number | null>(null);
  const index = dragged ?? current;
  /** Where the list was last sent. */
  const jumped = useRef(0);

  const indexUnder = (event: PointerEvent<HTMLElement>) => {
    const { top, height } = event.currentTarget.getBoundingClientRect();
    return itemUnder(event.clientY - top, height, itemCount);
  };
  const jumpUnder = (event: PointerEvent<HTMLElement>) => {
    jumped.current = indexUnder(event);
    onJump(jumped.current);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const targets: Record<string, number> = {
      ArrowDown: current + STEP,
      ArrowUp: current - STEP,
      Home: 0,
      End: itemCount - 1,
    };
    const target = targets[event.key];
    if (target === undefined) return;
    event.preventDefault();
    onJump(Math.min(Math.max(target, 0), itemCount - 1));
  };
  const placeOf = (at: number) => ({ "--place": thumbPlace(at, itemCount) }) as CSSProperties;
  return (
    <>
      {dragged !== null && (
        <div className={styles.labels} aria-hidden="true">
          {shownMarks(marks, track.current!.clientHeight, itemCount).map(([at, label]) => (
            <span key={at} className={`${styles.label} ${styles.mark}`} style={placeOf(at)}>
              {label}
            </span>
          ))}
          {bubbleLabel && (
            <span className={`${styles.label} ${styles.bubble}`} style={placeOf(dragged)}>
              {bubbleLabel(dragged)}
            </span>
          )}
        </div>
      )}
      <div
        ref={track}
        className={`${styles.track} ${dragged === null ? "" : styles.dragged}`}
        role="slider"
        tabIndex={0}
        aria-label={semanticLabel}
        aria-orientation="vertical"
        aria-valuemin={1}
        aria-valuemax={itemCount}
        aria-valuenow={index + 1}
        aria-valuetext={bubbleLabel?.(index)}
        onKeyDown={onKeyDown}
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture(event.pointerId);
          jumpUnder(event);
        }}
        onPointerMove={(event) => {
          if (event.currentTarget.hasPointerCapture(event.pointerId)) setDragged(indexUnder(event));
        }}
        onPointerUp={(event) => {
          // The event tells where the finger has left; a slow phone may not have drawn `dragged` yet.
          const isHeld = event.currentTarget.hasPointerCapture(event.pointerId);
          if (isHeld && indexUnder(event) !== jumped.current) jumpUnder(event);
        }}
        onLostPointerCapture={() => setDragged(null)}
      >
        <span className={styles.thumb} style={placeOf(index)} />
      </div>
    </>
  );
}
