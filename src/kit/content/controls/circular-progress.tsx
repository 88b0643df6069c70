import styles from "./circular-progress.module.css";

/** A turning arc in the colour of the text around it, for as long as something runs. */
export function CircularProgress(props: { size: number; strokeWidth?: number; label?: string }) {
  const { size, strokeWidth = 2, label } = props;
  return (
    <span
      className={styles.arc}
      style={{ width: size, height: size, borderWidth: strokeWidth }}
      role="progressbar"
      aria-label={label}
      aria-hidden={!label}
    />
  );
}
