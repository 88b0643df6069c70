import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { apiLanguageCode, appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import type { ChannelFeedController } from "../feed/channel-feed-controller.ts";
import type { Feed } from "../feed/feed.ts";
import type { FeedChannel } from "../feed/feed-channel.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { filterConfiguredChannels, HomeChannels, leadChannelOf } from "../feed/home-channels.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NUnderlineTabs } from "../kit/content/controls/underline-tabs.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { scrollerOf } from "../kit/scroller-of.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { ChangeNotifier, type ValueListenable } from "../toolkit/change-notifier.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import { openChannelManager } from "./channels/channel-manager-page.tsx";
import { ChannelTitles } from "./channels/channel-titles.tsx";
import styles from "./home-feed-section.module.css";
import { ContinueWatching } from "./titles/continue-watching.tsx";
import type { FeedInsert } from "./titles/feed-list.tsx";
import type { HomeFeed, HomeFeeds } from "./titles/home-feed.ts";

/** The feed of a tab's home page, as the person has left it; null where there is none. */
export function useHomeFeed(
  feeds: HomeFeeds | null,
  tab: object,
  featuredAmong: readonly string[] | null,
): HomeFeed | null {
  const language = apiLanguageCode(useUiContext().read(appLocale).language);
  const home = useMemo(() => feeds?.open(tab, language, featuredAmong) ?? null, [feeds, tab, language, featuredAmong]);
  useNotifier(home ?? noFeed);
  // Before the first drawing is shown: what is in memory is seen at once.
  useLayoutEffect(() => home?.controller.start(), [home]);
  useEffect(() => () => feeds?.leave(tab), [feeds, tab]);
  return home;
}

const noFeed = new ChangeNotifier();

/** The channels of the content feed and their titles, somewhere in a page that scrolls. */
export function HomeFeedSection(props: {
  home: HomeFeed;
  feed: Feed;
  channels: readonly FeedChannel[];
  /** The ids of the channels that the page's configuration names; empty for all of the feed. */
  configured: readonly string[];
  /** Whether the channels stand beside the page, and not here. */
  hasRail: boolean;
  onSelect: (channel: FeedChannel) => void;
  onOpen: (item: FeedItem) => unknown;
  /** Plays a title at once. */
  onPlay: (item: FeedItem) => unknown;
  /** Shows all that has been begun. */
  onShowWatching: () => unknown;
  onShowFavorites: () => unknown;
  /** Brings up the search: it is offered here once that of the page is out of sight. */
  onSearch: () => void;
  /** Stands among the titles. */
  inserts: readonly FeedInsert[];
}) {
  const { home, feed, channels, configured, hasRail, onSelect, onOpen, onPlay, onShowWatching, onShowFavorites } =
    props;
  const { onSearch, inserts } = props;
  const { controller, items } = home;
  const section = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const { style } = section.current!;
    const view = scrollerOf(section.current!);
    // The titles get their room only once the list has been measured: until then it is held for them.
    style.minHeight = `${home.height}px`;
    view.scrollTop = home.isWithin ? section.current!.offsetTop + home.offset : home.offset;
    const release = requestAnimationFrame(() => style.removeProperty("min-height"));
    const follow = () => {
      // Hidden, it has no height and no place.
      if (view.clientHeight === 0) return;
      const { offsetTop, offsetHeight } = section.current!;
      home.isWithin = view.scrollTop >= offsetTop;
      home.offset = home.isWithin ? view.scrollTop - offsetTop : view.scrollTop;
      home.height = offsetHeight;
    };
    view.addEventListener("scroll", follow, { passive: true });
    return () => {
      cancelAnimationFrame(release);
      view.removeEventListener("scroll", follow);
    };
  }, [home]);

  const isFirst = controller.currentChannel !== null && controller.currentChannel === leadChannelOf(channels);
  return (
    <section ref={section} className={styles.section} aria-busy={controller.loadingMore}>
      {channels.length > 0 && !hasRail && (
        <ChannelBar
          channels={channels}
          selected={controller.currentChannel}
          onSelect={(index) => onSelect(channels[index]!)}
          controller={controller}
          feed={feed}
          configured={configured}
          onShowFavorites={onShowFavorites}
          onSearch={onSearch}
        />
      )}
      {isFirst && <ContinueWatching feed={feed} onPlay={onPlay} onShowAll={onShowWatching} />}
      <div className={styles.titles}>
        {hasRail && <h2 className={styles.heading}>{controller.currentChannel?.title}</h2>}
        <ChannelTitles controller={controller} items={items} feed={feed} onOpen={onOpen} inserts={inserts} />
      </div>
    </section>
  );
}

/** The channels that the person has chosen, as far as the page has them. One of them is always the selected one. */
export function useVisibleChannels(
  controller: ChannelFeedController | null,
  adultAllowed: ValueListenable<boolean>,
  configured: readonly string[],
): readonly FeedChannel[] {
  const mine = useNotifier(HomeChannels.shared);
  const isAllowed = useValue(adultAllowed);
  const { channels = none, currentChannel = null } = controller ?? {};
  const { version } = mine;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for the person's choice.
  const visible = useMemo(
    () => mine.visibleChannels(filterConfiguredChannels(channels, configured), isAllowed),
    [mine, version, channels, configured, isAllowed],
  );
  const isLost = currentChannel !== null && visible.length > 0 && !visible.includes(currentChannel);
  useEffect(() => {
    if (controller && isLost) controller.selectChannel(controller.channels.indexOf(visible[0]!));
  }, [isLost, controller, visible]);
  return visible;
}

const none: readonly FeedChannel[] = [];

function ChannelBar(props: {
  channels: readonly FeedChannel[];
  selected: FeedChannel | null;
  onSelect: (index: number) => void;
  controller: ChannelFeedController;
  feed: Feed;
  configured: readonly string[];
  onShowFavorites: () => unknown;
  onSearch: () => void;
}) {
  const { channels, selected, onSelect, controller, feed, configured, onShowFavorites, onSearch } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { onSurfaceVariant } = useTheme().colors;
  const sentinel = useRef<HTMLDivElement>(null);
  const [isStuck, setStuck] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver(
      ([entry]) => setStuck(!entry!.isIntersecting && entry!.boundingClientRect.top <= entry!.rootBounds!.top),
      { root: scrollerOf(sentinel.current!) },
    );
    observer.observe(sentinel.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <>
      <div ref={sentinel} className={styles.sentinel} />
      <div className={`${styles.bar} ${isStuck ? styles.stuck : ""}`}>
        <NUnderlineTabs
          labels={channels.map(({ title }) => title)}
          selectedIndex={selected ? channels.indexOf(selected) : -1}
          onSelect={onSelect}
          trailing={
            <div className={styles.actions}>
              {isStuck && (
                <NToolbarButton
                  icon={glyphs.search}
                  color={onSurfaceVariant}
                  label={texts.pick("搜索", "搜尋", "Search")}
                  onPressed={onSearch}
                />
              )}
              <NToolbarButton
                icon={glyphs.heart}
                color={onSurfaceVariant}
                label={texts.pick("收藏", "收藏", "Favorites")}
                onPressed={onShowFavorites}
              />
              <NToolbarButton
                icon={glyphs.layoutGrid}
                color={onSurfaceVariant}
                label={texts.pick("管理频道", "管理頻道", "Manage channels")}
                onPressed={() => openChannelManager(context, { controller, feed, configured })}
              />
            </div>
          }
        />
      </div>
    </>
  );
}
