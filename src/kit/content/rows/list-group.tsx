import type { ReactNode } from "react";
import { useTheme } from "../../use-theme.tsx";
import styles from "./list-group.module.css";

/** Rows that belong together, as one block in the look of the skin. */
export function NListGroup({ title, children }: { title?: string | null; children: ReactNode }) {
  const { surfaceStyle } = useTheme().tokens;
  return (
    <section className={styles[surfaceStyle]} aria-label={title ?? undefined}>
      {title ? <NSectionLabel text={title} /> : <div className={styles.gap} />}
      <div className={styles.block}>{children}</div>
    </section>
  );
}

export function NSectionLabel({ text }: { text: string }) {
  return <h2 className={styles.label}>{text}</h2>;
}
