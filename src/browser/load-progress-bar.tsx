import styles from "./load-progress-bar.module.css";

/** Shows how far a page has loaded, from 0 to 1. Hidden at 1, and without a value. */
export function LoadProgressBar({ value }: { value: number | null }) {
  const loads = value !== null && value < 1;
  const filled = Math.min(Math.max(value ?? 0, 0), 1);
  return (
    <div className={`${styles.bar} ${loads ? styles.loading : ""}`} aria-hidden="true">
      <div className={styles.filled} style={loads ? { transform: `scaleX(${filled})` } : undefined} />
    </div>
  );
}
