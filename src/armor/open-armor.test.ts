import assert from "node:assert/strict";
import { test } from "node:test";
import { fileInDir } from "../base/file-in-dir.ts";
import type { BrandPack } from "../brand/brand-pack.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { openArmorIfEnabled } from "./open-armor.ts";

setLineSink(() => {});

test("people are protected also where the armor can keep nothing", async (t) => {
  // The armor waits for the next day, and the test doesn't.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const platform = openTestPlatform(t);
  await platform.files.append(fileInDir(platform.directories.support, "armor"), "no folder");
  const engine = new FakeEngine();
  const brand = { isFeatureEnabled: () => true } as Partial<BrandPack> as BrandPack;
  let isOpen: boolean | null = null;
  void openArmorIfEnabled(brand, platform, engine.host).then((armor) => {
    isOpen = armor !== null;
  });
  while (isOpen === null) {
    t.mock.timers.tick(100);
    await new Promise(setImmediate);
  }
  assert.ok(isOpen);
  assert.ok(engine.calls.some((call) => call.startsWith("setIdentity")));
});
