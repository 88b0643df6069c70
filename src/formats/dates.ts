/**
 * Moments are milliseconds since 1970, as `Date.now()` gives them. Microseconds are their fraction: a
 * number holds them exactly enough to come back the same until the year 2248.
 */

/**
 * Reads ISO 8601 leniently: "2026-01-02", "20260102T030405Z", "2026-01-02 03:04:05.123456+08". Without a
 * zone the local time of this device counts. A day or hour beyond the end rolls over. Null for anything else.
 */
export function parseIsoDate(text: string): number | null {
  const parts =
    /^([+-]?\d{4,6})-?(\d\d)-?(\d\d)(?:[ T](\d\d)(?::?(\d\d)(?::?(\d\d)(?:[.,](\d+))?)?)?( ?Z| ?([+-])(\d\d)(?::?(\d\d))?)?)?$/i.exec(
      text,
    );
  if (parts === null) return null;
  const [, year, month, day, hour = 0, minute = 0, second = 0, fraction = "", zone, sign, zoneHour, zoneMinute] = parts;
  const microseconds = Number(fraction.slice(0, 6).padEnd(6, "0"));
  const date = new Date(0);
  if (zone === undefined) {
    date.setFullYear(Number(year), Number(month) - 1, Number(day));
    date.setHours(Number(hour), Number(minute), Number(second), 0);
  } else {
    const offset = (Number(zoneHour ?? 0) * 60 + Number(zoneMinute ?? 0)) * (sign === "-" ? -1 : 1);
    date.setUTCFullYear(Number(year), Number(month) - 1, Number(day));
    date.setUTCHours(Number(hour), Number(minute) - offset, Number(second), 0);
  }
  const time = date.getTime() + microseconds / 1000;
  return Number.isNaN(time) ? null : time;
}

/**
 * Writes a moment: "date" as 2026-01-02 (the local day), "local" as 2026-01-02T03:04:05.006 without a zone,
 * "utc" with a "Z" at its end. Microseconds follow the milliseconds only when there are some.
 */
export function formatIsoDate(time: number, form: "date" | "local" | "utc"): string {
  const total = Math.round(time * 1000);
  const milliseconds = Math.floor(total / 1000);
  const date = new Date(milliseconds);
  // Shifted by its offset, the local time stands in the UTC fields.
  const shown = form === "utc" ? date : new Date(milliseconds - date.getTimezoneOffset() * 60_000);
  const text = shown.toISOString().slice(0, -1);
  if (form === "date") return text.slice(0, text.indexOf("T"));
  const microseconds = total - milliseconds * 1000;
  return text + (microseconds === 0 ? "" : String(microseconds).padStart(3, "0")) + (form === "utc" ? "Z" : "");
}

/** How many midnights lie between two moments. Some days are an hour longer or shorter than others. */
export function daysBetween(earlier: number, later: number): number {
  const startOfDay = (time: number) => new Date(time).setHours(0, 0, 0, 0);
  return Math.round((startOfDay(later) - startOfDay(earlier)) / 86_400_000);
}

const englishMonths = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

/** "Jan 2, 2026" or "2026年1月2日", the local day. `language` is a tag or a locale name such as "zh_Hant". */
export function formatYearMonthDay(time: number, language: string): string {
  const year = new Date(time).getFullYear();
  const day = formatMonthDay(time, language);
  return isChinese(language) ? `${year}年${day}` : `${day}, ${year}`;
}

/** "Jan 2" or "1月2日", the local day. */
export function formatMonthDay(time: number, language: string): string {
  const date = new Date(time);
  if (isChinese(language)) return `${date.getMonth() + 1}月${date.getDate()}日`;
  return `${englishMonths[date.getMonth()]} ${date.getDate()}`;
}

/** "14:05", the local time of day. */
export function formatHourMinute(time: number): string {
  const date = new Date(time);
  return `${String(date.getHours()).padStart(2, "0")}:${String(date.getMinutes()).padStart(2, "0")}`;
}

function isChinese(language: string): boolean {
  return /^zh\b|^zh_/i.test(language);
}
