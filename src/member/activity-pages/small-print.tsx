import styles from "./small-print.module.css";

/** The rules, as the server writes them. */
export function SmallPrint({ sentences }: { sentences: readonly string[] }) {
  return (
    <div className={styles.print}>
      {sentences.map((sentence) => (
        <p key={sentence}>{sentence}</p>
      ))}
    </div>
  );
}
