/*
 * Checks the wording that the armor's screens show, mostly with tables of inputs and the exact
 * text expected for them. The fixtures at the top are shared: two languages, the modes of the
 * automatic identity at the standard level, and a fixed identity called "Work". Tests only read
 * them, and the detection log and the order of sites are created inside the test that fills them.
 * Since whole strings are compared, a changed word in a text function has to be changed here, too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { ArmorIdentity, autoIdentity, defaultIdentityValues, IdentityValues, realIdentity } from "../armor-identity.ts";
import { ArmorModeResolver } from "../armor-mode-resolver.ts";
import { type ArmorLevel, type ArmorSiteKind, armorLabelsOf, type FpItem } from "../armor-vocabulary.ts";
import { DetectionLog } from "../detection-log.ts";
import { consistencyFindings } from "../identity-consistency.ts";
import { badgeLookOf } from "./badge-look.ts";
import { changeTimeText, identityItemValue } from "./identity-texts.ts";
import { armorStateTexts } from "./overview-texts.ts";
import { sitePanelFooterOf, sitePanelTitleOf } from "./site-panel-texts.ts";
import { SteadyOrder, siteReadEntryOf } from "./site-read-entry.ts";

const english = new NimbrelPagesLocalizations("en");
const traditional = new NimbrelPagesLocalizations("zh_Hant");
/**
 * The resolver gets a callback that returns an empty set. These modes serve both as the status of
 * a site and as the modes of the reads that are logged.
 */
const modes = new ArmorModeResolver(() => new Set()).modesFor(autoIdentity, "standard");
/**
 * Differs from the defaults in memory alone, so that a test can tell the stored 12 from the value
 * that is displayed.
 */
const large = new IdentityValues({ ...defaultIdentityValues, memoryGb: 12 });
/**
 * The spread has to come first: what follows replaces the id, name, kind, seed and values of the
 * automatic identity.
 */
const work = new ArmorIdentity({
  ...autoIdentity,
  id: "fp-1",
  name: "Work",
  kind: "fixed",
  seed: "3FA9C2D1",
  values: large,
});

test("badge and panel tell first what matters most", () => {
  // Six reads of two items. The badge and the title are expected to say 2, so they count items and
  // not reads.
  const reads = new Map<FpItem, number>([
    ["canvas", 5],
    ["tz", 1],
  ]);
  // The connection matters to the protected kind: without it the count gives way to null and the
  // title to the standby text. The real device keeps its title without a connection.
  const cases: [kind: ArmorSiteKind, isConnected: boolean, icon: number, count: number | null, title: string][] = [
    ["protected", true, glyphs.shield, 2, "Protected · this site read 2 items"],
    ["protected", false, glyphs.shieldEllipsis, null, "Armor on standby · active once the kernel connects"],
    ["real", false, glyphs.shieldAlert, null, "Real device"],
    ["allowed", false, glyphs.shieldOff, null, "This site is allowed"],
    ["off", true, glyphs.shieldOff, null, "Protection is off"],
  ];
  for (const [kind, isConnected, icon, count, title] of cases) {
    const status = { kind, host: "site.example", counts: reads, modes };
    const look = badgeLookOf(english, status, isConnected);
    // The expected warning is worked out from the kind: of these rows only the real device warns,
    // while an allowed site and switched-off protection don't.
    assert.deepEqual([look.icon, look.count, look.warns], [icon, count, kind === "real"]);
    assert.equal(sitePanelTitleOf(english, status, isConnected, "Nimbrel").title, title);
  }
  // Two items were read but one counts as handled, since the standard level leaves the time zone
  // real. The app's title can be empty because only the text for built-in pages uses it.
  const { subtitle } = sitePanelTitleOf(
    english,
    { kind: "protected", host: "site.example", counts: reads, modes },
    true,
    "",
  );
  assert.equal(subtitle, "1 handled");
});

test("the panel's last line names the identity, and the level where it counts", () => {
  // The level is "strict" throughout, so the differences come from the identity and the kind of
  // page: a fixed identity replaces the level with "By identity", and the real kind drops it.
  const footer = (identity: ArmorIdentity, kind: ArmorSiteKind) => sitePanelFooterOf(english, identity, "strict", kind);
  assert.equal(footer(autoIdentity, "protected"), "Identity: Auto · Level: Strict");
  assert.equal(footer(work, "allowed"), "Identity: Work · Level: By identity");
  assert.equal(footer(realIdentity, "real"), "Identity: Real device");
});

test("the overview says that the armor is off or standing by before it names what is worn", () => {
  // The rows follow the order in which the cases are decided. The first two show that "off" beats
  // standby, and the two for "Work" at the standard level differ only in isStandby.
  const cases: [identity: ArmorIdentity, level: ArmorLevel, isStandby: boolean, title: string][] = [
    [realIdentity, "off", true, "鎧甲已卸下 · 真實裝置"],
    [work, "off", true, "鎧甲已卸下"],
    [work, "standard", true, "鎧甲待命 · 核心接入後生效"],
    [work, "standard", false, "穿著「Work」這副鎧甲"],
    [autoIdentity, "strict", false, "鎧甲已全副合攏"],
    [autoIdentity, "standard", false, "鎧甲已穿上"],
  ];
  for (const [identity, level, isStandby, title] of cases) {
    assert.equal(armorStateTexts(traditional, identity, level, isStandby, 11).title, title);
  }
});

test("an identity whose traits don't fit together is found out", () => {
  // Each change is laid over the default values, which fit together by themselves as the empty
  // change shows. The findings are compared as arrays, so their order counts. English alone
  // clashes with the default time zone, but German passes once the time zone is null, as there is
  // nothing left to contradict.
  const cases: [change: Partial<typeof defaultIdentityValues>, findings: string[]][] = [
    [{}, []],
    [{ uaPlatform: "Beos" }, ["ua", "screen", "webgl"]],
    [{ languages: ["en-US"] }, ["tz"]],
    [{ languages: ["zh-Hant-TW"] }, []],
    [{ timezone: null, languages: ["de-DE"] }, []],
    [{ screen: { w: 412, h: 915, dpr: 3 }, cores: 33 }, ["screen", "hw"]],
    [{ memoryGb: 5 }, ["hw"]],
  ];
  for (const [change, findings] of cases) {
    assert.deepEqual(consistencyFindings(new IdentityValues({ ...defaultIdentityValues, ...change })), findings);
  }
  // An identity without values of its own has nothing to check and yields an empty list, not an
  // error.
  assert.deepEqual(consistencyFindings(null), []);
});

test("an identity tells what sites read, and promises no fonts or devices that none is shown", () => {
  // What the automatic identity is derived from: the engine's version, the person's languages and
  // the size of the page. The width of 390 turns up again in the expected screen, the height of
  // 750 doesn't.
  const facts = {
    engineMajorVersion: 156,
    person: { languages: ["de-AT"], width: 390 },
    view: { width: 390, height: 750 },
  };
  const value = (identity: ArmorIdentity, item: FpItem) => identityItemValue(english, identity, item, facts);
  assert.equal(value(work, "canvas"), "Fixed seed #3FA9C2D1");
  assert.equal(value(autoIdentity, "canvas"), "Noised per site");
  assert.equal(value(autoIdentity, "screen"), "390×915 · 2.625x", "as wide as the page around it");
  // The person's de-AT isn't passed on as it is: sites get de-DE with English after it, and a time
  // zone that goes with it.
  assert.deepEqual([value(autoIdentity, "tz"), value(autoIdentity, "lang")], ["Europe/Berlin", "de-DE, en"]);
  // The fixed identity answers from its own values and ignores the facts. Its memory of 12 is
  // displayed as 8 GB.
  assert.deepEqual([value(work, "tz"), value(work, "hw")], ["Asia/Shanghai", "8 cores · 8 GB"]);
  assert.equal(value(autoIdentity, "ua"), "Chrome 156 · Android 15");
  for (const item of ["webgl", "media"] as const) assert.equal(value(work, item), "Noised per site");
  for (const identity of [work, realIdentity]) assert.equal(value(identity, "fonts"), "Real value");

  // Months count from 0 in the Date constructor, so this is noon on 2 January 2027 and the month
  // 11 below is December. All the dates are local, which keeps the expected texts the same in any
  // time zone.
  const noon = new Date(2027, 0, 2, 12).getTime();
  assert.equal(changeTimeText(english, new Date(2027, 0, 2, 9, 5).getTime(), noon), "Today 09:05");
  assert.equal(changeTimeText(english, new Date(2026, 11, 28, 9, 5).getTime(), noon), "12-28");
});

test("the log sums up a site's week, and says what can be done about it", () => {
  const log = new DetectionLog();
  // Takes the mode of an item from the shared modes, so a read is logged as the standard level
  // would treat it.
  const read = (day: string, host: string, item: FpItem) => log.recordRead(day, host, item, modes[item], 0);
  read("2027-01-01", "a.example", "audio");
  read("2027-01-02", "a.example", "canvas");
  read("2027-01-02", "a.example", "tz");
  const labels = armorLabelsOf(english, true);
  const state = { today: "2027-01-02", isAllowed: false, isUnprotected: false, isConnected: true };
  // One host has been logged so far, so the first summary is the whole result.
  const [site] = log.summarize("2027-01-02", 7);
  const entry = siteReadEntryOf(english, labels, site!, state);
  // Audio was logged first but is named last, after the two items of the later day. The total of 3
  // adds up both days.
  assert.equal(`${entry.items} · ${entry.total}`, "Read Canvas, Time zone, Audio · 3x");
  assert.deepEqual(
    entry.days.map(({ title, total }) => [title, total]),
    [
      ["Today", "2x"],
      ["1/1", "1x"],
    ],
  );
  // Without a connection the status disappears but the action stays. The last row sets both flags
  // and shows that allowed wins over unprotected.
  const cases: [change: Partial<typeof state>, status: string | null, actionLabel: string | null][] = [
    [{}, "Protected", "Allow this site"],
    [{ isConnected: false }, null, "Allow this site"],
    [{ isUnprotected: true }, "Unprotected", null],
    [{ isUnprotected: true, isAllowed: true }, "Allowed", "Restore protection"],
  ];
  for (const [change, status, actionLabel] of cases) {
    const { status: actual, actionLabel: action } = siteReadEntryOf(english, labels, site!, { ...state, ...change });
    assert.deepEqual([actual, action], [status, actionLabel]);
  }

  // The first sort gives a.example its place. Nine reads then put b.example ahead in number,
  // against three, and it must still come second.
  const order = new SteadyOrder();
  order.sort(log.summarize("2027-01-02", 7));
  for (let i = 0; i < 9; i++) read("2027-01-02", "b.example", "canvas");
  assert.deepEqual(
    order.sort(log.summarize("2027-01-02", 7)).map(({ host }) => host),
    ["a.example", "b.example"],
  );
});
