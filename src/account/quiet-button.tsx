import { CircularProgress } from "../kit/content/controls/circular-progress.tsx";
import { Ink } from "../kit/ink.tsx";
import { type PressAction, runAction } from "../kit/press.tsx";
import styles from "./quiet-button.module.css";

/**
 * A word at the end of a row that can be pressed. It is grey, so that one in every row doesn't shout, unless it is
 * the row's own purpose. `subject` tells people who can't see the row what it is about.
 */
export function QuietButton(props: {
  label: string;
  subject?: string;
  accent?: boolean;
  busy?: boolean;
  onPressed: PressAction | null;
}) {
  const { label, subject, accent = false, busy = false, onPressed } = props;
  return (
    <button
      type="button"
      className={`${styles.button} ${accent ? styles.accent : ""}`}
      aria-label={subject === undefined ? undefined : `${label}: ${subject}`}
      aria-busy={busy || undefined}
      disabled={!onPressed && !busy}
      onClick={() => !busy && onPressed && runAction(onPressed)}
    >
      <Ink />
      {busy ? <CircularProgress size={18} /> : label}
    </button>
  );
}
