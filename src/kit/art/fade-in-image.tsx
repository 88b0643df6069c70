import type { ReactNode } from "react";
import styles from "./fade-in-image.module.css";
import { NSkeletonShimmer } from "./skeleton-shimmer.tsx";

/**
 * Fades a picture in when it has loaded; until then a shimmer holds its place. A picture that is `loaded` from the
 * beginning doesn't fade in. With `atOnce` neither does one that turns out to be there when it is first drawn.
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
