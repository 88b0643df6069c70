/*
 * Shows a tab as a pressable surface with a separate close button on top of the same card. Presses
 * on the surface go through usePress, while the close button runs its action directly.
 */
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { controlLabelsOf } from "../../control-labels.ts";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, runAction, usePress } from "../../press.tsx";
import { useTheme } from "../../use-theme.tsx";
import styles from "./tab-card.module.css";

/** One open tab: its title over a picture of its page. It fills its parent. */
export function TabCard(props: {
  title: string;
  /** The picture's address; null while there is none. */
  thumbnail: string | null;
  /** Whether it is the tab in front, which has a bright ring. */
  current: boolean;
  incognito: boolean;
  onTap: PressAction;
  onClose: PressAction;
  onLongPress: PressAction;
}) {
  const { title, thumbnail, current, incognito, onTap, onClose, onLongPress } = props;
  // Picks the extra class for the ring of the tab in front; a family without such a class adds
  // nothing.
  const { family } = useTheme();
  const { close: closeLabel } = controlLabelsOf(useUiContext());
  const press = usePress({ onTap, onLongPress });
  // The close button is a sibling of the pressable surface, not a child, so a click on it doesn't
  // bubble into the surface's handlers and open the tab that is being closed. Its label includes
  // the title, which tells the close buttons of several tabs apart.
  return (
    <div className={`${styles.card} ${current ? `${styles.current} ${styles[family] ?? ""}` : ""}`}>
      <div {...press} className={styles.surface} aria-current={current || undefined}>
        <div className={styles.header}>
          {incognito && <NIcon glyph={glyphs.eyeOff} size={16} className={styles.incognito} />}
          <span className={styles.title}>{title}</span>
        </div>
        <div className={styles.picture}>
          {thumbnail ? (
            <img src={thumbnail} alt="" decoding="async" draggable={false} />
          ) : (
            <NIcon glyph={glyphs.globe} size={24} />
          )}
        </div>
        <Ink />
      </div>
      <button
        type="button"
        className={styles.close}
        title={closeLabel}
        aria-label={`${closeLabel}: ${title}`}
        onClick={() => runAction(onClose)}
      >
        <Ink />
        <NIcon glyph={glyphs.x} size={18} />
      </button>
    </div>
  );
}
