import assert from "node:assert/strict";
import { test } from "node:test";
import { activityHubUrl } from "../addresses/activity-section.ts";
import { internalPageIdOf } from "../addresses/internal-pages.ts";
import { isLocalPageOrigin, setLocalPageOrigins } from "../addresses/page-kinds.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { restoreLocalPageOrigins, startExtensionsAtLaunch } from "./start-extensions.ts";

setLineSink(() => {});

const HUB = "http://activity.nimbrel.localhost/activity/index.html#/hub";

/** One start of the app after the other, with what each leaves in the settings. */
async function openDevice() {
  const settings = new Map<string, string>();
  const table = {
    getSetting: async (key: string) => settings.get(key) ?? null,
    setSetting: async (key: string, value: string) => void settings.set(key, value),
  };
  const fake = new FakeEngine();
  const clock = new FakeClock();
  const start = async (archive: Uint8Array | null) => {
    setLocalPageOrigins([]);
    activityHubUrl.value = null;
    await restoreLocalPageOrigins(table);
    return startExtensionsAtLaunch({ platform: { readAsset: async () => archive }, engine: fake.host, table, clock });
  };
  return { fake, clock, start };
}

test("the app knows its pages before the engine has them, and tabs wait for that", async () => {
  const { fake, clock, start } = await openDevice();
  const installed = Promise.withResolvers<string>();
  fake.answers.installLocalPages = () => installed.promise;
  const hosts = await start(new Uint8Array(1));
  let isOver = false;
  const waiting = hosts.awaitPageHostReady(HUB).then(() => {
    isOver = true;
  });
  await clock.advance(9_999);
  assert.deepEqual([isOver, isLocalPageOrigin(HUB)], [false, false]);
  await clock.advance(1);
  assert.equal(isOver, true, "nobody waits for ever");
  const late = hosts.pendingPageHostReady(HUB);
  installed.resolve(HUB.slice(0, HUB.indexOf("index")));
  await Promise.all([waiting, late]);
  assert.deepEqual([activityHubUrl.value, internalPageIdOf(HUB)], [HUB, "activity"]);
  assert.equal(hosts.pendingPageHostReady(HUB), null);

  fake.answers.installLocalPages = () => {
    throw new Error("no room");
  };
  await (await start(new Uint8Array(1))).extensionsReady.completion;
  assert.deepEqual([activityHubUrl.value, isLocalPageOrigin(HUB)], [null, true], "still no page of the web");
  await (await start(null)).extensionsReady.completion;
  await start(null);
  assert.equal(isLocalPageOrigin(HUB), false);
});
