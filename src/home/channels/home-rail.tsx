/*
 * Turns the channels into entries of a rail and leads a tap back to the channel it stands for. An
 * entry carries only an icon and a title, so its index is the one link between the two, and both
 * directions have to use the same array.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { ChannelFeedController } from "../../feed/channel-feed-controller.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedChannel } from "../../feed/feed-channel.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { channelIcon } from "./channel-icon.ts";
import { openChannelManager } from "./channel-manager-page.tsx";
import { FeedChannelRail } from "./channel-rail.tsx";

/** The channels of the feed beside the page. */
export function HomeRail(props: {
  feed: Feed;
  controller: ChannelFeedController;
  channels: readonly FeedChannel[];
  /** The ids of the channels that the page's configuration names; empty for all of the feed. */
  configured: readonly string[];
  onSelect: (channel: FeedChannel) => void;
  onShowFavorites: () => unknown;
}) {
  const { feed, controller, channels, configured, onSelect, onShowFavorites } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // The current channel is found by identity, so `channels` must hold the very objects that the
  // controller holds. With [A, B, C] and C current the index is 2; with no current channel, or one
  // that isn't in the list, it is -1.
  return (
    <FeedChannelRail
      channels={channels.map((channel) => ({ icon: channelIcon(channel), label: channel.title }))}
      selectedIndex={controller.currentChannel ? channels.indexOf(controller.currentChannel) : -1}
      onSelect={(index) => onSelect(channels[index]!)}
      actions={[
        {
          icon: glyphs.heart,
          label: texts.pick("收藏", "收藏", "Favorites"),
          onTap: onShowFavorites,
        },
        ...(channels.length > 0
          ? [
              {
                icon: glyphs.layoutGrid,
                label: texts.pick("管理频道", "管理頻道", "Manage channels"),
                onTap: () => openChannelManager(context, { controller, feed, configured }),
              },
            ]
          : []),
      ]}
    />
  );
}
