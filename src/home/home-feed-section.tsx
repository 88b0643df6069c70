import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { apiLanguageCode, appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import type { ChannelFeedController } from "../feed/channel-feed-controller.ts";
import type { Feed } from "../feed/feed.ts";
import type { FeedChannel } from "../feed/feed-channel.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { HomeChannels } from "../feed/home-channels.ts";
import { NListFooter } from "../kit/content/list-footer.tsx";
import { NToolbarButton } from "../kit/content/toolbar-button.tsx";
import { NUnderlineTabs } from "../kit/content/underline-tabs.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../toolkit/use-value.ts";
import { openChannelManager } from "./channel-manager-page.tsx";
import { openCollectionsPage } from "./collections-page.tsx";
import { FeedList } from "./feed-list.tsx";
import { FeedSkeleton } from "./feed-skeleton.tsx";
import type { HomeFeeds } from "./home-feed.ts";
import styles from "./home-feed-section.module.css";
import { scrollerOf } from "./scroller-of.tsx";

/**
 * The channels of the content feed and their titles, somewhere in a page that scrolls.
 *
 * `tab` stands for whoever shows the page: coming back to it, a person finds it as they have left it.
 */
export function HomeFeedSection(props: {
  feeds: HomeFeeds;
  tab: object;
  onOpen: (item: FeedItem) => unknown;
  /** Brings up the search: it is offered here once that of the page is out of sight. */
  onSearch: () => void;
}) {
  const { feeds, tab, onOpen, onSearch } = props;
  const { feed } = feeds;
  const language = apiLanguageCode(useUiContext().read(appLocale).language);
  const home = useMemo(() => feeds.open(tab, language), [feeds, tab, language]);
  const { items } = useNotifier(home);
  const { controller } = home;
  // Before the first drawing is shown: what is in memory is seen at once.
  useLayoutEffect(() => controller.start(), [controller]);
  useEffect(() => () => feeds.leave(tab), [feeds, tab]);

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

  const visible = useVisibleChannels(controller, feed);
  const select = (index: number) => {
    controller.selectChannel(controller.channels.indexOf(visible[index]!));
    // The new titles begin below the channels, wherever one was among the old ones.
    const [view, top] = [scrollerOf(section.current!), section.current!.offsetTop];
    if (view.scrollTop > top) view.scrollTop = top;
  };
  return (
    <section ref={section} className={styles.section} aria-busy={controller.loadingMore}>
      {visible.length > 0 && (
        <ChannelBar
          channels={visible}
          selected={controller.currentChannel}
          onSelect={select}
          controller={controller}
          feed={feed}
          onOpen={onOpen}
          onSearch={onSearch}
        />
      )}
      <div className={styles.titles}>
        {items.length > 0 ? (
          <>
            <FeedList
              key={controller.currentChannel?.id}
              items={items}
              complete={controller.isComplete}
              feed={feed}
              onOpen={(item, position) => {
                controller.reportOpened(item, position);
                return onOpen(item);
              }}
              onNearEnd={() => void controller.loadMore()}
              onShown={(shown) => {
                for (const item of shown) controller.reportShown(item, items.indexOf(item));
              }}
            />
            <FeedEnd controller={controller} />
          </>
        ) : (
          <WithoutTitles controller={controller} />
        )}
      </div>
    </section>
  );
}

/** Those that the person has chosen. The selected one is always among them. */
function useVisibleChannels(controller: ChannelFeedController, feed: Feed): readonly FeedChannel[] {
  const home = useNotifier(HomeChannels.shared);
  const adultAllowed = useValue(feed.adultAllowed);
  const { channels, currentChannel } = controller;
  const { version } = home;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for the person's choice.
  const visible = useMemo(() => home.visibleChannels(channels, adultAllowed), [home, version, channels, adultAllowed]);
  const isLost = currentChannel !== null && visible.length > 0 && !visible.includes(currentChannel);
  useEffect(() => {
    if (isLost) controller.selectChannel(controller.channels.indexOf(visible[0]!));
  }, [isLost, controller, visible]);
  return visible;
}

function ChannelBar(props: {
  channels: readonly FeedChannel[];
  selected: FeedChannel | null;
  onSelect: (index: number) => void;
  controller: ChannelFeedController;
  feed: Feed;
  onOpen: (item: FeedItem) => unknown;
  onSearch: () => void;
}) {
  const { channels, selected, onSelect, controller, feed, onOpen, onSearch } = props;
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
                onPressed={() => openCollectionsPage(context, { feed, onOpen })}
              />
              <NToolbarButton
                icon={glyphs.layoutGrid}
                color={onSurfaceVariant}
                label={texts.pick("管理频道", "管理頻道", "Manage channels")}
                onPressed={() => openChannelManager(context, { controller, feed })}
              />
            </div>
          }
        />
      </div>
    </>
  );
}

/** Below the last title: more on their way, or what keeps them from coming. */
function FeedEnd({ controller }: { controller: ChannelFeedController }) {
  const texts = pagesLocalizationsOf(useUiContext());
  if (controller.stopped) {
    return (
      <NListFooter
        message={texts.pick("没能加载更多", "沒能載入更多", "Couldn't load more")}
        retryLabel={texts.pick("重试", "重試", "Try again")}
        onRetry={() => controller.retryMore()}
      />
    );
  }
  return controller.isComplete ? null : <NListFooter busy />;
}

function WithoutTitles({ controller }: { controller: ChannelFeedController }) {
  const texts = pagesLocalizationsOf(useUiContext());
  if (controller.failed) {
    return (
      <NStatusPanel
        icon={glyphs.cloudOff}
        message={texts.pick(
          "没能加载内容, 请检查网络",
          "沒能載入內容, 請檢查網路",
          "Couldn't load this. Check your connection",
        )}
        primaryLabel={texts.pick("重试", "重試", "Try again")}
        onPrimary={() => controller.retry()}
      />
    );
  }
  if (controller.emptyOrFailed || controller.firstLoadDone) {
    return (
      <NStatusPanel icon={glyphs.inbox} message={texts.pick("这里还没有内容", "這裡還沒有內容", "Nothing here yet")} />
    );
  }
  return <FeedSkeleton />;
}
