import { formatDuration } from "../../base/format-time.ts";
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import type { FeedItem } from "../../feed/feed-item.ts";

/** What kind of title it is; null for one that the app doesn't know. */
export function feedKindLabel(texts: NimbrelPagesLocalizations, kind: string): string | null {
  const labels: Readonly<Record<string, string>> = {
    movie: texts.pick("电影", "電影", "Movie"),
    series: texts.pick("剧集", "劇集", "Series"),
    short: texts.pick("短片", "短片", "Clip"),
    anime: texts.pick("动画", "動畫", "Anime"),
    novel: texts.pick("小说", "小說", "Novel"),
    comic: texts.pick("漫画", "漫畫", "Comic"),
    article: texts.pick("文章", "文章", "Article"),
    video: texts.pick("视频", "影片", "Video"),
  };
  return Object.hasOwn(labels, kind) ? labels[kind]! : null;
}

/** On the lower edge of a cover: how much there is of it. */
export function extentLabel(texts: NimbrelPagesLocalizations, item: FeedItem): string | null {
  const { episodesTotal: total, episodesUpdated, duration, kind } = item;
  if (total !== null && episodesUpdated) return texts.pick(`更新至 ${total} 集`, `更新至 ${total} 集`, `Ep. ${total}`);
  if (total !== null) return texts.pick(`全 ${total} 集`, `全 ${total} 集`, `${total} ep.`);
  const isClip = kind === "short" || kind === "video";
  return isClip && duration !== null ? formatDuration(duration * 1000).replace(/^0(?=\d:)/, "") : null;
}

/** A score says something only where few have one like it. */
export function scoreLabel({ score }: FeedItem): string | null {
  return score !== null && score >= 9 ? score.toFixed(1) : null;
}

/** One line below the name. */
export function detailLine(texts: NimbrelPagesLocalizations, item: FeedItem): string {
  const { year, genres, source, subtitle, kind } = item;
  if (source) return source;
  const parts = [year, genres[0] ?? subtitle ?? feedKindLabel(texts, kind)];
  return parts.filter((part) => part !== null).join(" · ");
}

export function runningTime(texts: NimbrelPagesLocalizations, seconds: number): string {
  const minutes = Math.max(Math.round(seconds / 60), 1);
  return texts.pick(`${minutes} 分钟`, `${minutes} 分鐘`, `${minutes} min`);
}
