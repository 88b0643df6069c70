import type { CSSProperties, ReactNode } from "react";
import styles from "./mascot-on-edge.module.css";

/**
 * The brand's character holds what lies below: its head looks over the edge, two paws on the rim. `children` are its
 * faces, `size` high, one over the other; their owner decides which one is seen. Its place has the height that shows.
 */
export function NMascotOnEdge(props: { size: number; className?: string | undefined; children: ReactNode }) {
  const { size, className = "", children } = props;
  return (
    <div
      className={`${styles.mascot} ${className}`}
      style={{ "--unit": `${size / 120}px` } as CSSProperties}
      aria-hidden="true"
    >
      <div className={styles.head}>{children}</div>
      <span className={styles.paw} />
      <span className={styles.paw} />
    </div>
  );
}
