import type { DatePicker } from "../view-messages.ts";

/**
 * The values of date fields as the HTML standard writes them: "2027-03-09", "2027-03", "2027-W10", "14:05".
 * All days are counted in UTC, where every one has 24 hours.
 */
export interface Day {
  readonly year: number;
  /** 1 to 12. */
  readonly month: number;
  readonly day: number;
}

const DAY_MS = 86_400_000;

export function dayOf(date: Date): Day {
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() };
}

export function dateOf({ year, month, day }: Day): Date {
  const date = new Date(0);
  date.setUTCFullYear(year, month - 1, day);
  return date;
}

export function formatDay({ year, month, day }: Day): string {
  return `${formatMonth(year, month)}-${digits(day)}`;
}

export function formatMonth(year: number, month: number): string {
  return `${String(year).padStart(4, "0")}-${digits(month)}`;
}

/** The week that a day belongs to: its Thursday decides the year. */
export function formatWeek(day: Day): string {
  const date = dateOf(day);
  const thursday = new Date(date.getTime() + (4 - (date.getUTCDay() || 7)) * DAY_MS);
  const newYear = dateOf({ year: thursday.getUTCFullYear(), month: 1, day: 1 });
  const week = 1 + Math.floor((thursday.getTime() - newYear.getTime()) / DAY_MS / 7);
  return `${String(thursday.getUTCFullYear()).padStart(4, "0")}-W${digits(week)}`;
}

/** The first day that a date, month or week names; null for anything else, years beyond 9999 included. */
export function parseDay(value: string): Day | null {
  const week = /^(\d{4})-W(\d\d)$/.exec(value);
  if (week) {
    const fourth = dateOf({ year: Number(week[1]), month: 1, day: 4 });
    const monday = fourth.getTime() + ((Number(week[2]) - 1) * 7 + 1 - (fourth.getUTCDay() || 7)) * DAY_MS;
    return dayOf(new Date(monday));
  }
  const parts = /^(\d{4})-(\d\d)(?:-(\d\d))?/.exec(value);
  return parts && { year: Number(parts[1]), month: Number(parts[2]), day: Number(parts[3] ?? 1) };
}

/** The weeks that a calendar shows for a month, each from the first day of the week on. */
export function weeksOf(year: number, month: number, firstWeekday: number): Day[][] {
  const first = dateOf({ year, month, day: 1 });
  let at = first.getTime() - ((first.getUTCDay() - firstWeekday + 7) % 7) * DAY_MS;
  const weeks: Day[][] = [];
  do {
    weeks.push(Array.from({ length: 7 }, (_, index) => dayOf(new Date(at + index * DAY_MS))));
    at += 7 * DAY_MS;
  } while (dayOf(new Date(at)).month === month);
  return weeks;
}

/** Stops at the first and the last year that are written with four digits. */
export function addMonths({ year, month }: Pick<Day, "year" | "month">, count: number): Pick<Day, "year" | "month"> {
  const months = Math.min(Math.max(year * 12 + month - 1 + count, 12), 9999 * 12 + 11);
  return { year: Math.floor(months / 12), month: (months % 12) + 1 };
}

/** What a field holds when this day is chosen. */
export function valueFor(kind: DatePicker["kind"], day: Day): string {
  if (kind === "month") return formatMonth(day.year, day.month);
  return kind === "week" ? formatWeek(day) : formatDay(day);
}

export function daysIn(year: number, month: number): number {
  return dateOf({ year, month: month + 1, day: 0 }).getUTCDate();
}

/** Whether the page takes this day, month or week. */
export function isFree({ kind, min, max, step, initial }: DatePicker, value: string): boolean {
  const day = parseDay(value);
  // The first and the last month also show days of years that no field takes.
  if (!day || day.year < 1) return false;
  if (kind === "datetime-local") return isWithin(value, min.slice(0, 10), max.slice(0, 10));
  // Steps are counted from here on, else from the first day, month and week of 1970.
  const base = parseDay(min) ?? parseDay(initial) ?? parseDay(kind === "week" ? "1970-W01" : "1970-01-01")!;
  const months = (day.year - base.year) * 12 + day.month - base.month;
  const days = Math.round((dateOf(day).getTime() - dateOf(base).getTime()) / DAY_MS);
  const distance = kind === "month" ? months : kind === "week" ? days / 7 : days;
  return isWithin(value, min, max) && (step < 1 || distance % Math.round(step) === 0);
}

/** Where a calendar begins without a value: today, if the page takes days about now. */
export function nearestDay({ kind, min, max }: DatePicker, today: Day): Day {
  const value = valueFor(kind, today);
  if (max !== "" && value > max) return parseDay(max) ?? today;
  return min !== "" && value < min ? (parseDay(min) ?? today) : today;
}

/** The first and the last year that a list offers around the shown one. */
export function yearsAround(shown: number, { min, max }: DatePicker): [first: number, last: number] {
  const first = Math.max(parseDay(min)?.year ?? 1, shown - 150, 1);
  const last = Math.min(parseDay(max)?.year ?? Number.POSITIVE_INFINITY, shown + 100);
  // The calendar can be turned beyond the limits.
  return [Math.min(first, shown), Math.max(last, shown)];
}

/** The limits and values of one kind are written alike, so they compare as texts; "" is no limit. */
export function isWithin(value: string, min: string, max: string): boolean {
  return (min === "" || value >= min) && (max === "" || value <= max);
}

export function digits(value: number): string {
  return String(value).padStart(2, "0");
}
