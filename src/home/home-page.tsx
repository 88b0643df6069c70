/*
 * Draws what a tab shows without a page, from the layout that was current when it was first drawn.
 * The layout gives the flags; flags and incognito decide whether there is a feed, and on the feed
 * depend the rail, the featured titles and the titles below. One task, searching or editing, is
 * held here and told to the owner, and while it lasts other parts are inert. Presses on shortcuts,
 * channels and titles come back to the handlers in this component, which scroll within the page or
 * lead away through `page`.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import type { SearchEngine } from "../brand/search-engine.ts";
import type { AppDatabase } from "../data/app-database.ts";
import type { FeedChannel } from "../feed/feed-channel.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { NPageBackdrop } from "../kit/shells/page-backdrop.tsx";
import { type BoxMemory, useBox } from "../kit/use-box.tsx";
import type { HomeSearchMode } from "../search/recent-searches.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { AppSection, BrowserPageLink } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { reducedMotion } from "../theme/motion.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { useNotifier, useOwned } from "../toolkit/use-value.ts";
import { AdHostState } from "./ad-host-state.ts";
import { adRows } from "./ad-row.tsx";
import { HomeRail } from "./channels/home-rail.tsx";
import { HomeFeedSection, useHomeFeed, useVisibleChannels } from "./home-feed-section.tsx";
import { ImmersiveHeader, StandardHeader } from "./home-header.tsx";
import { HomeModuleFlags } from "./home-layout.ts";
import styles from "./home-page.module.css";
import type { HomeTask } from "./home-task.ts";
import { EditingSheet } from "./shortcuts/editing-sheet.tsx";
import type { HomeEntry } from "./shortcuts/home-entry.ts";
import { ShortcutsSection } from "./shortcuts/shortcuts-section.tsx";
import type { HomeParts } from "./start-home.ts";
import { openTitle, playTitleFrom } from "./title-page/open-title.tsx";
import { openCollectionsPage } from "./titles/collections-page.tsx";
import { FeaturedTitles } from "./titles/featured-titles.tsx";

/**
 * The headers, the shortcuts and the editing sheet get all of these by spreading, so a new field
 * reaches them as well.
 */
export interface HomePageProps {
  readonly parts: HomeParts;
  readonly page: BrowserPageLink;
  readonly tab: BrowserTab;
  readonly settings: SettingsStore;
  readonly sections: readonly AppSection[];
  readonly onSearch: (query: string, mode: HomeSearchMode, engine: SearchEngine | null) => unknown;
  readonly onImageSearch: (query: string) => unknown;
  /** Brings up the address bar. */
  readonly onOpenAddressBar: () => void;
  /**
   * Gets null when nothing is being done and when the page goes away. It should stay the same
   * function between renders: a new one makes the effect report null and then the task again.
   */
  readonly onTask: (task: HomeTask | null) => void;
  readonly database: AppDatabase;
  /** Whose bookmarks the app shows. */
  readonly owner: bigint;
}

/** Where there is so much room the channels stand beside the page. */
const ROOM_FOR_RAIL = { width: 840, height: 520 };
/** For so long after it was opened, a page takes ads that move its shortcuts. */
const SETTLING_MS = 600;
const lastBox: BoxMemory = { box: null };
/**
 * Takes the place of the feed's `adultAllowed` when there is no feed, because a hook can't be left
 * out of a render.
 */
const nobody = new ValueNotifier(false);

/** What a tab without a page shows: where to type, the person's own places, and something to watch or read. */
export function HomePage(props: HomePageProps) {
  const { parts, page, tab, onTask } = props;
  const { incognito } = tab;
  // Another layout would move everything: it comes with the next page.
  const [layout] = useState(() => parts.layout.value);
  // A built-in layout without a feed still has search, sites and hot switched on; only `feed` is
  // false then.
  const flags = useMemo(() => HomeModuleFlags.of(layout), [layout]);
  const isImmersive = layout.name === "immersive";
  // Incognito and a layout without the brand's feed both end in null here. Then there are no ad
  // rows, and `open` and `play` do nothing.
  const feeds = flags.feed && !incognito ? parts.feeds : null;
  const feed = feeds?.feed ?? null;
  // Only the immersive layout hands its list of channels to the feed itself. The visible channels
  // below get that list in both layouts.
  const home = useHomeFeed(feeds, tab, isImmersive ? layout.feedChannels : null);
  const channels = useVisibleChannels(home?.controller ?? null, feed?.adultAllowed ?? nobody, layout.feedChannels);

  const [task, setTask] = useState<HomeTask | null>(null);
  // The cleanup also runs between two tasks, so the owner hears null before it hears of the next
  // one.
  useEffect(() => {
    onTask(task);
    return () => onTask(null);
  }, [task, onTask]);
  // Ending a search only takes the focus away. The task is cleared when the field reports that and
  // `onTyping(false)` comes back, while `endEditing` clears it directly.
  const onTyping = (isTyping: boolean) => setTask(isTyping ? { kind: "search", end: dropFocus } : null);
  const endEditing = () => setTask(null);

  const openUrl = (url: string) => page.submitAddress(tab, url);
  const ads = useOwned(() => new AdHostState(parts.ads, openUrl));
  const { version: adsVersion } = useNotifier(ads);
  // The age is passed as a function, so it counts up to the moment when it is asked: 400 ms after
  // this effect it gives true, after 900 ms false.
  useEffect(() => {
    if (incognito) return;
    const start = performance.now();
    void ads.loadPlacements(() => performance.now() - start < SETTLING_MS);
  }, [ads, incognito]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for the ads that there are.
  const inserts = useMemo(() => (feed ? adRows(ads, feed) : []), [ads, adsVersion, feed]);

  const frame = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  // Null until the titles are drawn, which is a frame after the rest or, without a feed, not at
  // all. Its offset is where a chosen channel begins.
  const titles = useRef<HTMLDivElement>(null);
  const box = useBox(frame, lastBox);
  // An empty or failed answer ends the loading, too. Otherwise the rail would keep waiting for
  // channels that don't come.
  const isLoading = home !== null && !home.controller.firstLoadDone && !home.controller.emptyOrFailed;
  // Both sides must fit: 840 by 520 is enough, 1200 by 500 is not. Before the first measurement
  // there may be no box, which counts as too small.
  const isRoomy = box !== null && box.width >= ROOM_FOR_RAIL.width && box.height >= ROOM_FOR_RAIL.height;
  // The rail already stands while the feed loads, and goes again if that brings no channels.
  const hasRail = isRoomy && home !== null && (channels.length > 0 || isLoading);

  useEffect(() => {
    const toTop = () => scroller.current!.scrollTo({ top: 0, behavior: reducedMotion() ? "instant" : "smooth" });
    return parts.returnsToTop.listen(toTop);
  }, [parts]);

  // The lowest part comes a frame later, so that one can type sooner; not when somebody returns to it.
  const [hasFeed, setHasFeed] = useState(() => home !== null && (home.isWithin || home.offset > 0));
  // `frame` is the number of the request here and hides the ref of that name. Cancelling keeps a
  // page that has gone from being updated.
  useEffect(() => {
    const frame = requestAnimationFrame(() => setHasFeed(true));
    return () => cancelAnimationFrame(frame);
  }, []);

  const open = (item: FeedItem) => feed && openTitle(page, feed, item);
  const play = (item: FeedItem) => feed && playTitleFrom(page, feed, item);
  const showFavorites = () => {
    const onShowHistory = () => page.openInternalRoute("watch-history");
    return feed && openCollectionsPage(page.context, { feed, onOpen: open, onShowHistory });
  };
  // Needs the titles to be drawn, since it reads their offset.
  const selectChannel = (channel: FeedChannel) => {
    // The controller counts in its own list, not in the visible one. `indexOf` compares by
    // identity, so a copy of a channel would not be found.
    home!.controller.selectChannel(home!.controller.channels.indexOf(channel));
    // The new titles begin below the channels, wherever one was among the old ones.
    const [view, top] = [scroller.current!, titles.current!.offsetTop];
    // Only ever moves up: with titles at 400, a page scrolled to 900 goes to 400, and one at 100
    // stays.
    if (view.scrollTop > top) view.scrollTop = top;
  };
  // A channel that is visible is chosen on this page. One that isn't falls through, so
  // "page:feed/x" is opened as the route "feed/x"; a target without "page:" is treated as an
  // address.
  const openEntry = ({ target }: HomeEntry) => {
    const channel = channels.find(({ id }) => id === feedChannelOfTarget(target));
    if (channel) {
      selectChannel(channel);
      // `selectChannel` doesn't move down, and the shortcuts are above the titles, so the way down
      // has to be made here.
      scroller.current!.scrollTop = titles.current!.offsetTop;
      return;
    }
    return target.startsWith("page:") ? page.openInternalRoute(target.slice("page:".length)) : openUrl(target);
  };

  const header = { ...props, layout, flags, incognito, onTyping };
  return (
    <NPageBackdrop quiet={incognito} horizon={incognito}>
      <div ref={frame} className={styles.frame} data-task={task?.kind}>
        {hasRail && (
          <HomeRail
            feed={feed!}
            controller={home.controller}
            channels={channels}
            configured={layout.feedChannels}
            onShowFavorites={showFavorites}
            onSelect={(channel) => {
              selectChannel(channel);
              // The first visible channel leads back to the very top, with header and shortcuts;
              // the others lead to the titles.
              const top = channel === channels[0] ? 0 : titles.current!.offsetTop;
              scroller.current!.scrollTo({ top, behavior: "smooth" });
            }}
          />
        )}
        <div ref={scroller} className={styles.scroll}>
          <div className={`${styles.head} ${styles[layout.name]} ${feeds ? "" : styles.alone}`}>
            <div className={styles.header} inert={task?.kind === "edit"}>
              {isImmersive ? (
                <ImmersiveHeader
                  {...header}
                  hasRail={hasRail}
                  hotSearches={parts.hotSearches}
                  feedClient={feed?.client ?? null}
                  trendingTitles={home?.trending ?? []}
                  pictureOf={(item) => feed?.picture(item.image) ?? null}
                  openTitle={feed && open}
                  openPage={openUrl}
                />
              ) : (
                <StandardHeader {...header} />
              )}
            </div>
            {flags.sites && (
              <ShortcutsSection
                {...props}
                onOpen={openEntry}
                ads={incognito ? null : ads}
                isEditing={task?.kind === "edit"}
                onEdit={() => setTask({ kind: "edit", end: endEditing })}
              />
            )}
            {home && (home.featured.length > 0 || home.awaitsFeatured) && (
              <div inert={task !== null}>
                <FeaturedTitles
                  items={home.featured}
                  loading={home.featured.length === 0}
                  lively={task === null}
                  feed={feed!}
                  onOpen={(item) => {
                    home.reportFeatured("opened", item);
                    return open(item);
                  }}
                  onPlay={(item) => {
                    // Playing is reported as "opened", too, so the reports don't tell the two
                    // apart.
                    home.reportFeatured("opened", item);
                    return play(item);
                  }}
                  onShown={(item) => home.reportFeatured("shown", item)}
                />
              </div>
            )}
          </div>
          {home && hasFeed && (
            <div ref={titles} className={styles.feed} inert={task !== null}>
              <HomeFeedSection
                home={home}
                feed={feed!}
                channels={channels}
                configured={layout.feedChannels}
                hasRail={hasRail}
                onSelect={selectChannel}
                onOpen={open}
                onPlay={play}
                onShowWatching={() => page.openInternalRoute("watching")}
                onShowFavorites={showFavorites}
                onSearch={props.onOpenAddressBar}
                inserts={inserts}
              />
            </div>
          )}
        </div>
      </div>
      {task?.kind === "edit" && <EditingSheet {...props} onDone={endEditing} />}
    </NPageBackdrop>
  );
}

/**
 * Begins like the target of any internal page, so `openEntry` has to look for a channel before it
 * looks for "page:".
 */
const CHANNEL_TARGET = "page:feed/";

/** The id of the channel that a target names; null for all others. */
export function feedChannelOfTarget(target: string): string | null {
  // "page:feed/news" gives "news". "page:feed/" leaves an empty id, which becomes null, and
  // "page:feed" doesn't match for want of the slash.
  return target.startsWith(CHANNEL_TARGET) ? target.slice(CHANNEL_TARGET.length) || null : null;
}

/**
 * Acts on whatever has the focus, not just on the search box.
 */
function dropFocus(): void {
  (document.activeElement as HTMLElement | null)?.blur();
}
