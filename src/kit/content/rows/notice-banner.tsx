/*
 * Shows an icon and a message side by side as a note. The tone only picks a class from the same
 * style sheet that the badges use.
 */
import type { Glyph } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import type { NTone } from "../../tone.ts";
import styles from "./notice-banner.module.css";
import tones from "./tones.module.css";

/** A tinted line that warns or informs. */
export function NNoticeBanner({ message, icon, tone }: { message: string; icon: Glyph; tone: NTone }) {
  return (
    <div className={`${styles.banner} ${tones[tone]}`} role="note">
      <NIcon glyph={icon} size={18} />
      <span className={styles.message}>{message}</span>
    </div>
  );
}
