import assert from "node:assert/strict";
import { test } from "node:test";
import { EngineIdentity } from "./engine-identity.node.ts";

test("the automatic identity is among people who speak the person's language, a fixed one where it belongs", () => {
  process.env.TZ = "Europe/Berlin";
  const identity = new EngineIdentity();
  identity.begin(["en-US", "de"]);
  const placeOf = (document: object) => {
    identity.show(JSON.stringify({ fingerprint: {}, ...document }));
    return [identity.shown!.timezone, identity.shown!.languages];
  };
  const shanghai = { timezone: "Asia/Shanghai", languages: ["zh-CN", "en"] };
  assert.deepEqual(placeOf({ id: "auto", ...shanghai }), ["Europe/London", ["en-GB", "en"]]);
  assert.deepEqual(placeOf({ id: "auto" }), [null, null]);
  assert.deepEqual(placeOf({ id: "fp-1", ...shanghai }), ["Asia/Shanghai", ["zh-CN", "en"]]);
});

test("a read is told of at once, and a flood of the same once a second", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const identity = new EngineIdentity();
  const told: string[] = [];
  identity.watch((batch) => {
    for (const { surface, top_origin: origin } of JSON.parse(batch)) told.push(`${surface} ${origin}`);
  });
  const flood = () => {
    for (let i = 0; i < 1000; i++) identity.addRead("screen", "https://a.test", false);
  };
  flood();
  identity.addRead("fonts", "https://a.test", false);
  const first = ["screen https://a.test", "fonts https://a.test"];
  assert.deepEqual(told, first);
  t.mock.timers.tick(1000);
  assert.deepEqual(told, [...first, "screen https://a.test"]);
});
