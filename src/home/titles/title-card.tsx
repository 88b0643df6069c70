/*
 * Turns one feed title into a card that opens it when pressed. The form from formOf decides the
 * layout: posters and clips share NPosterCard and differ in picture and proportions, while
 * articles get a row with the headline beside a picture. Both take their line of detail from
 * detailLine, but only the first kind shows a score and an extent.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { BusyCover } from "../../kit/content/controls/busy-cover.tsx";
import { NCoverImage } from "../../kit/content/titles/cover-image.tsx";
import { NPosterCard } from "../../kit/content/titles/poster-card.tsx";
import { NTitleCover } from "../../kit/content/titles/title-cover.tsx";
import { Ink } from "../../kit/ink.tsx";
import { useBusyPress, usePress } from "../../kit/press.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { type CardForm, formOf } from "./feed-rows.ts";
import { detailLine, extentLabel, scoreLabel } from "./feed-texts.ts";
import styles from "./title-card.module.css";

/**
 * Width divided by height: a poster 200 wide is 300 high. Articles have no entry, so a form must
 * be narrowed before it is looked up here.
 */
export const aspectRatios: Readonly<Record<Exclude<CardForm, "article">, number>> = { poster: 2 / 3, clip: 16 / 9 };

/** A title of the feed in its form. */
export function TitleCard({ item, feed, onOpen }: { item: FeedItem; feed: Feed; onOpen: () => unknown }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const form = formOf(item);
  if (form === "article") return <ArticleCard item={item} feed={feed} onOpen={onOpen} />;
  // A clip prefers the wide banner and a poster the upright image, each falling back to the other.
  // Labels may be null: a score of 8.9 gives none, 9 gives "9.0".
  return (
    <NPosterCard
      title={item.title}
      subtitle={detailLine(texts, item)}
      picture={feed.picture(form === "clip" ? (item.banner[0] ?? item.image) : (item.image ?? item.banner[0] ?? null))}
      aspectRatio={aspectRatios[form]}
      meta={scoreLabel(item)}
      footnote={extentLabel(texts, item)}
      onTap={onOpen}
    />
  );
}

function ArticleCard({ item, feed, onOpen }: { item: FeedItem; feed: Feed; onOpen: () => unknown }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const picture = feed.picture(item.banner[0] ?? item.image);
  // Stands in when there is no picture and is also the fallback of one; its text is off because
  // the headline is already beside it.
  const cover = <NTitleCover title={item.title} showText={false} />;
  const [isOpening, open] = useBusyPress(onOpen, item.title);
  return (
    <div {...usePress({ onTap: open })} className={styles.article} aria-busy={isOpening}>
      <Ink />
      <div className={styles.texts}>
        <div className={styles.headline}>{item.title}</div>
        <div className={styles.source}>{detailLine(texts, item)}</div>
      </div>
      <div className={styles.picture}>
        {picture ? <NCoverImage source={picture} fallback={cover} /> : cover}
        {isOpening && <BusyCover />}
      </div>
    </div>
  );
}
