import type { Glyph } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { Ink } from "../ink.tsx";
import { type PressAction, runAction } from "../press.tsx";
import styles from "./picture-button.module.css";

/** A small round button that lies on a picture. Its label is also its tooltip. */
export function PictureButton(props: { icon: Glyph; label: string; onPressed: PressAction; className?: string }) {
  const { icon, label, onPressed, className } = props;
  return (
    <button
      type="button"
      className={`${styles.button} ${className ?? ""}`}
      title={label}
      aria-label={label}
      onClick={() => runAction(onPressed)}
    >
      <Ink />
      <NIcon glyph={icon} />
    </button>
  );
}
