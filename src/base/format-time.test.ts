import assert from "node:assert/strict";
import { test } from "node:test";
import type { UiContext } from "../toolkit/ui-context.ts";
import { formatDate, formatDateTime, formatDuration } from "./format-time.ts";

test("durations drop fractions and never run backwards", () => {
  const cases = { "-5000": "00:00", 59900: "00:59", 307000: "05:07", 3600000: "1:00:00", 90061000: "25:01:01" };
  for (const [ms, text] of Object.entries(cases)) assert.equal(formatDuration(Number(ms)), text);
});

test("dates follow the app's language", () => {
  const inLanguage = (tag: string) => ({ read: () => new Intl.Locale(tag) }) as unknown as UiContext;
  const time = new Date(2026, 0, 2, 9, 5).getTime();
  assert.equal(formatDate(inLanguage("en"), time), "Jan 2, 2026");
  assert.equal(formatDateTime(inLanguage("zh-Hant-TW"), time), "2026年1月2日 09:05");
  assert.equal(formatDateTime(inLanguage("en"), null), "");
});
