/*
 * Shows one page of a title's episodes in a pager, or a message with a retry when that page is
 * empty after a failure. The list holds the state: the shown page, the loaded episodes and the
 * marked one are read from it, and turning a page goes back to it.
 */
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NListFooter } from "../kit/content/lists/list-footer.tsx";
import { EpisodePager } from "../kit/content/titles/episode-pager.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier } from "../toolkit/use-value.ts";
import { EPISODES_PER_PAGE, type EpisodeList } from "./episode-list.ts";
import type { FeedEpisode } from "./feed-page.ts";

/** "26 in all", behind the heading of the episodes. */
export function episodesExtent(texts: NimbrelPagesLocalizations, { item, total }: EpisodeList): string {
  return item.episodesUpdated
    ? texts.pick(`更新至 ${total} 集`, `更新至 ${total} 集`, `${total} so far`)
    : texts.pick(`共 ${total} 集`, `共 ${total} 集`, `${total} in all`);
}

/** The episodes of a title, one marked and the watched ones muted. */
export function EpisodePicker(props: {
  episodes: EpisodeList;
  /** Without one they can only be looked at. */
  onSelect: ((episode: FeedEpisode) => unknown) | null;
}) {
  const episodes = useNotifier(props.episodes);
  const { onSelect } = props;
  const { total, shownPage, marked } = episodes;
  const start = shownPage * EPISODES_PER_PAGE;
  // On page 2 this takes indexes 60 to 89, or fewer at the end; it is empty until that page is
  // loaded.
  const shown = episodes.episodes.slice(start, start + EPISODES_PER_PAGE);
  if (shown.length === 0 && episodes.failed) return <Missing episodes={episodes} />;
  const showPage = async (page: number) => {
    // The page turns before its episodes are there, so the wait is seen on the new page. Page 1
    // then needs 60 episodes.
    episodes.showPageOf(page * EPISODES_PER_PAGE);
    await episodes.loadUntil((page + 1) * EPISODES_PER_PAGE);
  };
  return (
    <EpisodePager
      total={total}
      pageSize={EPISODES_PER_PAGE}
      page={shownPage}
      count={shown.length}
      loading={episodes.loading}
      cellOf={(index) => {
        // The index counts within the shown page, not the whole list.
        const episode = shown[index]!;
        const { number, badge, id } = episode;
        return { label: String(number), badge, current: id === marked?.id, muted: episodes.isFinished(episode) };
      }}
      onTap={onSelect && ((index) => onSelect(shown[index]!))}
      onPage={showPage}
    />
  );
}

/**
 * After a failure the list loads nothing further until its retry is called.
 */
function Missing({ episodes }: { episodes: EpisodeList }) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <NListFooter
      message={texts.pick("选集加载失败", "選集載入失敗", "Couldn't load the episodes")}
      retryLabel={texts.pick("重试", "重試", "Retry")}
      onRetry={() => episodes.retry()}
    />
  );
}
