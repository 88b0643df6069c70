import { hasPoints } from "../rewards.ts";
import styles from "./small-print.module.css";

/** The rules, as the server writes them: with numbers of points, which a brand may not show. */
export function SmallPrint({ sentences }: { sentences: readonly string[] }) {
  if (!hasPoints()) return null;
  return (
    <div className={styles.print}>
      {sentences.map((sentence) => (
        <p key={sentence}>{sentence}</p>
      ))}
    </div>
  );
}
