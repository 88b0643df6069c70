/*
 * Checks the analytics routes against a running test cloud. The first test reads the encrypted
 * configuration with the app's own HTTP client and settings, the second sends batches of events
 * and looks at what was stored. Both stop and restart the cloud to see what lasts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NodeAnalyticsSettings } from "../../src/platform/analytics-settings.node.ts";
import { findCloud } from "../../src/platform/cloud-place.node.ts";
import { NodeHttpClient } from "../../src/platform/http.node.ts";
import { TestCloud } from "../test-cloud.node.ts";

const PATH = "/reports/api/eventTracking/batchReport.json";

test("only whoever has the key reads the configuration, which is the same after a restart", async (t) => {
  const cloud = await TestCloud.start(t);
  const http = new NodeHttpClient({ cloud: cloud.place });
  t.after(() => http.close());
  const { reports } = await findCloud(cloud.place);
  const read = async (configKey: string) => {
    const settings = new NodeAnalyticsSettings(async () => ({ appId: "", configKey, fallback: null }));
    const url = "https://api.nimbrel.example/partner/analytics/config";
    return JSON.parse(await settings.decryptRemoteConfig(await (await http.send({ method: "GET", url })).text()));
  };
  const config = await read(reports!.configKey);
  // The host that was asked comes back in the domain list, and 16 is the number of wanted events.
  assert.deepEqual([config.domainList, config.eventList.length], [["https://api.nimbrel.example/reports"], 16]);
  // 43 characters are 32 bytes in base64 without padding, so the key has the right length and only
  // the tag fails.
  await assert.rejects(read("A".repeat(43)), /^Error: Decryption failed: GCM/);
  await cloud.stop();
  await cloud.startAgain();
  assert.deepEqual((await findCloud(cloud.place)).reports, reports);
  assert.deepEqual(await read(reports!.configKey), config);
});

test("what is no report holds up no other, and each is kept once, for a while", async (t) => {
  const cloud = await TestCloud.start(t, { reports: 3 });
  const { appId } = (await findCloud(cloud.place)).reports;
  const event = (id: unknown, more: object = {}) => ({ event_id: id, app_id: appId, ...more });
  const ids = () => cloud.reportedEvents().map(({ event_id: id }) => id);
  // Not objects, no id, a character that isn't allowed, an id that only looks right once turned
  // into text, and another app's id.
  const lies = [null, 1, "a", [], {}, event("a-b"), event(["a"]), event("x", { app_id: "AAAA-000" })];
  // Only a missing signature is let through; an empty one or null is compared and fails.
  const forged = ["", "0".repeat(64), null].map((signature, i) => event(`forged${i}`, { event_sig: signature }));
  // The last two share an id, so the first is kept, without "b".
  const sent = await cloud.call("POST", PATH, { body: [...lies, ...forged, event("a"), event("a", { b: 1 })] });
  assert.deepEqual([sent.status, cloud.reportedEvents()], [200, [event("a")]]);

  for (const body of [{}, "x", null]) assert.equal((await cloud.call("POST", PATH, { body })).status, 400);
  // The quotes and brackets push the body four bytes over the limit.
  assert.equal((await cloud.call("POST", PATH, { body: ["x".repeat(5 * 1024 * 1024)] })).status, 413);

  await cloud.call("POST", PATH, { body: ["b", "c", "d"].map((id) => event(id)) });
  // "d" is the fourth row and three may stay, so "a" goes.
  assert.deepEqual(ids(), ["b", "c", "d"]);
  // One day more than reports are kept.
  cloud.clockOffsetMs = 31 * 86_400_000;
  await cloud.call("POST", PATH, { body: [event("e")] });
  assert.deepEqual(ids(), ["e"]);
  // "e" is now 31 days old too, and starting again is enough to remove it.
  cloud.clockOffsetMs *= 2;
  await cloud.stop();
  await cloud.startAgain();
  assert.deepEqual(ids(), []);
});
