import { useRef, useState } from "react";
import { useBoundedMotion } from "./ambient-motion.tsx";
import styles from "./skeleton-shimmer.module.css";

/** Fills its parent while the content loads: a moving band of light, which comes to rest in the middle. */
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
