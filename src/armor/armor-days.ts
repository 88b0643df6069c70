import { formatIsoDate, parseIsoDate } from "../formats/dates.ts";

/** A local day, as "2027-01-02": such texts sort by time. */
export function armorDayKey(time: number): string {
  return formatIsoDate(time, "date");
}

/** The start of the day; null for a text of another shape. */
export function parseDayKey(key: string): number | null {
  return /^\d{4}-\d\d-\d\d$/.test(key) ? parseIsoDate(key) : null;
}

/** The day of `key` and those before it, `count` in all, the newest first. */
export function recentDayKeys(key: string, count: number): string[] {
  const start = parseDayKey(key);
  return start === null ? [] : Array.from({ length: count }, (_, before) => armorDayKey(dayAfter(start, -before)));
}

/** How long it is until a second after midnight. */
export function delayToNextDay(now: number): number {
  return dayAfter(now, 1) + 1000 - now;
}

/** Midnight, so many days later. Days with a clock change are longer or shorter than others. */
export function dayAfter(time: number, days: number): number {
  const date = new Date(time);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime();
}
