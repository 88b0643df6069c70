/*
 * Lets a day, a week or a month be chosen by means of two separate states: the month on show, kept
 * here, and the chosen value, which the caller owns. The arrows move only what is on show, the
 * buttons of the grid only choose, and the lists can do both. Values travel as strings, with ""
 * for none, and `isFree` decides which of them the picker allows.
 */
import { useState } from "react";
import { type DateList, DateLists, type DatePart, numbersFrom } from "../../../../toolkit/date-lists.tsx";
import { pageLanguage, pageTexts } from "../page-language.tsx";
import type { DatePicker } from "../view-messages.ts";
import {
  addMonths,
  type Day,
  dateOf,
  daysIn,
  formatDay,
  formatMonth,
  isFree,
  nearestDay,
  parseDay,
  valueFor,
  weeksOf,
  yearsAround,
} from "./date-values.ts";
import styles from "./pickers.module.css";

type Month = Pick<Day, "year" | "month">;

interface CalendarProps {
  readonly picker: DatePicker;
  /** A day, a month or a week; "" for none. */
  readonly value: string;
  readonly today: Day;
  /**
   * Also called with "" when a choice can't follow the lists to another month or year.
   */
  readonly choose: (value: string) => void;
}

/** Lets a person choose a day, a week or a month: from lists or in a calendar. */
export function Calendar({ picker, value, today, choose }: CalendarProps) {
  const { kind } = picker;
  const texts = pageTexts();
  const language = pageLanguage();
  // Read at the first render only: a value chosen later doesn't move the month on show.
  const [shown, setShown] = useState<Month>(() => parseDay(value) ?? nearestDay(picker, today));
  const isMonths = kind === "month";
  // A month picker shows a whole year at a time, so an arrow moves it by 12 months.
  const turn = (count: number) => setShown(addMonths(shown, isMonths ? count * 12 : count));
  const chosen = parseDay(value);
  // True only if `chosen` isn't null. In a month picker the year alone decides, since all its
  // months are on show.
  const isChosenShown = chosen?.year === shown.year && (isMonths || chosen.month === shown.month);

  // Moves the view first, whatever is listed, and only then decides whether the choice changes
  // too.
  const onListed = (part: DatePart, listed: number) => {
    const year = part === "year" ? listed : shown.year;
    const month = part === "month" ? listed : shown.month;
    setShown({ year, month });
    // The chosen day comes along to the new month or year, unless it is a week: that belongs to its month.
    if (part !== "day" && (!isChosenShown || kind === "week")) return;
    // `chosen` can't be null here: without a listed day, the check above lets only a shown choice
    // pass.
    const day = part === "day" ? listed : chosen!.day;
    // The day is cut to the length of the new month: 31 January becomes 28 February in 2023. A
    // month picker keeps the chosen month, because `shown.month` may be another one there.
    const next = valueFor(kind, {
      year,
      month: isMonths ? chosen!.month : month,
      day: Math.min(day, daysIn(year, month)),
    });
    // A day that came along may lie outside what the picker allows; then nothing is chosen any
    // more.
    choose(isFree(picker, next) ? next : "");
  };
  const years = numbersFrom(...yearsAround(shown.year, picker)).reverse();
  const days: DateList = {
    label: texts.day,
    value: isChosenShown ? chosen.day : null,
    values: numbersFrom(1, daysIn(shown.year, shown.month)),
    isFree: (day) => isFree(picker, formatDay({ ...shown, day })),
  };
  const hasDays = kind === "date" || kind === "datetime-local";
  return (
    <>
      <div className={styles.turn}>
        <button type="button" aria-label={texts.previous} onClick={() => turn(-1)}>
          ‹
        </button>
        <DateLists
          language={language}
          months="short"
          lists={{
            year: { label: texts.year, value: shown.year, values: years },
            month: isMonths ? null : { label: texts.month, value: shown.month, values: numbersFrom(1, 12) },
            day: hasDays ? days : null,
          }}
          onChosen={onListed}
        />
        <button type="button" aria-label={texts.next} onClick={() => turn(1)}>
          ›
        </button>
      </div>
      {isMonths ? (
        <div className={styles.months}>
          {Array.from({ length: 12 }, (_, index) => formatMonth(shown.year, index + 1)).map((month, index) => (
            <button
              key={month}
              type="button"
              aria-pressed={month === value}
              disabled={!isFree(picker, month)}
              onClick={() => choose(month)}
            >
              {new Intl.DateTimeFormat(language, { month: "short", timeZone: "UTC" }).format(
                dateOf({ year: 2000, month: index + 1, day: 1 }),
              )}
            </button>
          ))}
        </div>
      ) : (
        <Days picker={picker} value={value} today={today} choose={choose} shown={shown} />
      )}
    </>
  );
}

/**
 * Draws whole weeks, so days of the neighbouring months appear too and can be chosen. The first
 * week also supplies the headings. In a week picker the days of a row share one value, so they are
 * marked together.
 */
function Days({ picker, value, today, choose, shown }: CalendarProps & { shown: Month }) {
  const { kind } = picker;
  const language = pageLanguage();
  // A week of the HTML standard begins on Monday everywhere.
  const weeks = weeksOf(shown.year, shown.month, kind === "week" ? 1 : firstWeekdayOf(language));
  // Both formats read dates in UTC, so `dateOf` has to build them in UTC as well, or names could
  // be a day off.
  const weekday = new Intl.DateTimeFormat(language, { weekday: "narrow", timeZone: "UTC" });
  const name = new Intl.DateTimeFormat(language, { dateStyle: "full", timeZone: "UTC" });
  return (
    <div className={styles.days}>
      {weeks[0]!.map((day) => (
        <span key={formatDay(day)} className={styles.weekday} aria-hidden="true">
          {weekday.format(dateOf(day))}
        </span>
      ))}
      {weeks.flat().map((day) => (
        <button
          key={formatDay(day)}
          type="button"
          aria-label={name.format(dateOf(day))}
          aria-pressed={valueFor(kind, day) === value}
          aria-current={formatDay(day) === formatDay(today) ? "date" : undefined}
          className={day.month === shown.month ? undefined : styles.otherMonth}
          disabled={!isFree(picker, valueFor(kind, day))}
          onClick={() => choose(valueFor(kind, day))}
        >
          {day.day}
        </button>
      ))}
    </div>
  );
}

/** As `Date` counts them: 0 is Sunday. */
function firstWeekdayOf(language: string): number {
  // `getWeekInfo` counts from Monday as 1 to Sunday as 7; the remainder turns 7 into 0 and leaves
  // the others as they are.
  return new Intl.Locale(language).getWeekInfo().firstDay % 7;
}
