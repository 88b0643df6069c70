import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import styles from "./check-row.module.css";

/** A check box with a sentence beside it, to agree to or to choose. Without `onChanged` it is disabled. */
export function NCheckRow(props: { label: string; value: boolean; onChanged: ((value: boolean) => void) | null }) {
  const { label, value, onChanged } = props;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button's surface answers to presses like all others.
    <button
      type="button"
      role="checkbox"
      aria-checked={value}
      className={styles.row}
      disabled={!onChanged}
      onClick={() => onChanged?.(!value)}
    >
      <Ink />
      <span className={styles.box}>{value && <NIcon glyph={glyphs.check} size={16} />}</span>
      <span className={styles.label}>{label}</span>
    </button>
  );
}
