import assert from "node:assert/strict";
import { test } from "node:test";
import { addMonths, formatDay, formatWeek, parseDay, weeksOf } from "./date-values.ts";

test("weeks belong to the year of their Thursday, and are read back as their Monday", () => {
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
  assert.deepEqual(shown(2027, 2, 1), ["2027-02-01…7", "2027-02-08…14", "2027-02-15…21", "2027-02-22…28"]);
  assert.equal(shown(2027, 5, 1).at(-1), "2027-05-31…6");
  assert.equal(shown(2027, 5, 0)[0], "2027-04-25…1");
  assert.deepEqual(addMonths({ year: 2027, month: 1 }, -1), { year: 2026, month: 12 });
});
