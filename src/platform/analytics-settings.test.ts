import assert from "node:assert/strict";
import { test } from "node:test";
import { NodeAnalyticsSettings, readAnalyticsKeys } from "./analytics-settings.node.ts";

const key = "A".repeat(43);
const fallback = { salt: "s", label: "r", domain: "own.example" };

test("a deployment names its app, and may leave out the rest", () => {
  const file = { app_id: "ABCD-123", config_key: key, fallback };
  assert.deepEqual(readAnalyticsKeys(JSON.stringify(file)), { appId: "ABCD-123", configKey: key, fallback });
  assert.deepEqual(readAnalyticsKeys('{"app_id":"ABCD-123"}'), { appId: "ABCD-123", configKey: null, fallback: null });
});

const mistakes: [file: object, error: RegExp][] = [
  [{}, /"app_id"/],
  [{ app_id: "ABCD-1234" }, /"app_id"/],
  [{ app_id: "ABCD-123", config_key: "AAAA" }, /"config_key"/],
  [{ app_id: "ABCD-123", fallback: { ...fallback, domain: "a/b" } }, /"fallback"/],
];
for (const [file, error] of mistakes) {
  test(`${JSON.stringify(file)} is refused`, () => assert.throws(() => readAnalyticsKeys(JSON.stringify(file)), error));
}

test("what is too short to be a configuration is told from one of another key", async () => {
  const settings = new NodeAnalyticsSettings(async () => ({ appId: "", configKey: key, fallback: null }));
  await assert.rejects(settings.decryptRemoteConfig("A".repeat(14)), /too short/);
  for (const length of [16, 24, 80]) await assert.rejects(settings.decryptRemoteConfig("A".repeat(length)), /GCM/);
});
