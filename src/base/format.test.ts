import assert from "node:assert/strict";
import { test } from "node:test";
import type { UiContext } from "../toolkit/ui-context.ts";
import { formatByteSize, formatFileSize } from "./format-size.ts";
import { formatDate, formatDateTime, formatDuration } from "./format-time.ts";

test("sizes are short and never read as nothing", () => {
  const cases: [bytes: number, byteSize: string, fileSize: string][] = [
    [0, "0 B", "0 KB"],
    [1, "1 B", "1 KB"],
    [1023, "1023 B", "1 KB"],
    [1024, "1.0 KB", "1 KB"],
    [1536, "1.5 KB", "2 KB"],
    [20480, "20 KB", "20 KB"],
    [1024 ** 2 - 1, "1024 KB", "1024 KB"],
    [1024 ** 2, "1.0 MB", "1.0 MB"],
    [150.5 * 1024 ** 2, "151 MB", "151 MB"],
    [12.34 * 1024 ** 3, "12 GB", "12.3 GB"],
    [5 * 1024 ** 4, "5120 GB", "5120 GB"],
  ];
  for (const [bytes, byteSize, fileSize] of cases) {
    assert.deepEqual([formatByteSize(bytes), formatFileSize(bytes)], [byteSize, fileSize]);
  }
});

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
