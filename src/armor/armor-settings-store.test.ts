import assert from "node:assert/strict";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { IdentityValues } from "./armor-identity.ts";
import { ArmorSettings } from "./armor-settings.ts";
import { readArmorSettings } from "./armor-settings-store.ts";
import { IdentityGenerator, valuesFromSeed } from "./identity-generator.ts";

// Failures are wanted here.
setLineSink(() => {});

const fresh =
  '{"schema":1,"level":"standard","identities":[{"id":"auto","name":"auto","kind":"auto","binding":""},' +
  '{"id":"real","name":"real","kind":"real","binding":""}],"active":{},"allow":[]}';

function folderWith(t: TestContext, content?: string | Uint8Array) {
  const { folder, files } = openTestPlatform(t);
  const clock = new FakeClock();
  const lifecycle = new AppLifecycle();
  const file = path.join(folder, "armor.json");
  if (content !== undefined) writeFileSync(file, content);
  return {
    file,
    clock,
    read: () => (existsSync(file) ? readFileSync(file, "utf8") : null),
    backup: (name = ".bak") => (existsSync(file + name) ? readFileSync(file + name, "utf8") : null),
    open: () => readArmorSettings(file, 156, { files, clock, lifecycle }),
    pause: () => lifecycle.pause(),
  };
}

const generator = new IdentityGenerator({ languages: ["en"], width: 360 });

test("what was chosen is there after a restart, and nothing is written before", async (t) => {
  const armor = folderWith(t);
  const store = await armor.open();
  assert.equal(armor.read(), null);
  const made = generator.newFixedIdentity("phone");
  assert.deepEqual(
    [store.addIdentity(made), store.addIdentity(made), store.addIdentity(made)],
    [made.id, `${made.id}-2`, `${made.id}-3`],
  );
  assert.ok(store.update((settings) => settings.allowSite("WWW.b.test")));
  assert.ok(store.update((settings) => settings.allowSite("a.test")));
  assert.ok(!store.update((settings) => settings.allowSite("b.test.")));
  assert.ok(store.update((settings) => settings.bindIdentity(made.id)));
  assert.ok(store.update((settings) => settings.setLevel("strict")));
  assert.ok(!store.settings.frozenCopy().setLevel("off"));
  await armor.pause();

  const { settings } = await armor.open();
  assert.deepEqual([settings.level, settings.activeIdentity], ["strict", made]);
  assert.match(armor.read()!, /"allow":\["a\.test","b\.test"\]/);
  assert.ok(settings.removeIdentity(made.id));
  assert.equal(settings.activeIdentity.id, "auto");
  assert.equal(armor.backup(), null);
});

const fixed = {
  id: "fp-1",
  name: "phone",
  kind: "fixed",
  seed: "abc",
  values: valuesFromSeed("abc").toJson(),
  binding: "",
};
const whole = JSON.parse(fresh);
const documents: [what: string, changes: object, repaired: boolean, expected: object][] = [
  ["nothing unusual", { identities: [...whole.identities, fixed], schema: "1" }, false, { identities: [fixed] }],
  ["a level that nobody knows", { level: "Strict" }, true, {}],
  ["identities that are no list", { identities: {} }, true, {}],
  ["values that no device has", { identities: [{ ...fixed, values: { dpr: 9 } }] }, true, { identities: [fixed] }],
  ["a device without a seed", { identities: [{ ...fixed, seed: "" }] }, true, {}],
  ["a device that calls itself real", { identities: [{ ...fixed, id: "real" }] }, true, {}],
  ["two devices with one id", { identities: [fixed, { ...fixed, name: "b" }] }, true, { identities: [fixed] }],
  ["the automatic identity in use", { active: { profile: "auto" } }, true, {}],
  ["an unknown identity in use", { active: { profile: "x" } }, true, {}],
  ["another use of an identity", { active: { tab: "real" } }, false, { active: { tab: "real" } }],
  ["a use that is no object", { active: [] }, true, {}],
  ["sites in another form", { allow: ["A.test.", "", 5] }, true, { allow: ["a.test"] }],
  ["sites that are no list", { allow: "a.test" }, true, {}],
];
for (const [what, changes, repaired, expected] of documents) {
  test(`stored settings with ${what}`, async (t) => {
    const text = JSON.stringify({ ...whole, ...changes });
    const armor = folderWith(t, text);
    const { settings, readOnly } = await armor.open();
    const { identities = [], ...others } = expected as { identities?: object[] };
    const document = JSON.parse(
      JSON.stringify({ ...settings.toJson(), active: Object.fromEntries(settings.toJson().active as never) }),
    );
    assert.deepEqual(document, { ...whole, ...others, identities: [...whole.identities, ...identities] });
    assert.deepEqual([readOnly, armor.backup()], [false, repaired ? text : null]);
    assert.equal(armor.read(), text);
  });
}

test("an identity that is made anew keeps its device, unless that doesn't fit together", () => {
  const made = generator.newFixedIdentity("phone");
  const odd = made.copyWith({ id: "odd", values: new IdentityValues({ ...made.values!, cores: 1 }) });
  const settings = ArmorSettings.fromJson({ identities: [made.toJson(), odd.toJson()] });
  for (const id of [made.id, "odd"]) assert.ok(settings.reseedIdentity(id, "0BADCAFE"));
  const [same, another] = [made.id, "odd"].map((id) => settings.identityById(id)!.values);
  assert.deepEqual([same, another], [made.values, valuesFromSeed("0BADCAFE")]);
});

test("a broken file is put aside once for each content, and replaced by the next change", async (t) => {
  const armor = folderWith(t, "[1,2]");
  await armor.open();
  await armor.open();
  assert.deepEqual([armor.backup(), armor.backup(".bak2")], ["[1,2]", null]);
  writeFileSync(armor.file, "{oh}");
  const store = await armor.open();
  assert.equal(armor.backup(".bak2"), "{oh}");
  store.update((settings) => settings.setLevel("off"));
  await armor.pause();
  assert.equal(armor.read(), fresh.replace("standard", "off"));
});

for (const [what, content] of [
  ["a later version has written", '{"schema":2,"level":"strict","allow":["A.test"]}'],
  ["nobody can date", '{"schema":"x","level":"strict"}'],
  ["has half a version", '{"schema":1.5,"level":"strict"}'],
] as const) {
  test(`a file that ${what} is used and stays as it is`, async (t) => {
    const armor = folderWith(t, content);
    const store = await armor.open();
    assert.equal(store.settings.level, "strict");
    assert.equal(
      store.update((settings) => settings.setLevel("off")),
      false,
    );
    assert.equal(store.addIdentity(generator.newFixedIdentity("phone")), null);
    store.save();
    await armor.pause();
    assert.deepEqual([armor.read(), armor.backup()], [content, null]);
  });
}

test("a file that can't be read is tried twice, then left alone", async (t) => {
  const armor = folderWith(t, new Uint8Array([0x7b, 0xff, 0x7d]));
  const opening = armor.open();
  // The second try finds what was missing.
  while (armor.clock.pendingTimers === 0) await new Promise(setImmediate);
  writeFileSync(armor.file, fresh.replace("standard", "strict"));
  await armor.clock.advance(200);
  assert.equal((await opening).settings.level, "strict");

  writeFileSync(armor.file, new Uint8Array([0xff]));
  const failing = armor.open();
  while (armor.clock.pendingTimers === 0) await new Promise(setImmediate);
  await armor.clock.advance(200);
  const store = await failing;
  assert.deepEqual([store.readOnly, store.update((settings) => settings.setLevel("off"))], [true, false]);
  assert.equal(armor.backup(), null);
});

test("a broken file stays when there is no room beside it", async (t) => {
  const armor = folderWith(t, "oh");
  for (let count = 1; count <= 999; count++) mkdirSync(`${armor.file}.bak${count === 1 ? "" : count}`);
  assert.equal((await armor.open()).readOnly, true);
});
