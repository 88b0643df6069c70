import type { ReactNode } from "react";
import styles from "./fade-in-image.module.css";
import { NSkeletonShimmer } from "./skeleton-shimmer.tsx";

/**
 * Fades a picture in when its first frame is there; until then a shimmer holds its place. One that is there
 * from the beginning is simply shown, also where that is only found out while it is drawn for the first time
 * (`atOnce`).
 */
export function NFadeInImage(props: { loaded: boolean; atOnce?: boolean; children: ReactNode }) {
  const { loaded, atOnce, children } = props;
  const look = [styles.image, !loaded && styles.waiting, atOnce && styles.atOnce].filter(Boolean).join(" ");
  return (
    <span className={styles.frame}>
      {!loaded && <NSkeletonShimmer />}
      <span className={look}>{children}</span>
    </span>
  );
}
