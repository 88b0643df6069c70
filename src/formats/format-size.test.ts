/*
 * Runs both size formats over the same byte counts, so that their different rounding shows side by
 * side.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { formatByteSize, formatFileSize } from "./format-size.ts";

test("sizes are short and never read as nothing", () => {
  // The unit is chosen before rounding: one byte below 1024 ** 2 is 1023.999 KB, which both write
  // as "1024 KB".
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
