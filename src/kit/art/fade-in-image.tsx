import type { ReactNode } from "react";
import styles from "./fade-in-image.module.css";
import { NSkeletonShimmer } from "./skeleton-shimmer.tsx";

/**
 * Fades a picture in when its first frame is there; until then a shimmer holds its place. One that is there
 * from the beginning is simply shown.
 */
export function NFadeInImage({ loaded, children }: { loaded: boolean; children: ReactNode }) {
  return (
    <span className={styles.frame}>
      {!loaded && <NSkeletonShimmer />}
      <span className={`${styles.image} ${loaded ? "" : styles.waiting}`}>{children}</span>
    </span>
  );
}
