import type { Glyph } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, runAction } from "../../press.tsx";
import styles from "./picture-button.module.css";

/** A small round button that lies on a picture. Its label is also its tooltip; `subject` says what it is about. */
export function PictureButton(props: {
  icon: Glyph;
  label: string;
  subject?: string;
  onPressed: PressAction;
  className?: string;
}) {
  const { icon, label, subject, onPressed, className } = props;
  return (
    <button
      type="button"
      className={`${styles.button} ${className ?? ""}`}
      title={label}
      aria-label={subject ? `${label} ${subject}` : label}
      onClick={() => runAction(onPressed)}
    >
      <Ink />
      <NIcon glyph={icon} />
    </button>
  );
}
