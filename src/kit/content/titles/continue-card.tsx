/*
 * Lays a cover with a progress strip over two lines of text, all in one pressable card, and puts
 * the remove button beside that card in a common frame. The cover is either the picture or a drawn
 * placeholder that carries the title.
 */
import type { PictureSource } from "../../../toolkit/picture-cache.ts";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, usePress } from "../../press.tsx";
import { PictureButton } from "../controls/picture-button.tsx";
import styles from "./continue-card.module.css";
import { NCoverImage } from "./cover-image.tsx";
import { NProgressStrip } from "./progress-strip.tsx";
import { NTitleCover } from "./title-cover.tsx";

/** A title that somebody has begun to watch: how far they are, and a button that takes it out of the row. */
export function NContinueCard(props: {
  title: string;
  /** The episode or the position. */
  subtitle: string;
  cover?: PictureSource | null;
  /** The watched part, 0 to 1. */
  progress: number;
  onTap: PressAction;
  onRemove: PressAction;
  removeTooltip: string;
}) {
  const { title, subtitle, cover, progress, onTap, onRemove, removeTooltip } = props;
  // The label comes after the spread, so it replaces one that usePress may have set.
  const press = { ...usePress({ onTap }), "aria-label": `${title}, ${subtitle}` };
  // One element for two cases: there is no cover, or the cover fails to load.
  const placeholder = <TitledCover title={title} />;
  // The remove button stays outside the pressable card, so its clicks don't bubble into onTap.
  return (
    <div className={styles.frame}>
      <div {...press} className={styles.card}>
        <div className={styles.cover}>
          {cover ? <NCoverImage source={cover} fallback={placeholder} /> : placeholder}
          <NProgressStrip value={progress} />
        </div>
        <div className={styles.title}>{title}</div>
        <div className={styles.subtitle}>{subtitle}</div>
        <Ink />
      </div>
      <PictureButton
        icon={glyphs.x}
        label={removeTooltip}
        subject={title}
        onPressed={onRemove}
        className={styles.remove!}
      />
    </div>
  );
}

/**
 * The name is written here, over the play sign, so the cover beneath is told to leave its own text
 * out.
 */
function TitledCover({ title }: { title: string }) {
  return (
    <span className={styles.placeholder}>
      <NTitleCover title={title} showText={false} />
      <span className={styles.play}>
        <NIcon glyph={glyphs.play} />
      </span>
      <span className={styles.name}>{title}</span>
    </span>
  );
}
