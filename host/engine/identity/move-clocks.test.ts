import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { test } from "node:test";
import { moveClocks } from "./move-clocks.ts";
import { openStandIns } from "./stand-ins.ts";

/** What scripts do with dates. The clocks of Berlin leave out an hour in March, and have one twice in October. */
const script = `
  const times = [0, -1e11, -1e12, 1743296400000, 1743296399999, 1761440400000, 1761444000000, 1e12, NaN];
  const texts = ["2025-03-30T02:30", "2025-06-01", "2025-06-01T10:00Z", "1 Jun 2025 10:00", "1 Jun 2025 10:00 GMT", "10:00"];
  const seen = [];
  for (const date of [...times, ...texts].map((one) => new Date(one))) {
    seen.push(date.getTime(), date.getHours(), date.getDate(), date.getDay(), date.getMonth(), date.getFullYear());
    seen.push(date.getTimezoneOffset(), String(date), date.toDateString(), date.toTimeString(), date.toLocaleString());
    seen.push(date.toLocaleDateString("en", { month: "long", hour: "numeric" }), date + "", new Date(date).setHours(0, 0, 0, 0));
    seen.push(new Date(date).setDate(31), new Date(date).setFullYear(2024, 1, 29));
  }
  seen.push(new Date(2025, 2, 30, 2, 30).getTime(), new Date(99, 0).getTime(), new Date(2025, NaN).getTime());
  seen.push(Date.parse("2025-06-01 10:00"), Date.UTC(2025, 1), new Date(new Date(5)).getTime(), Date().length);
  seen.push(Intl.DateTimeFormat().resolvedOptions().timeZone, new Intl.DateTimeFormat("de").format(1e12));
  seen.push(new Intl.DateTimeFormat("en", { timeZone: "Asia/Tokyo", timeStyle: "full" }).format(0), (1234.5).toLocaleString());
  seen.push(Temporal.Now.timeZoneId(), Temporal.Now.zonedDateTimeISO().timeZoneId);
  class Later extends Date {}
  seen.push(new Later(2025, 0) instanceof Later, new Date().constructor === Date, Date.name, Date.length, typeof Date.now());
  console.log(JSON.stringify(seen));`;

function run(timeZone: string, before: string): unknown[] {
  const env = { ...process.env, TZ: timeZone, LC_ALL: "de-DE" };
  return JSON.parse(execFileSync(process.execPath, ["-e", before + script], { env, encoding: "utf8" }));
}

test("moved clocks are those of a machine that is there", () => {
  const there = { zone: "Europe/Berlin", language: "de-DE" };
  const move = `(${moveClocks})((${openStandIns})(null), () => (${JSON.stringify(there)}));`;
  assert.deepEqual(run("America/New_York", move), run("Europe/Berlin", ""));
});
