/*
 * Checks the calendar arithmetic by fixed examples whose weekdays and distances can be counted by
 * hand. Texts go through `parseDay` and come back through the format functions, so both directions
 * are tested together. The cases lie mostly at edges: turns of the year, partly filled weeks,
 * limits, and the last year with four digits.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { DatePicker } from "../view-messages.ts";
import { addMonths, formatDay, formatWeek, isFree, nearestDay, parseDay, weeksOf } from "./date-values.ts";

/**
 * Empty limits count as none and a step of 1 bars no day, so each case spreads in only what it
 * tests.
 */
const anyDay: DatePicker = {
  kind: "date",
  label: "",
  value: "",
  min: "",
  max: "",
  initial: "",
  step: 1,
  required: false,
};

test("weeks belong to the year of their Thursday, and are read back as their Monday", () => {
  // 2027-01-01 is a Friday. Its Thursday, 2026-12-31, comes 364 days after new year, and 1 + 364 /
  // 7 gives week 53 of 2026. 2027-03-14 is a Sunday, which counts as day 7 and so ends its week.
  const cases = [
    ["2027-01-01", "2026-W53", "2026-12-28"],
    ["2026-12-31", "2026-W53", "2026-12-28"],
    ["2024-12-30", "2025-W01", "2024-12-30"],
    ["2027-03-14", "2027-W10", "2027-03-08"],
  ] as const;
  for (const [day, week, monday] of cases) {
    assert.equal(formatWeek(parseDay(day)!), week);
    assert.equal(formatDay(parseDay(week)!), monday);
  }
});

test("a calendar shows whole weeks and no more than the month needs", () => {
  const shown = (year: number, month: number, first: number) =>
    weeksOf(year, month, first).map((week) => `${formatDay(week[0]!)}…${week[6]!.day}`);
  // This February begins on a Monday and has 28 days, so a fifth week would hold nothing of it.
  assert.deepEqual(shown(2027, 2, 1), ["2027-02-01…7", "2027-02-08…14", "2027-02-15…21", "2027-02-22…28"]);
  assert.equal(shown(2027, 5, 1).at(-1), "2027-05-31…6");
  assert.equal(shown(2027, 5, 0)[0], "2027-04-25…1");
  assert.deepEqual(addMonths({ year: 2027, month: 1 }, -1), { year: 2026, month: 12 });
});

test("a calendar offers what the page's limits and steps allow, and begins as near to today as they do", () => {
  // The second case counts from `initial`: two days back fits the step, while eight days on fits
  // too but lies past `max`. With a time, only the date part of `min` counts and the step is
  // ignored.
  const cases: [picker: Partial<DatePicker>, free: string, barred: string][] = [
    [{ min: "2027-03-01", step: 7 }, "2028-02-07", "2028-02-08"],
    [{ initial: "2027-03-02", step: 2, max: "2027-03-08" }, "2027-02-28", "2027-03-10"],
    [{ step: 10 }, "1970-01-11", "1970-01-12"],
    [{ kind: "month", min: "2027-01", step: 3 }, "2028-04", "2028-05"],
    [{ kind: "week", min: "2026-W53", step: 2 }, "2027-W02", "2027-W03"],
    [{ kind: "datetime-local", min: "2027-03-09T10:00", step: 60 }, "2027-03-09", "2027-03-08"],
  ];
  for (const [limits, free, barred] of cases) {
    const picker = { ...anyDay, ...limits };
    assert.deepEqual([isFree(picker, free), isFree(picker, barred)], [true, false], free);
  }
  // The last week runs on into the year 10000, whose five digits `parseDay` refuses.
  const last = weeksOf(9999, 12, 1).flat().map(formatDay);
  assert.equal(
    last.filter((day) => isFree(anyDay, day)).at(-1),
    "9999-12-31",
    "a calendar shows the days behind it, too",
  );
  assert.deepEqual(addMonths({ year: 9999, month: 12 }, 1), { year: 9999, month: 12 });
  const today = parseDay("2027-03-09")!;
  const begin = (limits: Partial<DatePicker>) => formatDay(nearestDay({ ...anyDay, ...limits }, today));
  assert.equal(begin({ min: "1900-01-01" }), "2027-03-09");
  assert.equal(begin({ min: "1900-01-01", max: "2009-05-20" }), "2009-05-20");
  assert.equal(begin({ min: "2027-06-01" }), "2027-06-01");
});
