import type { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { daysBetween } from "../formats/dates.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

/** How long ago something was, as people say it: from an hour on, the days of the calendar count. */
export function formatReportAge(texts: NimbrelPagesLocalizations, time: number, now: number): string {
  const minutes = Math.floor((now - time) / MINUTE_MS);
  if (minutes < 1) return texts.pick("刚刚", "剛剛", "Just now");
  if (minutes < 60) {
    const english = minutes === 1 ? "1 minute ago" : `${minutes} minutes ago`;
    return texts.pick(`${minutes} 分钟前`, `${minutes} 分鐘前`, english);
  }
  const days = daysBetween(time, now);
  if (days === 1) return texts.pick("昨天", "昨天", "Yesterday");
  if (days > 1) return texts.pick(`${days} 天前`, `${days} 天前`, `${days} days ago`);
  const hours = Math.floor((now - time) / HOUR_MS);
  return texts.pick(`${hours} 小时前`, `${hours} 小時前`, hours === 1 ? "1 hour ago" : `${hours} hours ago`);
}
