/*
 * Plays a muted trailer behind the head of a title page and takes it away for good once it is
 * over. The film is mounted while still waiting, since only a mounted preview can report that it
 * has started; that report reveals it together with its buttons. Completion, a stop, or scrolling
 * far enough all lead to the same final state, in which nothing is drawn.
 */
import { useEffect, useRef, useState } from "react";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { PictureButton } from "../../kit/content/controls/picture-button.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { buildHeroPreview } from "../../player/hero-preview.tsx";
import { playClip } from "../../player/play-media.tsx";
import { reducedMotion } from "../../theme/motion.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { useTitleClip } from "../titles/use-title-clip.tsx";
import type { TitleServices } from "./title-page.tsx";
import styles from "./title-trailer.module.css";

/** The part of a film's height that may be scrolled away before it ends. */
const ENOUGH = 0.6;

interface TrailerProps {
  readonly services: TitleServices;
  readonly item: FeedItem;
}

/**
 * A title's trailer, which plays once behind the head of its page: whenever it comes, nothing moves. None in
 * incognito, and none for people who want things to stand still.
 */
export function TitleTrailer(props: TrailerProps) {
  // The check sits in a component of its own because hooks can't be called conditionally. When it
  // says no, Trailer is never mounted, so its clip lookup and scroll listener don't run either.
  return props.services.incognito || reducedMotion() ? null : <Trailer {...props} />;
}

function Trailer({ services: { feed, language }, item }: TrailerProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // Matters only while waiting: a film that already plays is not taken down here when this turns
  // false.
  const isInSight = useValue(context.tickersEnabled);
  const clip = useTitleClip(feed.client, item, language);
  // Moves from "waiting" to "playing" to "over", or straight to "over" if the preview stops before
  // it has started. Nothing sets it back to "waiting".
  const [state, setState] = useState<"waiting" | "playing" | "over">("waiting");
  const [isMuted, setMuted] = useState(true);
  const film = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Whoever reads on has seen enough of it.
    const onScroll = ({ target }: Event) => {
      // The listener hears every scroller in the document, and the document itself is no Element.
      // Only a scroller around the film counts. Before the film is mounted its ref is null, and
      // contains(null) is false, so early scrolling is ignored.
      if (!(target instanceof Element) || !target.contains(film.current)) return;
      // The film's height is reckoned from the scroller's width at 16:9. A width of 1600 gives a
      // height of 900, so the trailer ends once more than 540 pixels are scrolled away.
      if (target.scrollTop > ENOUGH * target.clientWidth * (9 / 16)) setState("over");
    };
    // Scroll events of elements don't bubble, so only the capture phase brings them to the
    // document.
    document.addEventListener("scroll", onScroll, { capture: true, passive: true });
    // The capture flag must match the one used for adding, or the listener would stay.
    return () => document.removeEventListener("scroll", onScroll, { capture: true });
  }, []);
  // Must stay below all hooks, whose number may not change between renders.
  if (!clip || state === "over" || (state === "waiting" && !isInSight)) return null;
  const end = () => setState("over");
  const isPlaying = state === "playing";
  return (
    <>
      {isPlaying && (
        <div className={styles.buttons}>
          <span className={styles.badge}>
            {isMuted
              ? texts.pick("预告 · 静音播放中", "預告 · 靜音播放中", "Trailer · muted")
              : texts.pick("预告 · 播放中", "預告 · 播放中", "Trailer")}
          </span>
          <PictureButton
            icon={isMuted ? glyphs.volumeX : glyphs.volume2}
            label={isMuted ? texts.pick("打开声音", "開啟聲音", "Sound on") : texts.pick("静音", "靜音", "Mute")}
            onPressed={() => setMuted(!isMuted)}
          />
          <PictureButton
            icon={glyphs.maximize}
            label={texts.pick("全屏", "全屏", "Full screen")}
            onPressed={() => playClip(context, clip.url, item.title)}
          />
        </div>
      )}
      <div
        ref={film}
        className={`${styles.film} ${isPlaying ? styles.shown : ""}`}
        data-trailer={isPlaying || undefined}
      >
        {buildHeroPreview(item.id, {
          url: clip.url,
          muted: isMuted,
          onStarted: () => setState("playing"),
          onCompleted: end,
          onStopped: end,
        })}
      </div>
    </>
  );
}
