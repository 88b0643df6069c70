/*
 * Puts a `WatchProgress` into words for a list row: how much is left, and when it was watched.
 * Neither exported function reads the clock; the caller passes `now`.
 */
import { formatDuration } from "../base/format-time.ts";
import type { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { daysBetween, formatHourMinute, formatMonthDay, formatYearMonthDay } from "../formats/dates.ts";
import type { WatchProgress } from "./watch-progress.ts";

/** "Ep. 6 · 11 min left". */
export function describeProgress(texts: NimbrelPagesLocalizations, progress: WatchProgress): string {
  const { episode, finished, position, duration } = progress;
  const ofEpisode = (text: string) =>
    episode === null
      ? text
      : texts.pick(`第 ${episode} 集 · ${text}`, `第 ${episode} 集 · ${text}`, `Ep. ${episode} · ${text}`);
  if (finished) return ofEpisode(texts.pick("已看完", "已看完", "Finished"));
  // Without a duration, as for a live stream, no remaining time can be worked out, so the position
  // is named instead.
  if (duration <= 0) {
    const time = formatDuration(position);
    // Behind the episode prefix the English word stands in mid-line, hence the lower case.
    return ofEpisode(texts.pick(`看到 ${time}`, `看到 ${time}`, `${episode === null ? "At" : "at"} ${time}`));
  }
  return ofEpisode(timeLeft(texts, Math.floor((duration - position) / 60_000)));
}

function timeLeft(texts: NimbrelPagesLocalizations, minutes: number): string {
  if (minutes <= 0) return texts.pick("还剩不到 1 分钟", "還剩不到 1 分鐘", "Less than a minute left");
  if (minutes < 60) return texts.pick(`还剩 ${minutes} 分钟`, `還剩 ${minutes} 分鐘`, `${minutes} min left`);
  // 125 minutes become 2 h 5 min, and exactly 60 become 1 h 0 min.
  const [hours, rest] = [Math.floor(minutes / 60), minutes % 60];
  return texts.pick(
    `还剩 ${hours} 小时 ${rest} 分钟`,
    `還剩 ${hours} 小時 ${rest} 分鐘`,
    `${hours} h ${rest} min left`,
  );
}

/** "Today 21:08", "Yesterday 22:15", "Sep 10". `language` is that of the app's locale. */
export function describeWatchedAt(
  texts: NimbrelPagesLocalizations,
  language: string,
  { updatedAt }: WatchProgress,
  now: number,
): string {
  // Counts calendar days, not spans of 24 hours: 23:50 seen at 00:05 is yesterday.
  const days = daysBetween(updatedAt, now);
  const time = formatHourMinute(updatedAt);
  if (days === 0) return texts.pick(`今天 ${time}`, `今天 ${time}`, `Today ${time}`);
  if (days === 1) return texts.pick(`昨天 ${time}`, `昨天 ${time}`, `Yesterday ${time}`);
  // The year is written only where it differs from that of `now`.
  const isThisYear = new Date(now).getFullYear() === new Date(updatedAt).getFullYear();
  return (isThisYear ? formatMonthDay : formatYearMonthDay)(updatedAt, language);
}
