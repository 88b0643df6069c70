/*
 * Draws an ad either as a page-wide card or as a list row, from the same title, picture and two
 * actions. In both, the whole surface is pressable through usePress, and a close button with its
 * own action sits inside it. The components keep no state: reporting a click or emptying the slot
 * is up to the actions handed in.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NCoverImage } from "../../kit/content/titles/cover-image.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { type PressAction, runAction, usePress } from "../../kit/press.tsx";
import type { PictureSource } from "../../toolkit/picture-cache.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import styles from "./ad-cards.module.css";
import { adTexts } from "./ad-texts.ts";

interface AdProps {
  readonly title: string;
  /**
   * Without a picture the card drops its shade and its pictured style, while the row keeps an
   * empty thumbnail.
   */
  readonly image: PictureSource | null;
  readonly onTap: PressAction;
  readonly onClose: PressAction;
}

/** An ad as wide as its page. */
export function FeedAdCard({ title, image, onTap, onClose }: AdProps) {
  const texts = adTexts(pagesLocalizationsOf(useUiContext()));
  // An aria-label replaces the content for screen readers, so the mark has to be part of it, as in
  // "Ad, Winter shoes". Standing after the spread, it wins over a label from usePress.
  const press = { ...usePress({ onTap }), "aria-label": `${texts.badge}, ${title}` };
  return (
    <div {...press} className={`${styles.card} ${image ? styles.pictured : ""}`}>
      {image && (
        <>
          <NCoverImage source={image} />
          <span className={styles.shade} />
        </>
      )}
      <Ink />
      <div className={styles.marks}>
        <span className={styles.badge}>{texts.badge}</span>
        <CloseButton label={texts.close} onClose={onClose} />
      </div>
      <div className={styles.content}>
        <span className={styles.title}>{title}</span>
        <span className={styles.more}>
          {texts.more}
          <NIcon glyph={glyphs.chevronRight} size={16} />
        </span>
      </div>
    </div>
  );
}

/** An ad as one row of a list. */
export function AdRowCard({ title, image, description, onTap, onClose }: AdProps & { description: string | null }) {
  const texts = adTexts(pagesLocalizationsOf(useUiContext()));
  const press = { ...usePress({ onTap }), "aria-label": `${texts.badge}, ${title}` };
  // An empty description is left out just like null, so no blank line remains under the title.
  return (
    <div {...press} className={styles.row}>
      <Ink />
      <span className={styles.thumbnail}>{image && <NCoverImage source={image} />}</span>
      <div className={styles.texts}>
        <div className={styles.headline}>
          <span className={styles.badge}>{texts.badge}</span>
          <span className={styles.name}>{title}</span>
        </div>
        {description && <div className={styles.description}>{description}</div>}
      </div>
      <CloseButton label={texts.close} onClose={onClose} />
    </div>
  );
}

/**
 * Only an icon is visible, so the label serves both as tooltip and as accessible name.
 */
function CloseButton({ label, onClose }: { label: string; onClose: PressAction }) {
  return (
    <button type="button" className={styles.close} title={label} aria-label={label} onClick={() => runAction(onClose)}>
      <Ink />
      <NIcon glyph={glyphs.x} size={14} />
    </button>
  );
}
