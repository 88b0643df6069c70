/*
 * Turns feed items into the slides of a carousel and leads its buttons back to the items. Slides
 * and items have the same order and length, so the index of a slide finds its item.
 */
import { useMemo } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import type { Feed } from "../feed/feed.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { NHeroCarousel } from "../kit/content/hero-carousel.tsx";
import type { HeroSlide } from "../kit/content/hero-slide.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { feedKindLabel } from "./feed-texts.ts";

/** The first titles of the feed, one at a time and large. */
export function FeaturedTitles(props: {
  items: readonly FeedItem[];
  /** They are on their way: only their place is shown. */
  loading: boolean;
  feed: Feed;
  onOpen: (item: FeedItem) => unknown;
  onPlay: (item: FeedItem) => unknown;
}) {
  const { items, loading, feed, onOpen, onPlay } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  // Built again only when the items, the feed or the texts are other objects than at the last
  // drawing.
  const slides = useMemo(
    () =>
      items.map((item): HeroSlide => {
        // A score of 8 is shown as "8.0" and one of 0 as "0.0"; only a missing score gives null.
        // The subtitle leaves out what is missing: 1999 and "Drama" give "1999 · Drama", without a
        // genre it is "1999", and with neither it is null.
        const { title, kind, badge, score, year, genres, image, banner } = item;
        return {
          title,
          eyebrow: badge,
          badge: feedKindLabel(texts, kind),
          rating: score?.toFixed(1) ?? null,
          subtitle: [year, genres[0]].filter(Boolean).join(" · ") || null,
          image: feed.picture(image),
          imageWidth: image?.width ?? null,
          imageHeight: image?.height ?? null,
          images: banner.map((picture) => ({
            image: feed.picture(picture)!,
            width: picture.width,
            height: picture.height,
          })),
        };
      }),
    [items, feed, texts],
  );
  return (
    <NHeroCarousel
      slides={slides}
      loading={loading}
      autoPreview
      muted
      muteLabel={texts.pick("静音", "靜音", "Mute")}
      unmuteLabel={texts.pick("打开声音", "開啟聲音", "Unmute")}
      trailerLabel={texts.pick("预告", "預告", "Trailer")}
      playLabel={texts.pick("立即播放", "立即播放", "Play")}
      detailsLabel={texts.pick("详情", "詳情", "Details")}
      onPlay={(index) => onPlay(items[index]!)}
      onDetails={(index) => onOpen(items[index]!)}
    />
  );
}
