import { Fragment, type Key, type ReactNode, useEffect, useRef, useState } from "react";
import styles from "./growing-list.module.css";

const STEP = 50;

/**
 * A list that may be long, and scrolls by itself. Rows join it as one comes near them, since all at once would
 * take a while.
 */
export function GrowingList<T>(props: {
  items: readonly T[];
  keyOf: (item: T) => Key;
  rowOf: (item: T, index: number) => ReactNode;
}) {
  const { items, keyOf, rowOf } = props;
  const [shown, setShown] = useState(STEP);
  const scroller = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const hasMore = shown < items.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new observer tells that the end is still near after a step.
  useEffect(() => {
    if (!hasMore) return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry!.isIntersecting) setShown((count) => count + STEP);
      },
      { root: scroller.current, rootMargin: "0px 0px 2000px" },
    );
    observer.observe(end.current!);
    return () => observer.disconnect();
  }, [hasMore, shown]);
  return (
    <div ref={scroller} className={styles.scroller}>
      <div className={styles.rows}>
        {items.slice(0, shown).map((item, index) => (
          <Fragment key={keyOf(item)}>{rowOf(item, index)}</Fragment>
        ))}
        <div ref={end} className={styles.end} />
      </div>
    </div>
  );
}
