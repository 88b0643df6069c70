import assert from "node:assert/strict";
import { test } from "node:test";
import { defaultIdentityValues } from "./armor-identity.ts";
import { IdentityGenerator, seedHash, valuesFromSeed } from "./identity-generator.ts";
import { isValidFixedIdentity, parseIdentityValues } from "./parse-identity-values.ts";

test("a device follows from its seed", () => {
  assert.equal(seedHash("abc"), 0x1a47e90b);
  const { webglRenderer, cores, memoryGb, mics, cams, timezone, languages, osVersion, screen } = valuesFromSeed("abc");
  assert.deepEqual(
    [webglRenderer, cores, memoryGb, mics, cams, timezone, languages, osVersion, screen.w, screen.dpr],
    ["ANGLE (ARM, Mali-G78, OpenGL ES 3.2)", 8, 12, 1, 1, "America/Los_Angeles", ["en-US"], "14", 412, 2.625],
  );
});

test("devices that are made up can be stored, and differ", () => {
  const generator = new IdentityGenerator({ languages: ["en"], width: 360 });
  const [one, other] = [generator.newFixedIdentity("one"), generator.newFixedIdentity("one")];
  assert.match(`${one.seed} ${one.id}`, /^[0-9A-F]{8} fp-[0-9a-f]{8}$/);
  assert.ok(isValidFixedIdentity(one));
  assert.notEqual(one.id, other.id);
  assert.notEqual(one.seed, one.id.slice(3).toUpperCase());
});

const people: [languages: string[], width: number, zone: string, widths: number[]][] = [
  [["en-US", "de"], 360, "Europe/London", [412, 360, 393, 384]],
  [["de"], 390, "Europe/Berlin", [412, 393]],
  [["zh-Hant-TW"], 412, "Asia/Shanghai", [412]],
  [["es-ES"], 860, "Europe/London", [412]],
  [[], 430, "Europe/London", [412]],
];
for (const [languages, width, zone, widths] of people) {
  test(`a device suits somebody who speaks ${languages[0] ?? "nothing"}, on a device ${width} wide`, () => {
    process.env.TZ = "Europe/Madrid";
    const generator = new IdentityGenerator({ languages, width });
    for (let i = 0; i < 20; i++) {
      const { timezone, screen } = valuesFromSeed(generator.newSuitableSeed());
      assert.deepEqual([timezone, widths.includes(screen.w)], [zone, true]);
    }
  });
}

const good = defaultIdentityValues.toJson();
const screen = { w: 412, h: 915, dpr: 2 };
const refused: [changes: object, message: string][] = [
  [{ uaPlatform: "", screen: null }, "missing string uaPlatform"],
  [{ screen: undefined, fontSet: 1 }, "screen is not an object"],
  [{ screen: {} }, "missing number dpr"],
  [{ screen: { ...screen, dpr: 5.01 } }, "dpr out of range"],
  [{ screen: { ...screen, w: 100_001 } }, "w out of range"],
  [{ screen: { dpr: 1, w: 1 } }, "missing int h"],
  [{ cores: 0.9 }, "cores out of range"],
];
for (const [changes, message] of refused) {
  test(`a device isn't believed: ${message}`, () => {
    assert.throws(() => parseIdentityValues({ ...good, ...changes }), { name: "IdentityFormatError", message });
  });
}

test("a device is read as far as it goes", () => {
  const changes = { languages: ["", "en", 3], timezone: "", fontCount: 0, screen: { ...screen, w: 8.7, dpr: 0.5 } };
  const values = parseIdentityValues({ ...good, ...changes });
  assert.deepEqual([values.languages, values.timezone, values.screen.w], [["en"], null, 8]);
});
