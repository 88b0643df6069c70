import styles from "./skeleton.module.css";

/** A grey shape in place of content that is still loading: a row of a list, or a whole `block`. */
export function NSkeleton({ block = false }: { block?: boolean }) {
  if (block) return <div className={`${styles.shape} ${styles.block}`} aria-hidden="true" />;
  return (
    <div className={styles.row} aria-hidden="true">
      <div className={`${styles.shape} ${styles.picture}`} />
      <div className={styles.texts}>
        <div className={`${styles.shape} ${styles.title}`} />
        <div className={`${styles.shape} ${styles.subtitle}`} />
      </div>
    </div>
  );
}
