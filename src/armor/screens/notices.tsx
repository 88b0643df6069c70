import { NDesktopButton } from "../../kit/content/controls/desktop-button.tsx";
import type { Glyph } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import type { PressAction } from "../../kit/press.tsx";
import styles from "./notices.module.css";

export function ArmorNoticeRow(props: { text: string; icon: Glyph; emphasised?: boolean }) {
  const { text, icon, emphasised = false } = props;
  return (
    <p className={`${styles.notice} ${emphasised ? styles.emphasised : ""}`}>
      <NIcon glyph={icon} size={14} />
      <span>{text}</span>
    </p>
  );
}

/** Something that lets real values out, and the way back. Without a text it is a line in a panel. */
export function ArmorWarningBanner(props: {
  title: string;
  text: string;
  actionLabel: string;
  /** Null while it can't be done. */
  onAction: PressAction | null;
  compact?: boolean;
}) {
  const { title, text, actionLabel, onAction, compact = false } = props;
  return (
    <div className={`${styles.warning} ${compact ? styles.compact : ""}`}>
      {!compact && (
        <span className={styles.mark} aria-hidden="true">
          !
        </span>
      )}
      <div className={styles.words}>
        <strong>{title}</strong>
        <p>{text}</p>
      </div>
      <div className={styles.action}>
        <NDesktopButton kind="warning" compact={compact} label={actionLabel} onPressed={onAction} />
      </div>
    </div>
  );
}
