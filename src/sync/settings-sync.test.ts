/*
 * Runs settings sync between devices of one account against a test server, with real stores and
 * services on top of fake clocks and noted databases. A test changes settings on one device,
 * pushes or settles, and then looks at the other device, at the number of PUT requests or at the
 * log. Time stands still unless a test advances a device's clock, so delayed pushes and retries
 * don't happen by themselves. Starting a device again with the same accounts and table plays a
 * restart of the app.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import type { AccountManager } from "../account/account-manager.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { SettingsStore } from "../settings/settings-store.ts";
import { registerSyncedSettingKeys } from "../settings/synced-settings.ts";
import { NotedDatabase } from "../tabs/fake-tab-storage.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { SettingsSyncService } from "./settings-sync-service.ts";

interface Device {
  readonly accounts: AccountManager;
  readonly table: NotedDatabase;
  readonly settings: SettingsStore;
  readonly sync: SettingsSyncService;
  readonly clock: FakeClock;
}

/** A start of the app, on what an earlier one has left. */
async function start(accounts: AccountManager, table = new NotedDatabase()): Promise<Device> {
  // Each start has its own clock, so a push or retry timer left by an earlier start of the same
  // device never fires unless that clock is advanced.
  const clock = new FakeClock();
  const settings = await SettingsStore.load(table);
  const sync = await SettingsSyncService.open(accounts, table, clock);
  // Registering comes last: on a signed-in account it starts a pull at once, and by then the
  // service has read the names of unsent changes, which that pull must not overwrite.
  registerSyncedSettingKeys(settings, sync);
  return { accounts, table, settings, sync, clock };
}

async function openTwoDevices(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const phone = await start(openTestDevice(t, cloud.place, "Phone"));
  const tablet = await start(openTestDevice(t, cloud.place, "Tablet"));
  // Only the phone is signed in by this. The tablet stays signed out until a test calls `signIn`,
  // so the test decides what the account holds by then.
  const { username, password } = await phone.accounts.quickRegister();
  const signIn = ({ accounts }: Device) => accounts.signInWithPassword(username, password);
  return { cloud, phone, tablet, signIn };
}

/**
 * Pulls before it pushes, so that the push knows the latest versions. Both calls are awaited, as
 * nothing else tells when the background work is done.
 */
async function settle({ sync }: Device): Promise<void> {
  await sync.pull();
  await sync.pushDirty();
}

const draft = (name: string) => ({ name, url: `https://${name}.example/?q={q}`, suggestUrl: "", keyword: "" });
const engineNames = ({ settings }: Device) => settings.searchConfig.customEngines.map(({ name }) => name);
/**
 * Counts the PUTs of all devices since the server started, so a test that has pushed before
 * compares two counts.
 */
const putsOf = (cloud: TestCloud) => cloud.requests.filter((line) => line.startsWith("PUT")).length;

test("language, look and search engines follow the account, and aren't sent back", async (t) => {
  const { cloud, phone, tablet, signIn } = await openTwoDevices(t);
  await phone.settings.setLanguage("zh-Hant");
  await phone.settings.setThemeMode("dark");
  await phone.settings.setSkin("aurora");
  await phone.settings.addCustomEngine(draft("mine"), false);
  // The clock hasn't moved, so the push that waits 2,000 ms after the last change hasn't begun.
  assert.equal(putsOf(cloud), 0);
  await phone.clock.advance(2_000);
  // The timer has already begun the push; this call waits for it to end and finds nothing more to
  // send.
  await phone.sync.pushDirty();
  // Four changes make three requests, because theme and skin travel together as "appearance".
  assert.equal(putsOf(cloud), 3);

  await signIn(tablet);
  await settle(tablet);
  const { uiLanguage, themeMode, skin } = tablet.settings;
  assert.deepEqual([uiLanguage, themeMode, skin, engineNames(tablet)], ["zh-Hant", "dark", "aurora", ["mine"]]);
  // Well past the push delay: had the pulled values been taken for changes made on the tablet,
  // they would have been sent by now.
  await tablet.clock.advance(10_000);
  assert.equal(putsOf(cloud), 3);
});

test("of a setting that was changed on both, the last one pushed stays, and search engines of both", async (t) => {
  const { phone, tablet, signIn } = await openTwoDevices(t);
  await signIn(tablet);
  // Both are up to date before either changes anything, so neither knows of the other's change
  // when it pushes.
  await Promise.all([phone, tablet].map(settle));
  for (const [device, mode] of [
    [phone, "dark"],
    [tablet, "light"],
  ] as const) {
    await device.settings.setThemeMode(mode);
    await device.settings.addCustomEngine(draft(`${mode}-one`), false);
  }
  await phone.sync.pushDirty();
  // The tablet's versions are outdated by the phone's push, so it meets conflicts. Its theme is
  // sent again and wins, while the engines of both are merged.
  await tablet.sync.pushDirty();
  // Only the phone needs this: the tablet took the phone's engine while it resolved the conflict.
  await settle(phone);
  for (const device of [phone, tablet]) {
    assert.equal(device.settings.themeMode, "light");
    assert.deepEqual(engineNames(device).sort(), ["dark-one", "light-one"]);
  }
});

test("an engine that is added while another one is on its way stays", async (t) => {
  const { cloud, phone, tablet, signIn } = await openTwoDevices(t);
  await signIn(tablet);
  await Promise.all([phone, tablet].map(settle));
  await phone.settings.addCustomEngine(draft("theirs"), false);
  await phone.sync.pushDirty();
  await tablet.settings.addCustomEngine(draft("first"), false);
  const added = Promise.withResolvers<void>();
  // Holds the next request for the engines until `added` is resolved, which leaves time for a
  // change in the middle of the push.
  cloud.fail("/api/v1/sync/settings/search.custom_engines", { until: added.promise }, 1);
  const pushed = tablet.sync.pushDirty();
  // Raises the setting's change number from 1 to 2. The push began with 1, so it doesn't clear the
  // change when it ends, and the later `pushDirty` sends the list again.
  await tablet.settings.addCustomEngine(draft("second"), false);
  added.resolve();
  await pushed;
  await tablet.sync.pushDirty();
  await settle(phone);
  // Not sorted, unlike the phone's: the tablet's own engines must come before the one merged in.
  assert.deepEqual(engineNames(tablet), ["first", "second", "theirs"]);
  assert.deepEqual(engineNames(phone).sort(), ["first", "second", "theirs"]);
});

test("a change that couldn't be sent outlives the app, but not the server's no", async (t) => {
  const { cloud, phone } = await openTwoDevices(t);
  const lines: string[] = [];
  const previous = setLineSink((line) => lines.push(line));
  t.after(() => void setLineSink(previous));
  await settle(phone);
  await phone.settings.setThemeMode("dark");
  await phone.sync.pushDirty();
  await phone.settings.setThemeMode("light");
  // A 503 is no refusal, so the change stays unsent and its name is stored in the table.
  cloud.fail("/api/v1/sync/settings/appearance", { status: 503 }, 1);
  await phone.sync.pushDirty();
  const restarted = await start(phone.accounts, phone.table);
  // The server still has "dark". The stored name keeps the pull from writing it over "light", and
  // the push then delivers "light".
  await settle(restarted);
  assert.equal(restarted.settings.themeMode, "light");
  const afterwards = await start(phone.accounts, phone.table);
  // Nothing is unsent any more, so this pull takes the server's value: "light" shows that it got
  // there.
  await settle(afterwards);
  assert.equal(afterwards.settings.themeMode, "light");

  const before = putsOf(cloud);
  await afterwards.settings.setThemeMode("system");
  const conflict = '{"error":{"code":"version_conflict","message":""},"current":{"value":7,"version":9}}';
  // No count is given this time, so the conflict comes back at each try.
  cloud.fail("/api/v1/sync/settings/appearance", { status: 409, body: conflict });
  for (let i = 0; i < 2; i++) await afterwards.sync.pushDirty();
  // One try and two more after conflicts make three. Then the change is given up as refused, so
  // the second `pushDirty` sends nothing.
  assert.equal(putsOf(cloud) - before, 3);
  // The 503 leaves no line of its own: failures from the server that will be retried aren't
  // logged.
  assert.deepEqual(lines, ["settings sync rejected appearance: version_conflict"]);
});

test("values that make no sense change nothing", async (t) => {
  const { cloud, phone } = await openTwoDevices(t);
  await settle(phone);
  await phone.settings.setThemeMode("dark");
  // The theme must be sent first. While it counts as changed here, a pull wouldn't write any
  // appearance, and the bad values would go untested.
  await phone.sync.pushDirty();
  // These are stopped at different points. The fractional version, the null value and the
  // unregistered name are dropped before anything is written; the others with a whole version and
  // a known name reach the setting's own `write`, which has to turn them down.
  const items = [
    { key: "appearance", value: { theme: "dusk", skin: 7 }, version: 90 },
    { key: "appearance", value: { theme: "light" }, version: 91.5 },
    { key: "appearance", value: null, version: 92 },
    { key: "__proto__", value: "x", version: 1 },
    { key: "search.custom_engines", value: [{ id: "u_abcd", name: "x", url: "javascript:{q}" }, null], version: 1 },
    { key: "search.hidden_engines", value: { length: 9 }, version: 1 },
    { key: "locale", value: "xx-bad", version: 1 },
    "nothing",
  ];
  cloud.fail("/api/v1/sync/settings", { body: JSON.stringify({ items }) }, 1);
  await phone.sync.pull();
  const { themeMode, uiLanguage, searchConfig } = phone.settings;
  assert.deepEqual([themeMode, uiLanguage, engineNames(phone), searchConfig.hiddenIds], ["dark", null, [], []]);
});
