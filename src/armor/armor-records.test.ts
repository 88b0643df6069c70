import assert from "node:assert/strict";
import { test } from "node:test";
import { stringifyJson } from "../formats/json.ts";
import { changeLogToJson, parseChangeLog } from "./armor-changes.ts";
import { ArmorDailyStats } from "./armor-daily-stats.ts";
import { DetectionLog } from "./detection-log.ts";
import { FingerprintRead } from "./fingerprint-watcher.ts";

const at = (text: string) => new Date(text).getTime();
const stored = (document: unknown) => JSON.parse(stringifyJson(document)) as Record<string, unknown>;

function openStats(start = "2027-03-05T12:00:00", json: unknown = null) {
  const clock = { now: at(start) };
  const stats = ArmorDailyStats.fromJson(json, () => clock.now);
  const read = (host: string, mode: "noise" | "pass" = "noise", isAllowed = false) =>
    stats.recordRead(new FingerprintRead(host, "canvas", clock.now), mode, isAllowed);
  return { stats, clock, read };
}

test("today's reads are counted, and are there after a restart", () => {
  const { stats, clock, read } = openStats();
  read("www.a.test");
  read("A.test.");
  read("b.test", "pass", true);
  read("c.test", "pass");
  read("www.");
  const { reads, processed, sites } = stats.items.canvas;
  assert.deepEqual([reads, processed, [...sites], stats.processed], [4, 2, ["a.test"], 2]);
  const allowedOf = (...hosts: string[]) => stats.countAllowed(new Set(hosts));
  assert.deepEqual([stats.siteCount, stats.readsForSite("a.test").get("canvas")], [3, 2]);
  assert.deepEqual([allowedOf(), allowedOf("b.test", "quiet.test"), allowedOf("a.test", "b.test")], [0, 1, 2]);
  const document = stored(stats.toJson());
  assert.deepEqual(stored(ArmorDailyStats.fromJson(document, () => clock.now).toJson()), document);
  assert.equal((document.feed as { at: string }[])[0]!.at, "2027-03-05T12:00:00.000");

  assert.ok(stats.clearSites());
  assert.ok(!stats.clearSites());
  read("d.test");
  assert.deepEqual([stats.siteCount, stats.processed, stats.feed.length], [4, 3, 1]);
});

const days: [what: string, now: string, kept: boolean][] = [
  ["a second before midnight", "2027-03-05T23:59:59", true],
  ["a second after midnight", "2027-03-06T00:00:01", false],
  ["a clock set back by some hours", "2027-03-04T20:00:00", true],
  ["a clock set back by days", "2027-03-02T12:00:00", false],
];
for (const [what, now, kept] of days) {
  test(`the day at ${what}`, () => {
    const { stats, clock, read } = openStats();
    read("a.test");
    const document = stored(stats.toJson());
    clock.now = at(now);
    assert.deepEqual([stats.processed, stats.day], kept ? [1, "2027-03-05"] : [0, now.slice(0, 10)]);
    assert.equal(openStats(now, document).stats.processed, kept ? 1 : 0);
  });
}

test("a flood of sites fills no file", () => {
  const { stats, read } = openStats();
  const log = new DetectionLog();
  for (let site = 0; site < 600; site++) {
    read(`${site}.test`);
    log.recordRead("2027-03-05", `${site}.test`, "canvas", "noise", 0);
  }
  assert.deepEqual([stats.siteCount, stats.items.canvas.reads, stats.feed.length], [500, 600, 50]);
  assert.deepEqual([stats.feed[0]!.host, stats.readsForSite("599.test").size], ["599.test", 0]);
  assert.equal(log.summarize("2027-03-05", 1).length, 500);
});

test("the log keeps a week, adds up what is one site and drops what can't be", () => {
  const reads = { canvas: { noise: 2.9, pass: 0, x: 5 }, nothing: { noise: 1 }, audio: { noise: -2 } };
  const day = {
    "a.test": { last: "2027-03-05T10:00:00.000", reads },
    "A.test": { reads, last: "2027-03-05T11:00:00.000" },
  };
  const dates = ["2027-02-26", "2027-02-27", "2027-03-04", "2027-03-05", "2027-03-06", "x"];
  const days = { ...Object.fromEntries(dates.map((date) => [date, day])), "2027-03-03": { "b.test": { reads: {} } } };
  const log = DetectionLog.fromJson({ days }, "2027-03-05");
  assert.deepEqual(log.daysWithEntries("2027-03-05"), ["2027-03-05", "2027-03-04", "2027-02-27"]);
  log.recordRead("2027-03-05", "b.test", "audio", "unify", at("2027-03-05T12:00:00"));
  const [a, b] = log.summarize("2027-03-05", 2);
  assert.deepEqual([a!.host, a!.total, a!.last, a!.entries.length], ["a.test", 8, at("2027-03-05T11:00:00"), 2]);
  assert.deepEqual([b!.host, b!.total, [...b!.byItem], [...b!.byMode]], ["b.test", 1, [["audio", 1]], [["unify", 1]]]);
  const document = stored(log.toJson());
  assert.deepEqual(stored(DetectionLog.fromJson(document, "2027-03-05").toJson()), document);
  log.recordRead("2027-03-06", "b.test", "audio", "unify", 0);
  assert.deepEqual(Object.keys(stored(log.toJson()).days as object), ["2027-03-04", "2027-03-05", "2027-03-06"]);
});

test("an identity's changes come back, 30 at the most", () => {
  const change = { at: "2027-03-05T10:00:00.000", kind: "renamed", a: "x", b: "y" };
  const many = Array.from({ length: 40 }, (_, index) => ({ ...change, a: String(index) }));
  const changes = { one: [{ ...change, kind: "deleted" }, change, { kind: "created" }], many, none: [5], odd: 3 };
  const log = parseChangeLog({ changes });
  assert.deepEqual(stored(changeLogToJson(log)), { schema: 1, changes: { one: [change], many: many.slice(0, 30) } });
});
