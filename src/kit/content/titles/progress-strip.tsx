import styles from "./progress-strip.module.css";

/** How much of something has been watched: a thin line along the lower edge of its picture. */
export function NProgressStrip({ value }: { value: number }) {
  return (
    <span className={styles.track}>
      <span className={styles.bar} style={{ width: `${Math.min(Math.max(value, 0), 1) * 100}%` }} />
    </span>
  );
}
