import { formatHourMinute, formatYearMonthDay } from "../formats/dates.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { appLocale } from "./localizations.ts";

/** The local day in the app's language: "Jan 2, 2026"; "" without a time. */
export function formatDate(context: UiContext, time: number | null): string {
  return time === null ? "" : formatYearMonthDay(time, context.read(appLocale).language);
}

/** The local day and time of day: "Jan 2, 2026 14:05"; "" without a time. */
export function formatDateTime(context: UiContext, time: number | null): string {
  return time === null ? "" : `${formatDate(context, time)} ${formatHourMinute(time)}`;
}

/** How long something lasts, as players show it: "05:07", from an hour on "1:02:03". */
export function formatDuration(milliseconds: number): string {
  const seconds = Math.max(0, Math.trunc(milliseconds / 1000));
  const hours = Math.trunc(seconds / 3600);
  const rest = `${twoDigits(Math.trunc(seconds / 60) % 60)}:${twoDigits(seconds % 60)}`;
  return hours === 0 ? rest : `${hours}:${rest}`;
}

function twoDigits(value: number): string {
  return String(value).padStart(2, "0");
}
