import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import { type Glyph, glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, usePress } from "../../press.tsx";
import { BusyCover } from "../controls/busy-cover.tsx";
import { NCoverImage } from "./cover-image.tsx";
import styles from "./poster-card.module.css";
import { NTitleCover } from "./title-cover.tsx";

/** A title that can be watched or read: its cover with what matters about it, and its name below. */
export function NPosterCard(props: {
  title: string;
  /** How many lines the title may take; by default one. */
  titleLines?: 1 | 2;
  subtitle?: string | null;
  description?: string | null;
  picture?: PictureSource | null;
  /** Of the cover: its width to its height. */
  aspectRatio: number;
  /** On the cover's upper corners: what it is, and how it is rated. */
  badge?: string | null;
  meta?: string | null;
  /** Along the cover's lower edge. */
  footnote?: string | null;
  /** Shown where there is no picture; without one the title gets a cover of its own. */
  placeholderIcon?: Glyph | null;
  /** Whether the person has tapped the title and it is about to open. */
  busy?: boolean;
  onTap?: PressAction | null;
  onLongPress?: PressAction | null;
}) {
  const { title, subtitle, description, picture, aspectRatio, badge, meta, footnote, placeholderIcon, busy } = props;
  const { onTap, onLongPress } = props;
  const press = usePress({ onTap, onLongPress });
  if (onTap) press["aria-label"] = [title, badge, footnote, subtitle].filter(Boolean).join(", ");
  const cover = placeholderIcon ? (
    <span className={styles.placeholder}>
      <NIcon glyph={placeholderIcon} />
    </span>
  ) : (
    <NTitleCover title={title} subtitle={badge} reserveTop={Boolean(badge || meta)} reserveBottom={Boolean(footnote)} />
  );
  return (
    <div {...press} className={styles.card} aria-busy={busy || undefined}>
      <div className={styles.cover} style={{ aspectRatio }}>
        {picture ? <NCoverImage source={picture} fallback={cover} /> : cover}
        {(badge || meta) && (
          <span className={styles.top}>
            {badge && <span className={styles.pill}>{badge}</span>}
            {meta && (
              <span className={`${styles.pill} ${styles.meta}`}>
                <NIcon glyph={glyphs.star} />
                {meta}
              </span>
            )}
          </span>
        )}
        {footnote && <span className={`${styles.pill} ${styles.footnote}`}>{footnote}</span>}
        {busy && <BusyCover />}
      </div>
      <div className={props.titleLines === 2 ? `${styles.title} ${styles.long}` : styles.title}>{title}</div>
      {subtitle && <div className={styles.subtitle}>{subtitle}</div>}
      {description && <div className={styles.description}>{description}</div>}
      <Ink />
    </div>
  );
}
