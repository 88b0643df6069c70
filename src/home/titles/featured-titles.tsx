/*
 * Turns feed items into slides for a large carousel and connects its callbacks back to the items.
 * The carousel speaks in indexes, so slides and items must keep the same order and length. The
 * current index and the visibility of the frame together tell which title is being seen, and that
 * is reported to the owner. Previews look up their clip when they are mounted and share one mute
 * setting.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { apiLanguageCode, appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { NHeroCarousel, type PreviewRequest } from "../../kit/content/titles/hero-carousel.tsx";
import type { HeroSlide } from "../../kit/content/titles/hero-slide.ts";
import { buildHeroPreview } from "../../player/hero-preview.tsx";
import { EngineHost } from "../../tabs/engine-host.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { feedKindLabel } from "./feed-texts.ts";
import { useTitleClip } from "./use-title-clip.tsx";

/** The first titles of the feed, one at a time and large. */
export function FeaturedTitles(props: {
  items: readonly FeedItem[];
  /** Whether the titles are still on their way: then only their place is shown. */
  loading: boolean;
  /** Whether it may move and play by itself. */
  lively: boolean;
  feed: Feed;
  onOpen: (item: FeedItem) => unknown;
  onPlay: (item: FeedItem) => unknown;
  /** Called when at least half of a title can be seen, perhaps again and again. */
  onShown: (item: FeedItem) => void;
}) {
  const { items, loading, lively, feed, onOpen, onPlay, onShown } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const language = apiLanguageCode(context.read(appLocale).language);
  // Each page begins without sound.
  const [muted, setMuted] = useState(true);
  // One slide for each item, in the same order: the callbacks below use a slide's index to look up
  // the item, so leaving an item out here would open or play the wrong title.
  const slides = useMemo(
    () =>
      items.map((item): HeroSlide => {
        const { title, kind, badge, score, year, genres, image, banner, preview } = item;
        // Missing values become null rather than empty text. A score of 7 reads "7.0". The year
        // 2020 with the genre "Drama" gives "2020 · Drama", and without both the subtitle is null.
        // The aspect of the preview needs both sides to be known and not 0, which also avoids
        // dividing by zero.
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
          hasPreview: preview !== null,
          previewAspect: preview?.width && preview.height ? preview.width / preview.height : null,
        };
      }),
    [items, feed, texts],
  );
  const frame = useRef<HTMLDivElement>(null);
  const [index, setIndex] = useState(0);
  const [isInSight, setInSight] = useState(false);
  useEffect(() => {
    // Several changes may arrive in one call, in order of time, so the last entry is the current
    // state.
    const observer = new IntersectionObserver((entries) => setInSight(entries.at(-1)!.isIntersecting), {
      threshold: 0.5,
    });
    // The ref is set by the time the effect runs because the frame is drawn unconditionally, even
    // while loading. It must stay so, as the effect runs only once.
    observer.observe(frame.current!);
    return () => observer.disconnect();
  }, []);
  // Undefined when out of sight, and also when there is no item at the index, as with an empty
  // list.
  const shown = isInSight ? items[index] : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another function tells nothing new.
  useEffect(() => {
    // Runs again when the shown item changes. Scrolling away makes it undefined, so coming back
    // reports the same title once more.
    if (shown) onShown(shown);
  }, [shown]);
  return (
    <div ref={frame}>
      <NHeroCarousel
        slides={slides}
        loading={loading}
        previewBuilder={
          EngineHost.instance.loadsImages
            ? (index, request) => (
                <TitlePreview {...request} item={items[index]!} feed={feed} language={language} muted={muted} />
              )
            : null
        }
        autoPreview={lively}
        muted={muted}
        onToggleMute={() => setMuted(!muted)}
        muteLabel={texts.pick("静音", "靜音", "Mute")}
        unmuteLabel={texts.pick("打开声音", "開啟聲音", "Unmute")}
        trailerLabel={texts.pick("预告", "預告", "Trailer")}
        playLabel={texts.pick("立即播放", "立即播放", "Play")}
        detailsLabel={texts.pick("详情", "詳情", "Details")}
        onPlay={(index) => onPlay(items[index]!)}
        onDetails={(index) => onOpen(items[index]!)}
        onChanged={setIndex}
      />
    </div>
  );
}

/** Plays a title's clip as soon as its address is known. */
function TitlePreview(props: PreviewRequest & { item: FeedItem; feed: Feed; language: string; muted: boolean }) {
  // Takes narrow out of the rest, so that events holds only what is passed on to the preview.
  const { item, feed, language, muted, narrow, ...events } = props;
  // Taken out by itself for the dependencies below: events is a new object on each render and
  // would run the effect every time.
  const { onStopped } = events;
  const clip = useTitleClip(feed.client, item, language);
  useEffect(() => {
    // Exactly null is taken as the answer that there is no clip, and the carousel is told that
    // this preview was tried. Any other empty value draws nothing but reports nothing either.
    if (clip === null) onStopped({ markTried: true });
  }, [clip, onStopped]);
  return clip ? buildHeroPreview(item.id, { ...events, url: clip.url, muted }) : null;
}
