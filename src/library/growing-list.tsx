import { Fragment, type Key, memo, type ReactNode, useEffect, useRef, useState } from "react";
import styles from "./growing-list.module.css";

/** So many rows come at a time. */
const STEP = 50;

interface Rows<T> {
  readonly items: readonly T[];
  readonly keyOf: (item: T) => Key;
  readonly rowOf: (item: T, index: number) => ReactNode;
}

/**
 * A list that may be long, and scrolls by itself. Rows join it as one comes near them, since all at once would
 * take a while.
 */
export function GrowingList<T>(rows: Rows<T>) {
  const [steps, setSteps] = useState(1);
  const scroller = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const allSteps = Math.ceil(rows.items.length / STEP);
  const hasMore = steps < allSteps;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new observer tells that the end is still near after a step.
  useEffect(() => {
    if (!hasMore) return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry!.isIntersecting) setSteps((count) => count + 1);
      },
      { root: scroller.current, rootMargin: "0px 0px 2000px" },
    );
    observer.observe(end.current!);
    return () => observer.disconnect();
  }, [hasMore, steps]);
  return (
    <div ref={scroller} className={styles.scroller}>
      <div className={styles.rows}>
        {Array.from({ length: Math.min(steps, allSteps) }, (_, step) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a step is its place, whatever stands there.
          <Step key={step} start={step * STEP} {...rows} />
        ))}
        <div ref={end} className={styles.end} />
      </div>
    </div>
  );
}

/** Isn't drawn again because others join. */
const Step = memo(function Step({ start, items, keyOf, rowOf }: Rows<unknown> & { readonly start: number }) {
  return (
    <div className={styles.step}>
      {items.slice(start, start + STEP).map((item, index) => (
        <Fragment key={keyOf(item)}>{rowOf(item, start + index)}</Fragment>
      ))}
    </div>
  );
}) as <T>(props: Rows<T> & { readonly start: number }) => ReactNode;
