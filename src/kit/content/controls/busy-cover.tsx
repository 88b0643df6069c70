import styles from "./busy-cover.module.css";
import { CircularProgress } from "./circular-progress.tsx";

/** Lies over the picture of what somebody has tapped, as long as that is on its way. */
export function BusyCover() {
  return (
    <span className={styles.cover}>
      <CircularProgress size={24} />
    </span>
  );
}
