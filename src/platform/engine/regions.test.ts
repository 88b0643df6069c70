import assert from "node:assert/strict";
import { test } from "node:test";
import { commonRegionFor } from "./regions.ts";

const people: [zone: string, languages: string[], region: string][] = [
  ["Asia/Shanghai", ["zh-CN"], "Asia/Shanghai zh-CN,en"],
  ["America/Toronto", ["zh-Hant-TW", "en"], "Asia/Shanghai zh-CN,en"],
  ["Europe/Berlin", ["en-US"], "Europe/London en-GB,en"],
  ["America/Chicago", ["en"], "America/New_York en-US"],
  ["Pacific/Honolulu", ["en-US"], "America/Los_Angeles en-US"],
  ["Asia/Kolkata", ["en-IN"], "Europe/London en-GB,en"],
  ["Europe/Zurich", ["de-CH"], "Europe/Berlin de-DE,en"],
  ["Europe/Madrid", ["es-ES", "fr"], "America/New_York en-US"],
  ["Asia/Tokyo", [], "America/New_York en-US"],
];
for (const [zone, languages, expected] of people) {
  test(`most people who speak ${languages[0] ?? "nothing"}, seen from ${zone}`, () => {
    process.env.TZ = zone;
    const { tz, languages: spoken } = commonRegionFor(languages);
    assert.equal(`${tz} ${spoken}`, expected);
  });
}
