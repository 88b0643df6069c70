/*
 * Shows six placeholder blocks where the first covers will stand, hidden from assistive technology
 * because they hold nothing to read.
 */
import { NSkeleton } from "../../kit/shells/skeleton.tsx";
import styles from "./feed-skeleton.module.css";

/** Holds the place of the first titles. */
export function FeedSkeleton() {
  return (
    <div className={styles.rows} aria-hidden="true">
      {["a", "b", "c", "d", "e", "f"].map((key) => (
        <div key={key} className={styles.cover}>
          <NSkeleton block />
        </div>
      ))}
    </div>
  );
}
