/*
 * Draws a strip of cards for titles somebody has begun. Recent progress comes from the store, is
 * matched with the remembered items, and is then cut to a fixed number of cards. Pressing a card
 * plays its title, and removing one writes to the store and offers to undo it. The heading leads
 * to the full list.
 */
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../../base/localizations.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { NContinueCard } from "../../kit/content/titles/continue-card.tsx";
import { NHorizontalStrip } from "../../kit/content/titles/horizontal-strip.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { showToast } from "../../kit/overlays/toasts.tsx";
import { runAction } from "../../kit/press.tsx";
import { useTextScale, useTheme } from "../../kit/use-theme.tsx";
import type { WatchProgress } from "../../player/watch-progress.ts";
import { WatchProgressStore } from "../../player/watch-progress-store.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier } from "../../toolkit/use-value.ts";
import styles from "./continue-watching.module.css";

const MAX_CARDS = 12;
/**
 * Only the height of the strip is derived from this: at 16:9 a width of 260 gives a cover 146.25
 * high.
 */
const CARD_WIDTH = 260;

/** What somebody has begun to watch, the last one first. Nothing until there is something. */
export function ContinueWatching(props: {
  feed: Feed;
  onPlay: (item: FeedItem) => unknown;
  /** Shows all of them on a page. */
  onShowAll: () => unknown;
}) {
  const { feed, onPlay, onShowAll } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { tokens, text } = useTheme();
  // Room for the title and the subtitle, one line each. It follows the text scale, since the strip
  // has a fixed height and larger text would not fit otherwise.
  const textHeight = (text.bodyMedium.lineHeight + text.bodySmall.lineHeight) * useTextScale();
  const store = useNotifier(WatchProgressStore.instance);
  // Films of the drive are among the recent ones, too, and may not take the places of titles.
  const titles = store.recent().flatMap((progress) => {
    // Progress without a remembered item yields an empty array, which flatMap drops, so each
    // remaining pair is complete.
    const item = store.itemOf(progress.showId!);
    return item ? [{ progress, item }] : [];
  });
  // Cut only after the lookup. If 4 of the first 12 entries had no item, cutting first would leave
  // 8 cards even with more titles behind them.
  const begun = titles.slice(0, MAX_CARDS);
  if (begun.length === 0) return null;
  const remove = (item: FeedItem) => {
    // The removed progress is held by the Undo action of this very toast, so undoing restores what
    // this press took away.
    const removed = store.removeShow(item.id);
    showToast(context, texts.pick("已移除", "已移除", "Removed"), {
      action: { label: texts.pick("撤销", "撤銷", "Undo"), onPressed: () => store.restore(removed) },
    });
  };
  return (
    <section className={styles.section}>
      <h2>
        <button type="button" className={styles.all} onClick={() => runAction(onShowAll)}>
          <Ink />
          {texts.pick("继续观看", "繼續觀看", "Continue watching")}
          <NIcon glyph={glyphs.chevronRight} size={20} />
        </button>
      </h2>
      <NHorizontalStrip
        height={(CARD_WIDTH * 9) / 16 + tokens.spaceS + textHeight}
        itemCount={begun.length}
        itemBuilder={(index) => {
          const { item, progress } = begun[index]!;
          // The cover is the first banner picture, or the item's own image when the banner is
          // empty.
          return (
            <NContinueCard
              key={item.id}
              title={item.title}
              subtitle={placeIn(texts, progress)}
              cover={feed.picture(item.banner[0] ?? item.image)}
              progress={progress.fraction}
              onTap={() => onPlay(item)}
              onRemove={() => remove(item)}
              removeTooltip={texts.pick("移除", "移除", "Remove")}
            />
          );
        }}
      />
    </section>
  );
}

function placeIn(texts: NimbrelPagesLocalizations, { episode, duration, position }: WatchProgress): string {
  // Times are in milliseconds. A duration of 2,700,000 at position 1,500,000 leaves 20 minutes.
  // Twenty seconds would round to 0, and a position past the end would be negative; both are
  // raised to 1.
  const minutes = Math.max(Math.round((duration - position) / 60_000), 1);
  // A part without a value is falsy and filtered out below: no episode drops the first, an unknown
  // duration of 0 drops the second. Both present give "Ep. 3 · 20 min left", neither gives an
  // empty string.
  const parts = [
    episode && texts.pick(`第 ${episode} 集`, `第 ${episode} 集`, `Ep. ${episode}`),
    duration > 0 && texts.pick(`还剩 ${minutes} 分钟`, `還剩 ${minutes} 分鐘`, `${minutes} min left`),
  ];
  return parts.filter(Boolean).join(" · ");
}
