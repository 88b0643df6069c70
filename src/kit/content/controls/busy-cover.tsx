import styles from "./busy-cover.module.css";
import { CircularProgress } from "./circular-progress.tsx";

/** Lies over the picture of an item that the person has tapped, until the item opens. */
export function BusyCover() {
  return (
    <span className={styles.cover}>
      <CircularProgress size={24} />
    </span>
  );
}
