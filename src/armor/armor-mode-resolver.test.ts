import assert from "node:assert/strict";
import { test } from "node:test";
import { ArmorIdentity, autoIdentity, defaultIdentityValues, IdentityValues, realIdentity } from "./armor-identity.ts";
import { ArmorModeResolver, armorHostKey } from "./armor-mode-resolver.ts";
import type { ArmorLevel } from "./armor-vocabulary.ts";

const fixed = new ArmorIdentity({ ...autoIdentity, id: "fp-1", kind: "fixed", seed: "A" });
const homeless = new ArmorIdentity({
  ...fixed,
  values: new IdentityValues({ ...defaultIdentityValues, timezone: null, languages: null }),
});
const bare = new ArmorIdentity({ ...autoIdentity, values: null });

const standard = "canvas webgl audio rtc media | screen hw hints ua";
const strict = "canvas webgl audio rtc media | screen hw tz lang hints ua";
const cases: [what: string, identity: ArmorIdentity, level: ArmorLevel, host: string | null, handled: string][] = [
  ["the automatic identity", autoIdentity, "standard", "a.test", standard],
  ["the automatic identity, strictly", autoIdentity, "strict", null, strict],
  ["a made-up device, at any level", fixed, "standard", "a.test", strict],
  ["a device without zone and languages", homeless, "strict", null, standard],
  ["an identity without values", bare, "strict", null, "canvas webgl audio rtc media |"],
  ["an armor that is off", fixed, "off", null, ""],
  ["the real device", realIdentity, "strict", null, ""],
  ["an allowed site", fixed, "strict", " WWW.Ok.test. ", ""],
];
for (const [what, identity, level, host, handled] of cases) {
  test(`what is noised and unified: ${what}`, () => {
    const modes = Object.entries(new ArmorModeResolver(() => new Set(["ok.test"])).modesFor(identity, level, host));
    const having = (mode: string) => modes.filter(([, one]) => one === mode).map(([item]) => item);
    assert.equal(modes.length, 12);
    assert.equal([...having("noise"), "|", ...having("unify")].join(" "), handled || "|");
  });
}

test("pages see the real screen where it is larger than the identity's", () => {
  const views: [width: number, height: number, mode: string][] = [
    [360, 690, "unify"],
    [412, 780, "unify"],
    [850, 300, "unify"],
    [430, 820, "pass"],
    [1200, 748, "pass"],
  ];
  for (const [width, height, mode] of views) {
    const resolver = new ArmorModeResolver(() => new Set(), { width, height });
    assert.equal(resolver.modeFor("screen", autoIdentity, "standard"), mode);
    assert.equal(resolver.modeFor("hw", autoIdentity, "standard"), "unify");
  }
});

test("a site has one key, however its host is written", () => {
  const keys = [" WWW.Example.com. ", "example.com", "www.www.a.test..", "www."].map(armorHostKey);
  assert.deepEqual(keys, ["example.com", "example.com", "www.a.test.", ""]);
});
