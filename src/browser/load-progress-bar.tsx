import styles from "./load-progress-bar.module.css";

/** How far a page has loaded, from 0 to 1; nothing is seen without a value, or when it is there. */
export function LoadProgressBar({ value }: { value: number | null }) {
  const loads = value !== null && value < 1;
  const filled = Math.min(Math.max(value ?? 0, 0), 1);
  return (
    <div className={`${styles.bar} ${loads ? styles.loading : ""}`} aria-hidden="true">
      <div className={styles.filled} style={loads ? { transform: `scaleX(${filled})` } : undefined} />
    </div>
  );
}
