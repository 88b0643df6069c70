import styles from "./skeleton.module.css";

/** Holds the place of something that is still to come: of a row of a list, or of a whole `block`. */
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
