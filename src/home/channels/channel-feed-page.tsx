/*
 * Opens a page for a single feed channel, with a lock in front of channels for adults. The page
 * gets a controller from the feed, sets its source and starts it, then compares the controller's
 * current channel with the one asked for. Confirming one's age changes feed.adultAllowed, which
 * takes the lock away and makes the page select its channel again. Until that channel is current,
 * a skeleton or an empty list is drawn in its place.
 */
import { useEffect } from "react";
import { ensureAdultConfirmed } from "../../account/adult-confirmation.tsx";
import { apiLanguageCode, appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { NPageScaffold } from "../../kit/shells/page-scaffold.tsx";
import { pushPage } from "../../kit/shells/push-page.ts";
import { NStatusPanel } from "../../kit/shells/status-panel.tsx";
import { TrackedPage } from "../../reporting/tracked-page.tsx";
import type { BrowserPageLink } from "../../tabs/browser-page-link.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useOwned, useValue } from "../../toolkit/use-value.ts";
import { openTitle } from "../title-page/open-title.tsx";
import { FeedSkeleton } from "../titles/feed-skeleton.tsx";
import styles from "./channel-feed-page.module.css";
import { ChannelTitles } from "./channel-titles.tsx";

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
  // Has to stand before the effect with start(): effects run in the order they are written, so the
  // source is set first. A change of language runs only this one again, on the same controller.
  useEffect(() => controller.setSource(language, feed.client), [controller, language, feed]);
  useEffect(() => controller.start(), [controller]);

  const { channels, currentChannel, showingCached, failed } = controller;
  // The controller has another channel until the service has named them all, and while this one may not be shown.
  const isThere = currentChannel?.id === channel;
  const adultAllowed = useValue(feed.adultAllowed);
  // Looked up in the full list, since currentChannel may be another one. It is false as long as
  // the list lacks this channel, so the lock can't appear before then.
  const isForAdults = channels.some(({ id, adult }) => id === channel && adult);
  // Asking for the channel at the start isn't enough when it was locked: the controller then holds
  // another. Once adultAllowed turns true, the lock goes, this selects the channel, and the
  // skeleton fills the gap until it is current. The skeleton's condition names isForAdults for
  // that moment, when showingCached may already be false.
  useEffect(() => {
    if (isForAdults && adultAllowed) controller.selectChannelById(channel);
  }, [controller, channel, isForAdults, adultAllowed]);
  // Titles of a channel that merely stands in are never drawn here. A channel that isn't for
  // adults still drops its single adult items.
  const items = isThere ? controller.items.filter(({ adult }) => currentChannel.adult || !adult) : [];
  return (
    <NPageScaffold title={isThere ? currentChannel.title : texts.pick("频道", "頻道", "Channel")}>
      <div className={styles.scroll}>
        <div className={styles.page}>
          {isForAdults && !adultAllowed ? (
            <NStatusPanel
              icon={glyphs.lock}
              title={texts.pick("18+ 频道", "18+ 頻道", "18+ channel")}
              message={texts.pick(
                "确认年龄后可以查看",
                "確認年齡後可以查看",
                "You can see it once you have confirmed your age",
              )}
              primaryLabel={texts.pick("确认年龄", "確認年齡", "Confirm your age")}
              onPrimary={() => ensureAdultConfirmed(context)}
            />
          ) : !isThere && (isForAdults || showingCached) && !failed ? (
            <FeedSkeleton />
          ) : (
            <ChannelTitles controller={controller} items={items} feed={feed} incognito={incognito} onOpen={onOpen} />
          )}
        </div>
      </div>
    </NPageScaffold>
  );
}
