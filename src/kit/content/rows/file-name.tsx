import styles from "./file-name.module.css";

/**
 * The name of a file on one line. One that is too long is cut in its middle, since the ending tells the kind of file.
 */
export function FileName({ name }: { name: string }) {
  const end = /(?<=.).{0,3}\.[^.\s]{1,8}$/u.exec(name)?.[0] ?? "";
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: read in one piece, not as two words.
    <span className={styles.name} aria-label={name}>
      <span className={styles.start}>{name.slice(0, name.length - end.length)}</span>
      <span>{end}</span>
    </span>
  );
}
