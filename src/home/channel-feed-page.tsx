/*
 * Opens a page for a single feed channel and draws its titles. The opening function collects what
 * the page needs from the browser, and the page itself gets a controller from the feed, gives it a
 * source and starts it. What is drawn then follows from whether the controller's current channel
 * is the one asked for.
 */
import { useEffect } from "react";
import { apiLanguageCode, appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import type { Feed } from "../feed/feed.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../toolkit/use-value.ts";
import styles from "./channel-feed-page.module.css";
import { ChannelTitles } from "./channel-titles.tsx";
import { FeedSkeleton } from "./feed-skeleton.tsx";
import { openTitle } from "./open-title.tsx";

interface ChannelPageProps {
  readonly feed: Feed;
  /** The id of the channel. */
  readonly channel: string;
  readonly incognito: boolean;
  readonly onOpen: (item: FeedItem) => unknown;
}

/** Shows one channel of the feed on a page of its own, also one that the home page doesn't have. */
export async function openChannelPage(page: BrowserPageLink, feed: Feed, channel: string): Promise<void> {
  // Read once, when the page opens; without a current tab it counts as not incognito.
  const incognito = page.tabs.current?.incognito ?? false;
  const onOpen = (item: FeedItem) => openTitle(page, feed, item);
  await pushPage(page.context, {
    name: "feed/channel",
    build: () => (
      <TrackedPage pageName="feed/channel">
        <ChannelFeedPage feed={feed} channel={channel} incognito={incognito} onOpen={onOpen} />
      </TrackedPage>
    ),
  });
}

function ChannelFeedPage({ feed, channel, incognito, onOpen }: ChannelPageProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const language = apiLanguageCode(context.read(appLocale).language);
  const controller = useNotifier(useOwned(() => feed.openChannels(language, channel)));
  // Effects run in the order they are written, so on mounting the source is set before start(). A
  // new language runs only this one again.
  useEffect(() => controller.setSource(language, feed.client), [controller, language, feed]);
  useEffect(() => controller.start(), [controller]);

  // While the wanted channel is missing, the skeleton stands only as long as showingCached holds
  // and nothing has failed. Otherwise ChannelTitles is drawn with an empty list.
  const { currentChannel, showingCached, failed } = controller;
  // Until the service has named its channels, another one may stand in for it.
  const isThere = currentChannel?.id === channel;
  // Empty while another channel stands in, so that its titles never appear here. In a channel that
  // isn't for adults, single adult items are left out.
  const items = isThere ? controller.items.filter(({ adult }) => currentChannel.adult || !adult) : [];
  return (
    <NPageScaffold title={isThere ? currentChannel.title : texts.pick("频道", "頻道", "Channel")}>
      <div className={styles.page}>
        {!isThere && showingCached && !failed ? (
          <FeedSkeleton />
        ) : (
          <ChannelTitles controller={controller} items={items} feed={feed} incognito={incognito} onOpen={onOpen} />
        )}
      </div>
    </NPageScaffold>
  );
}
