/*
 * Shows the titles a person has kept, in two tabs over the shared collections. The selected tab
 * picks a collection by name, the adult setting filters what it holds, and the result goes either
 * to a FeedList or to a panel that explains how to fill the tab. Opening a title and showing the
 * history are left to the callbacks of whoever opened the page.
 */
import { useState } from "react";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { Feed } from "../../feed/feed.ts";
import { FeedCollections } from "../../feed/feed-collections.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { NToolbarButton } from "../../kit/content/controls/toolbar-button.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NPageScaffold } from "../../kit/shells/page-scaffold.tsx";
import { pushPage } from "../../kit/shells/push-page.ts";
import { NSegmentedTabs } from "../../kit/shells/segmented-tabs.tsx";
import { NStatusPanel } from "../../kit/shells/status-panel.tsx";
import { TrackedPage } from "../../reporting/tracked-page.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../../toolkit/use-value.ts";
import styles from "./collections-page.module.css";
import { FeedList } from "./feed-list.tsx";

interface CollectionsProps {
  readonly feed: Feed;
  /**
   * Handed on to FeedList, which calls it with the item and also its position; the position is
   * simply ignored by a callback of this shape.
   */
  readonly onOpen: (item: FeedItem) => unknown;
  /** Shows what has been watched. */
  readonly onShowHistory: () => unknown;
}

/** Shows the titles that a person has kept. */
export async function openCollectionsPage(context: UiContext, props: CollectionsProps): Promise<void> {
  // The props are captured when the page is pushed, so callbacks that the opener creates later
  // don't reach a page that is already open.
  await pushPage(context, {
    name: "feed/collections",
    build: () => (
      <TrackedPage pageName="feed/collections">
        <CollectionsPage {...props} />
      </TrackedPage>
    ),
  });
}

function CollectionsPage({ feed, onOpen, onShowHistory }: CollectionsProps) {
  const texts = pagesLocalizationsOf(useUiContext());
  const collections = useNotifier(FeedCollections.shared);
  // Read as a live value next to the collections, so the filter below is worked out anew on each
  // render with the current setting.
  const adultAllowed = useValue(feed.adultAllowed);
  // The index of the tab, in the order of the labels below. It lives in the page, so a newly
  // opened page begins with favorites.
  const [selected, setSelected] = useState(0);
  // Any index but 0 means "later", so a third tab would need a change here as well as in the
  // labels, icon and message. The name is also the key of the FeedList: switching tabs mounts a
  // fresh list instead of reusing drawn rows and focus of the other one.
  const name = selected === 0 ? "favorite" : "later";
  const all = collections.items(name);
  // Hides titles without removing them from the collection, so they return when the setting allows
  // them. The empty panel depends on this filtered list: of three titles with one for adults two
  // are shown, and a lone adult title leaves the panel.
  const items = adultAllowed ? all : all.filter(({ adult }) => !adult);
  return (
    <NPageScaffold
      title={texts.pick("收藏", "收藏", "Favorites")}
      actions={
        <NToolbarButton
          icon={glyphs.history}
          label={texts.pick("观看历史", "觀看歷史", "Watch history")}
          onPressed={onShowHistory}
        />
      }
      bottom={
        <div className={styles.tabs}>
          <NSegmentedTabs
            labels={[texts.pick("收藏", "收藏", "Favorites"), texts.pick("稍后再看", "稍後再看", "Watch later")]}
            selectedIndex={selected}
            onChanged={setSelected}
          />
        </div>
      }
    >
      {items.length === 0 ? (
        <NStatusPanel
          icon={selected === 0 ? glyphs.heart : glyphs.clock}
          message={
            selected === 0
              ? texts.pick(
                  "看到喜欢的, 点一下心形就能收藏",
                  "看到喜歡的, 點一下心形就能收藏",
                  "Tap the heart on a title to keep it here",
                )
              : texts.pick(
                  "加入「稍后再看」的内容会出现在这里",
                  "加入「稍後再看」的內容會出現在這裡",
                  "Titles you save for later appear here",
                )
          }
        />
      ) : (
        <div className={styles.scroll}>
          <div className={styles.titles}>
            <FeedList key={name} items={items} complete feed={feed} onOpen={onOpen} />
          </div>
        </div>
      )}
    </NPageScaffold>
  );
}
