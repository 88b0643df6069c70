import { Fragment, type Key, memo, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { useSecondTapsOnGone } from "../../../toolkit/second-taps.tsx";
import styles from "./growing-list.module.css";

/** How many rows come at a time. */
const STEP = 50;

interface Rows<T> {
  readonly items: readonly T[];
  readonly keyOf: (item: T) => Key;
  readonly rowOf: (item: T, index: number) => ReactNode;
}

/**
 * How many rows of a long list to draw, since drawing all at once would take a while. More are added when the person
 * scrolls near `end`, the element behind the rows.
 */
export function useGrowingCount(
  total: number,
  { step, ahead = 2000, scroller }: { step: number; ahead?: number; scroller?: RefObject<HTMLElement | null> },
): { readonly count: number; readonly end: RefObject<HTMLDivElement | null> } {
  const [count, setCount] = useState(step);
  const end = useRef<HTMLDivElement>(null);
  const hasMore = count < total;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new observer tells that the end is still near after a step.
  useEffect(() => {
    if (!hasMore) return;
    const observer = new IntersectionObserver(([entry]) => entry!.isIntersecting && setCount((now) => now + step), {
      root: scroller?.current ?? null,
      rootMargin: `0px 0px ${ahead}px`,
    });
    observer.observe(end.current!);
    return () => observer.disconnect();
  }, [hasMore, count]);
  return { count: Math.min(count, total), end };
}

/** A list that may be long, and scrolls by itself. */
export function GrowingList<T>(rows: Rows<T>) {
  const scroller = useRef<HTMLDivElement>(null);
  const { count, end } = useGrowingCount(rows.items.length, { step: STEP, scroller });
  const dropSecondTap = useSecondTapsOnGone(rows.items.length);
  return (
    <div ref={scroller} className={styles.scroller} onClickCapture={dropSecondTap}>
      <div className={styles.rows}>
        {Array.from({ length: Math.ceil(count / STEP) }, (_, step) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a step is its place, whatever stands there.
          <Step key={step} start={step * STEP} {...rows} />
        ))}
        <div ref={end} className={styles.end} />
      </div>
    </div>
  );
}

/** A component of its own, so that the rows aren't drawn again when others are added. */
const Step = memo(function Step({ start, items, keyOf, rowOf }: Rows<unknown> & { readonly start: number }) {
  return (
    <div className={styles.step}>
      {items.slice(start, start + STEP).map((item, index) => (
        <Fragment key={keyOf(item)}>{rowOf(item, start + index)}</Fragment>
      ))}
    </div>
  );
}) as <T>(props: Rows<T> & { readonly start: number }) => ReactNode;
