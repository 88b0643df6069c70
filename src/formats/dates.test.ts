/*
 * Checks reading and writing of moments in a fixed time zone, since texts without a zone and the
 * dates shown to a reader depend on the local one. The zone is set before the tests and put back
 * afterwards.
 */
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { formatHourMinute, formatIsoDate, formatMonthDay, formatYearMonthDay, parseIsoDate } from "./dates.ts";

const zone = process.env.TZ;
before(() => {
  process.env.TZ = "Asia/Shanghai";
});
after(() => {
  // Assigning undefined to an environment variable would store the text "undefined", so it is
  // deleted instead.
  if (zone === undefined) delete process.env.TZ;
  else process.env.TZ = zone;
});

test("many forms of ISO 8601 are read, to the microsecond", () => {
  // February 30 rolls over to March 2, and hour 24 moves that on to March 3. A seventh digit of
  // the fraction is cut off, not rounded.
  const cases: [text: string, utc: string | null][] = [
    ["2026-01-02T03:04:05Z", "2026-01-02T03:04:05.000Z"],
    ["2026-01-02 03:04:05.123456+08", "2026-01-01T19:04:05.123456Z"],
    ["2026-01-02T03:04:05,1234569-0530", "2026-01-02T08:34:05.123456Z"],
    ["20260102T030405Z", "2026-01-02T03:04:05.000Z"],
    ["2026-01-02T03:04+08:00", "2026-01-01T19:04:00.000Z"],
    ["2026-01-02", "2026-01-01T16:00:00.000Z"],
    ["2026-01-02T08:00:00.000001", "2026-01-02T00:00:00.000001Z"],
    ["1969-12-31T23:59:59.999999Z", "1969-12-31T23:59:59.999999Z"],
    ["2026-02-30T24:00:00Z", "2026-03-03T00:00:00.000Z"],
    ["0099-01-01T00:00:00Z", "0099-01-01T00:00:00.000Z"],
    ["2026-01", null],
    ["2026-1-2", null],
    ["Fri, 02 Jan 2026 03:04:05 GMT", null],
    ["2026-01-02T03:04:05Z ", null],
    ["", null],
  ];
  for (const [text, utc] of cases) {
    const time = parseIsoDate(text);
    assert.equal(time && formatIsoDate(time, "utc"), utc, text);
  }
});

test("local times come back the same", () => {
  const time = parseIsoDate("2026-01-02T01:04:05.006007")!;
  assert.equal(formatIsoDate(time, "local"), "2026-01-02T01:04:05.006007");
  assert.equal(formatIsoDate(time, "date"), "2026-01-02");
});

test("dates are shown in the reader's language", () => {
  // Five past midnight in Shanghai is still February 28 in UTC, so reading UTC fields would show
  // the wrong day.
  const time = parseIsoDate("2026-03-01T00:05")!;
  assert.equal(formatYearMonthDay(time, "en"), "Mar 1, 2026");
  assert.equal(formatYearMonthDay(time, "zh"), "2026年3月1日");
  assert.equal(formatYearMonthDay(time, "zh_Hant"), "2026年3月1日");
  assert.equal(formatMonthDay(time, "en"), "Mar 1");
  assert.equal(formatHourMinute(time), "00:05");
});
