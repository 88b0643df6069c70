import styles from "./progress-bar.module.css";

/** How much of a task is done, from 0 to 1. */
export function NProgressBar({ value, label }: { value: number; label?: string }) {
  return <LinearProgress value={value} label={label} className={styles.regular} />;
}

/** Without a `value` the bar shows that something runs whose end isn't known. */
export function LinearProgress(props: {
  value: number | null;
  muted?: boolean;
  label?: string | undefined;
  className?: string;
}) {
  const { value, muted = false, label, className } = props;
  const part = value === null ? null : Math.min(Math.max(value, 0), 1);
  return (
    <div
      className={`${styles.track} ${muted ? styles.muted : ""} ${className ?? ""}`}
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={part === null ? undefined : Math.round(part * 100)}
    >
      <div
        className={part === null ? styles.moving : styles.bar}
        style={part === null ? undefined : { width: `${part * 100}%` }}
      />
    </div>
  );
}
