import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { ChannelFeedController } from "../../feed/channel-feed-controller.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { NListFooter } from "../../kit/content/lists/list-footer.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NStatusPanel } from "../../kit/shells/status-panel.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { type FeedInsert, FeedList } from "../titles/feed-list.tsx";
import { FeedSkeleton } from "../titles/feed-skeleton.tsx";
import styles from "./channel-titles.module.css";

/** The titles of a channel, more of them as one scrolls, or what there is in their place. */
export function ChannelTitles(props: {
  controller: ChannelFeedController;
  /** The titles of the controller that may be shown. */
  items: readonly FeedItem[];
  feed: Feed;
  /** Whether nobody shall learn what is seen and opened here. */
  incognito?: boolean;
  onOpen: (item: FeedItem) => unknown;
  /** Stands among the titles. */
  inserts?: readonly FeedInsert[];
}) {
  const { controller, items, feed, incognito = false, onOpen, inserts } = props;
  if (items.length === 0) return <WithoutTitles controller={controller} />;
  return (
    <>
      <FeedList
        key={controller.currentChannel?.id}
        items={items}
        complete={controller.isComplete}
        feed={feed}
        onOpen={(item, position) => {
          if (!incognito) controller.reportOpened(item, position);
          return onOpen(item);
        }}
        {...(inserts && { inserts })}
        onNearEnd={() => void controller.loadMore()}
        onShown={(shown) => {
          if (!incognito) for (const item of shown) controller.reportShown(item, items.indexOf(item));
        }}
      />
      <FeedEnd controller={controller} />
    </>
  );
}

/** Below the last title: more on their way, or what keeps them from coming. */
function FeedEnd({ controller }: { controller: ChannelFeedController }) {
  const texts = pagesLocalizationsOf(useUiContext());
  if (controller.stopped) {
    return (
      <NListFooter
        message={texts.pick("加载失败", "載入失敗", "Couldn't load more")}
        retryLabel={texts.pick("重试", "重試", "Retry")}
        onRetry={() => controller.retryMore()}
      />
    );
  }
  // The turning sign is there only while somebody may be waiting, so that it always begins anew.
  const isAwaited = controller.loadingMore && !controller.showingCached;
  return controller.isComplete ? null : <div className={styles.end}>{isAwaited && <NListFooter busy />}</div>;
}

function WithoutTitles({ controller }: { controller: ChannelFeedController }) {
  const texts = pagesLocalizationsOf(useUiContext());
  if (controller.failed) {
    return (
      <NStatusPanel
        icon={glyphs.cloudOff}
        message={texts.pick(
          "加载失败, 请检查网络",
          "載入失敗, 請檢查網路",
          "Couldn't load this. Check your connection",
        )}
        primaryLabel={texts.pick("重试", "重試", "Retry")}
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
