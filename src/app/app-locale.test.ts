/*
 * Checks which locale the app runs in for a chosen language and a device's list, including tags
 * with an underscore.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveLocale } from "./app-locale.ts";

const cases: [chosen: string | null, device: string[], expected: string][] = [
  [null, ["fr-FR", "en-GB"], "en"],
  [null, ["ja-JP"], "en"],
  [null, ["zh-Hant-TW"], "zh-Hans-CN"],
  [null, ["de", "zh_CN", "en"], "zh-Hans-CN"],
  ["zh-Hant-TW", ["en"], "zh-Hant-TW"],
];
for (const [chosen, device, expected] of cases) {
  test(`a device in ${device} with ${chosen ?? "nothing"} chosen runs in ${expected}`, () => {
    // Compared as text, because two locale objects are never the same value.
    assert.equal(resolveLocale(chosen === null ? null : new Intl.Locale(chosen), device).toString(), expected);
  });
}
