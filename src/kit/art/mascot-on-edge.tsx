import type { CSSProperties, ReactNode } from "react";
import styles from "./mascot-on-edge.module.css";

/**
 * The brand's character looks over the upper edge of the element below, with two paws on the rim. `children` are its
 * faces, `size` high, one over the other; the caller decides which of them is seen. In the layout it takes only the
 * height of the part that can be seen.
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
