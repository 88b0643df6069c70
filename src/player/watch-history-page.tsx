/*
 * Shows what somebody has watched as a page of rows, in two variants that differ only in a
 * `WatchList` object: the full history, and what is still unfinished. Both openers push the same
 * component, which reads its rows from the shared `WatchProgressStore` on each render and keeps no
 * copy. Tapping a row closes the page and hands the title to the host, while removing, undoing and
 * clearing go straight to the store, whose notification brings the changed list back to the
 * screen.
 */
import { appLocale, type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import type { Feed } from "../feed/feed.ts";
import { type FeedImage, FeedItem } from "../feed/feed-item.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { NCoverImage } from "../kit/content/titles/cover-image.tsx";
import { NProgressStrip } from "../kit/content/titles/progress-strip.tsx";
import { NTitleCover } from "../kit/content/titles/title-cover.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import styles from "./watch-history-page.module.css";
import { describeProgress, describeWatchedAt } from "./watch-history-texts.ts";
import type { WatchProgress } from "./watch-progress.ts";
import { WatchProgressStore } from "./watch-progress-store.ts";

/**
 * Counts shows, not stored entries: `recent` stops collecting once it has this many.
 */
const MAX_WATCHING = 200;

export interface WatchListHost {
  /**
   * Only adds the notice above the list; the rows are the same either way.
   */
  readonly incognito: boolean;
  /** For the pictures; null when the brand has no feed. */
  readonly feed: Feed | null;
  /** Goes on with what was chosen. The page has closed by then. */
  onOpen(item: FeedItem, progress: WatchProgress): unknown;
}

/** In what the two lists, the history and what is being watched, differ. */
interface WatchList {
  /**
   * Serves both as the name of the route and as the page name for `TrackedPage`.
   */
  readonly name: string;
  entries(store: WatchProgressStore): readonly WatchProgress[];
  /**
   * `entries` are the rows of the render in which clearing was chosen.
   */
  clear(store: WatchProgressStore, entries: readonly WatchProgress[]): void;
  title(texts: NimbrelPagesLocalizations): string;
  emptyTitle(texts: NimbrelPagesLocalizations): string;
  emptyText(texts: NimbrelPagesLocalizations): string;
  clearTitle(texts: NimbrelPagesLocalizations): string;
  /**
   * `count` is the number of rows: a show with five watched episodes is one row, so it counts
   * once.
   */
  clearText(texts: NimbrelPagesLocalizations, count: number): string;
}

const history: WatchList = {
  name: "watch-history",
  entries: (store) => store.history(),
  // Ignores the rows it is given: titles for adults go as well, though the list leaves them out.
  clear: (store) => store.clearHistory(),
  title: (texts) => texts.pick("观看历史", "觀看歷史", "Watch history"),
  emptyTitle: (texts) => texts.pick("还没有观看历史", "還沒有觀看歷史", "No watch history yet"),
  emptyText: (texts) =>
    texts.pick(
      "看过的剧和视频会记在这里，看完的也在",
      "看過的劇和影片會記在這裡，看完的也在",
      "Shows and videos you watch are kept here, including the ones you've finished",
    ),
  clearTitle: (texts) => texts.pick("清空观看历史？", "清空觀看歷史？", "Clear watch history?"),
  clearText: (texts, count) =>
    texts.pick(
      `会移除这台设备上的全部 ${count} 条观看历史和它们的播放位置，「继续观看」也会一并清空，无法恢复。`,
      `會移除這臺裝置上的全部 ${count} 條觀看歷史和它們的播放位置，「繼續觀看」也會一併清空，無法恢復。`,
      `This removes ${entriesText(count)}, and empties Continue watching. It can't be undone.`,
    ),
};

const watching: WatchList = {
  name: "watching",
  // Finished entries are skipped one by one, not whole shows: with episode 1 begun and episode 2
  // finished later, the show is listed with episode 1.
  entries: (store) => store.recent({ limit: MAX_WATCHING }),
  // `showId` is never null here, as `recent` skips entries without one. Forgetting goes by show,
  // so finished episodes of a listed show leave the history too.
  clear: (store, entries) => store.forgetShows(new Set(entries.map(({ showId }) => showId!))),
  title: (texts) => texts.pick("继续观看", "繼續觀看", "Continue watching"),
  emptyTitle: (texts) => texts.pick("还没有在看的内容", "還沒有在看的內容", "Nothing in progress yet"),
  emptyText: (texts) =>
    texts.pick(
      "看过的剧和视频会记在这里，下次从上次的位置接着看",
      "看過的劇和影片會記在這裡，下次從上次的位置接著看",
      "Shows and videos you watch are kept here so you can pick up where you left off",
    ),
  clearTitle: (texts) => texts.pick("清空全部观看记录？", "清空全部觀看記錄？", "Clear all watch history?"),
  clearText: (texts, count) =>
    texts.pick(
      `会移除这台设备上的全部 ${count} 条记录和它们的播放位置，无法恢复。`,
      `會移除這臺裝置上的全部 ${count} 條記錄和它們的播放位置，無法恢復。`,
      `This removes ${entriesText(count)}. It can't be undone.`,
    ),
};

/**
 * For the English texts alone, which need a singular; the Chinese ones put the number straight in.
 * Zero doesn't get here, because an empty list has no clear button.
 */
function entriesText(count: number): string {
  return count === 1
    ? "the one entry on this device and its playback position"
    : `all ${count} entries on this device and their playback positions`;
}

/** Everything that was watched, what has been finished as well. */
export function openWatchHistoryPage(context: UiContext, host: WatchListHost): Promise<void> {
  return openWatchList(context, host, history);
}

/** What somebody has begun to watch. */
export function openWatchingPage(context: UiContext, host: WatchListHost): Promise<void> {
  return openWatchList(context, host, watching);
}

async function openWatchList(context: UiContext, host: WatchListHost, list: WatchList): Promise<void> {
  await pushPage(context, {
    name: list.name,
    build: () => (
      <TrackedPage pageName={list.name}>
        <WatchListPage host={host} list={list} />
      </TrackedPage>
    ),
  });
}

function WatchListPage({ host, list }: { host: WatchListHost; list: WatchList }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // This subscription is what updates the page: none of the handlers below sets any state after
  // changing the store.
  const store = useNotifier(WatchProgressStore.instance);
  const entries = list.entries(store);
  // Taken once per render, so that all rows judge today and yesterday by the same moment.
  const now = Date.now();

  // Works on the `entries` of its own render, so the dialog names the number of rows that were on
  // screen when the button was pressed, even if the store changes while the dialog is open.
  const clear = async () => {
    const clearLabel = texts.pick("清空", "清空", "Clear");
    const options = { title: list.clearTitle(texts), confirmLabel: clearLabel };
    if (await showConfirmDialog(context, list.clearText(texts, entries.length), options)) list.clear(store, entries);
  };
  const open = (item: FeedItem, entry: WatchProgress) => {
    // The page goes before the host is called: popping afterwards could take away a page that the
    // host has just pushed. If something else is on top by now, nothing is popped.
    if (context.route?.isCurrent) context.navigator.pop();
    return host.onOpen(item, entry);
  };
  return (
    <NPageScaffold
      title={list.title(texts)}
      actions={
        entries.length > 0 && (
          <NToolbarButton icon={glyphs.trash2} label={texts.pick("清空", "清空", "Clear")} onPressed={clear} />
        )
      }
    >
      <div className={styles.page}>
        {host.incognito && (
          <div className={styles.notice}>
            <NNoticeBanner
              icon={glyphs.hatGlasses}
              tone="neutral"
              message={texts.pick(
                "无痕窗口里看的不会记在这里",
                "無痕視窗裡看的不會記在這裡",
                "What you watch in incognito isn't recorded here",
              )}
            />
          </div>
        )}
        {entries.length === 0 ? (
          <NStatusPanel
            icon={glyphs.history}
            mood="curious"
            title={list.emptyTitle(texts)}
            message={list.emptyText(texts)}
          />
        ) : (
          <div className={styles.list}>
            <NListGroup>
              {entries.map((entry) => {
                const item = historyItemOf(store, entry);
                // A show occurs once in either list, so its id is a unique key.
                return (
                  <NInfoRow
                    key={entry.showId}
                    title={item.title}
                    subtitle={`${describeProgress(texts, entry)}\n${describeWatchedAt(texts, context.read(appLocale).toString(), entry, now)}`}
                    leading={<WatchedPicture item={item} entry={entry} feed={host.feed} />}
                    wideLeading
                    trailing={
                      <NToolbarButton
                        icon={glyphs.ellipsisVertical}
                        label={texts.pick("更多操作", "更多操作", "More actions")}
                        onPressed={() => showRowActions(context, item, entry, () => open(item, entry))}
                      />
                    }
                    onTap={() => open(item, entry)}
                  />
                );
              })}
            </NListGroup>
          </div>
        )}
      </div>
    </NPageScaffold>
  );
}

/** What isn't a title of the feed has only the name under which it was played. */
function historyItemOf(store: WatchProgressStore, { showId, title }: WatchProgress): FeedItem {
  // The lists hold only entries with a `showId`, hence the assertions. An item made here isn't
  // stored, but the row, its menu and the host use it like one from the feed.
  return store.itemOf(showId!) ?? new FeedItem({ id: showId!, kind: "video", title: title ?? "" });
}

function WatchedPicture({ item, entry, feed }: { item: FeedItem; entry: WatchProgress; feed: Feed | null }) {
  const picture = feed?.picture(coverOf(item)) ?? null;
  // Used twice: in place of a picture when there is none, and as the fallback of `NCoverImage`.
  const cover = (
    <>
      <NTitleCover title={item.title} showText={false} />
      <NIcon glyph={glyphs.play} size={20} className={styles.glyph} />
    </>
  );
  // A finished entry may have stopped at 95 %, or just under 30 seconds before the end; its strip
  // is drawn full all the same.
  return (
    <>
      {picture ? <NCoverImage source={picture} fallback={cover} /> : cover}
      <NProgressStrip value={entry.finished ? 1 : entry.fraction} />
    </>
  );
}

/** The narrowest of the wide pictures: rows are small. */
function coverOf({ banner, image }: FeedItem): FeedImage | null {
  // Sorts a copy, since `sort` would reorder the item's own array. Widths of 1280 and 640 give the
  // 640 one; a missing width counts as 0 and so comes first. With an empty `banner` there is no
  // first element, and `image` takes over.
  return [...banner].sort((a, b) => (a.width ?? 0) - (b.width ?? 0))[0] ?? image;
}

/**
 * Both labels of the first action run the same `onOpen`, which is also what a tap on the row does.
 * The host gets the entry and can tell from it whether the title was finished.
 */
function showRowActions(context: UiContext, item: FeedItem, entry: WatchProgress, onOpen: () => unknown) {
  const texts = pagesLocalizationsOf(context);
  return showActionSheet(context, [
    {
      icon: entry.finished ? glyphs.rotateCcw : glyphs.play,
      label: entry.finished
        ? texts.pick("重新播放", "重新播放", "Play again")
        : texts.pick("继续播放", "繼續播放", "Continue"),
      onTap: onOpen,
    },
    {
      icon: glyphs.trash2,
      label: texts.pick("移除记录", "移除記錄", "Remove"),
      // Takes all episodes of the show, not just the one that the row describes.
      onTap: () => removeShow(context, item),
    },
  ]);
}

/**
 * Removes without asking and offers an undo instead. The toast's callback holds `removed`, the
 * entries and the title that the store has just dropped.
 */
function removeShow(context: UiContext, { id, title }: FeedItem): void {
  const store = WatchProgressStore.instance;
  const removed = store.removeShow(id);
  // Nothing was there any more, for example because the show went while the menu was open: without
  // a removal there is nothing to report or undo.
  if (removed.progress.length === 0 && !removed.item) return;
  const texts = pagesLocalizationsOf(context);
  showToast(context, texts.pick(`已移除「${title}」`, `已移除「${title}」`, `Removed “${title}”`), {
    action: { label: texts.pick("撤销", "撤銷", "Undo"), onPressed: () => store.restore(removed) },
  });
}
