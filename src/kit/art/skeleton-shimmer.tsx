import { useRef, useState } from "react";
import { useBoundedMotion } from "./ambient-motion.tsx";
import styles from "./skeleton-shimmer.module.css";

/** Fills its parent while what belongs there is on its way: a band of light that comes to rest in the middle. */
export function NSkeletonShimmer() {
  const element = useRef<HTMLSpanElement>(null);
  const [done, setDone] = useState(false);
  useBoundedMotion(
    element,
    {
      keyframes: { transform: ["translateX(-80%)", "translateX(80%)"] },
      periodMs: 1400,
      budgetMs: 10_000,
      pseudoElement: "::after",
    },
    () => setDone(true),
  );
  return <span ref={element} className={`${styles.shimmer} ${done ? styles.done : ""}`} aria-hidden="true" />;
}
