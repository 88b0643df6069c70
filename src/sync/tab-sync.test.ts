import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { NotedDatabase, noPictures } from "../tabs/fake-tab-storage.ts";
import { TabManager } from "../tabs/tab-manager.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { followOpenTabs } from "./open-tabs.ts";
import { formatReportAge } from "./report-age.ts";
import { isSyncableTab, type SyncedWindow } from "./synced-device.ts";
import { TabSyncService } from "./tab-sync-service.ts";

const listPath = "/api/v1/sync/tabs";
const reportPath = `${listPath}/device`;

function openDevice(t: TestContext, cloud: TestCloud, name: string) {
  const accounts = openTestDevice(t, cloud.place, name);
  const clock = new FakeClock();
  return { accounts, clock, sync: new TabSyncService(accounts, clock) };
}

async function openTwoDevices(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const phone = openDevice(t, cloud, `Phone ${"🦊".repeat(70)}`);
  const tablet = openDevice(t, cloud, "Tablet");
  const { username, password } = await phone.accounts.quickRegister();
  await tablet.accounts.signInWithPassword(username, password);
  const lines: string[] = [];
  const previous = setLineSink((line) => lines.push(line));
  t.after(() => void setLineSink(previous));
  /** What the tablet knows of the phone: null when it isn't in the list. */
  const seen = async () => {
    await tablet.sync.refreshRemote();
    const [device] = tablet.sync.remoteDevices.value;
    return device ? device.windows.flatMap(({ tabs }) => tabs.map(({ title }) => title)) : null;
  };
  return { cloud, phone, tablet, lines, seen };
}

function windowOf(...names: string[]): SyncedWindow[] {
  const tabs = names.map((name) => tabOf(name, `https://${name}.example/`));
  return [{ id: "main", title: "", tabs }];
}

const tabOf = (title: string, url: string) => ({ title, url, iconUrl: null, pinned: false, lastUsedAt: 1000 });

test("the pages of one device show up on the other until it takes them back", async (t) => {
  const { cloud, phone, tablet, seen } = await openTwoDevices(t);
  phone.sync.updateLocalTabs(windowOf("a"));
  await phone.clock.advance(2_999);
  phone.sync.updateLocalTabs(windowOf("a", "b"));
  await phone.clock.advance(2_999);
  assert.equal(await seen(), null);
  await phone.sync.reportNow();
  assert.deepEqual(await seen(), ["a", "b"]);
  assert.equal([...tablet.sync.remoteDevices.value[0]!.deviceName].length, 60);

  const { value } = tablet.sync.remoteDevices;
  await tablet.sync.refreshRemote();
  assert.equal(tablet.sync.remoteDevices.value, value);

  cloud.fail(`${listPath}/devices/${await phone.accounts.ensureSyncDeviceId()}`, { status: 503 }, 1);
  await phone.sync.setEnabled(false);
  assert.deepEqual(await seen(), ["a", "b"]);
  await phone.sync.refreshRemote();
  while ((await seen()) !== null);
  phone.sync.updateLocalTabs(windowOf("c"));
  await phone.sync.reportNow();
  assert.equal(await seen(), null);
  await phone.sync.setEnabled(true);
  await phone.sync.reportNow();
  assert.deepEqual(await seen(), ["c"]);

  // A list that was asked for before the removal still has the device.
  const removed = Promise.withResolvers<void>();
  cloud.fail(listPath, { until: removed.promise }, 1);
  const refreshed = tablet.sync.refreshRemote();
  await tablet.sync.removeDevice(tablet.sync.remoteDevices.value[0]!.deviceId);
  removed.resolve();
  await refreshed;
  assert.deepEqual(tablet.sync.remoteDevices.value, []);
  await tablet.accounts.signOut();
  assert.equal(await seen(), null);
});

test("switched off and on again, the pages are told when the server has forgotten the old ones", async (t) => {
  const { cloud, phone, seen } = await openTwoDevices(t);
  phone.sync.updateLocalTabs(windowOf("a"));
  await phone.sync.reportNow();
  const forgotten = Promise.withResolvers<void>();
  cloud.fail(/devices/, { until: forgotten.promise }, 1);
  const off = phone.sync.setEnabled(false);
  while (!cloud.requests.some((line) => line.startsWith("DELETE"))) await seen();
  await phone.sync.setEnabled(true);
  const told = phone.sync.reportNow();
  for (let looks = 0; looks < 3; looks++) await seen();
  assert.equal(cloud.requests.filter((line) => line.startsWith("PUT")).length, 1);
  forgotten.resolve();
  await Promise.all([off, told]);
  assert.deepEqual(await seen(), ["a"]);
});

test("a device whose clock was set back catches up with its own last report", async (t) => {
  const { cloud, phone, lines, seen } = await openTwoDevices(t);
  phone.sync.updateLocalTabs(windowOf("a"));
  await phone.sync.reportNow();
  phone.clock.setNow("2020-01-01T00:00:00Z");
  const restarted = new TabSyncService(phone.accounts, phone.clock);
  restarted.updateLocalTabs(windowOf("b"));
  await restarted.reportNow();
  assert.deepEqual(await seen(), ["b"]);

  cloud.fail(reportPath, { status: 409, body: '{"error":{"code":"stale_version","message":""}}' });
  restarted.updateLocalTabs(windowOf("c"));
  const { length } = cloud.requests;
  await restarted.reportNow();
  assert.deepEqual(cloud.requests.slice(length), [`PUT ${reportPath}`, `GET ${listPath}`, `PUT ${reportPath}`]);
  assert.deepEqual(lines, ["tab sync rejected: stale_version"]);
});

test("a list full of nonsense shows what is left of it", async (t) => {
  const { cloud, tablet } = await openTwoDevices(t);
  const good = { device_id: "x", windows: [{ id: "w", tabs: [{ url: "https://a.example/" }, { url: 7 }, null] }, {}] };
  const devices = [null, {}, { device_id: 7 }, { device_id: "y", windows: "none" }, good];
  cloud.fail(listPath, { body: JSON.stringify({ devices }) }, 1);
  await tablet.sync.refreshRemote();
  const found = tablet.sync.remoteDevices.value;
  assert.deepEqual(
    found.map(({ deviceId, windows }) => [deviceId, windows.flatMap(({ tabs }) => tabs.map(({ url }) => url))]),
    [
      ["y", []],
      ["x", ["https://a.example/"]],
    ],
  );
  cloud.fail(listPath, { body: "[]" }, 1);
  await assert.rejects(tablet.sync.refreshRemote());
  assert.equal(tablet.sync.remoteDevices.value, found);
});

const longest = `https://a.example/${"x".repeat(2030)}`;
const addresses: [url: string, isSyncable: boolean][] = [
  [longest, true],
  [`${longest}x`, false],
  ["http://192.168.0.1:8080/", true],
  ["https://user:secret@a.example/", false],
  ["about:blank", false],
  ["javascript:alert(1)//https://a.example/", false],
  ["https:///", false],
];
test("only web pages without secrets in their addresses are told and opened", () => {
  for (const [url, isSyncable] of addresses) assert.equal(isSyncableTab({ url }), isSyncable, url);
});

test("what is open is told when it has changed, and never what is private", async (t) => {
  const engine = new FakeEngine();
  const clock = new FakeClock();
  const tabs = new TabManager({ host: engine.host, database: new NotedDatabase(), thumbnails: noPictures, clock });
  const told: string[] = [];
  t.after(followOpenTabs(tabs, clock, ([window]) => told.push(window!.tabs.map(({ title }) => title).join())));
  const tab = await tabs.newTab({ url: "https://a.example/" });
  await engine.load(tab.id, { url: "https://a.example/", title: "A" });
  const hidden = await tabs.newTab({ url: "https://secret.example/", incognito: true });
  await engine.load(hidden.id, { url: "https://secret.example/", title: "Secret" });
  await tabs.newTab({ url: "about:blank" });
  assert.deepEqual(told, ["https://a.example/", "A"]);
  await tabs.closeTab(tab);
  assert.deepEqual(told.slice(2), [""]);
});

const ages: [time: string, now: string, age: string][] = [
  ["2027-01-05T12:00:00", "2027-01-05T12:00:59", "Just now"],
  ["2027-01-05T12:00:00", "2027-01-05T11:00:00", "Just now"],
  ["2027-01-05T23:50:00", "2027-01-06T00:10:00", "20 minutes ago"],
  ["2027-01-05T12:00:00", "2027-01-05T13:30:00", "1 hour ago"],
  ["2027-01-05T22:00:00", "2027-01-06T03:00:00", "Yesterday"],
  ["2026-12-30T22:00:00", "2027-01-06T03:00:00", "7 days ago"],
];
test("the age of a report is told in minutes, hours and days of the calendar", () => {
  const texts = new NimbrelPagesLocalizations("en");
  for (const [time, now, age] of ages) assert.equal(formatReportAge(texts, Date.parse(time), Date.parse(now)), age);
});
