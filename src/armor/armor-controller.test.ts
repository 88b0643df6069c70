/*
 * Tests the armor from the controller down to what the engine is told and what is stored. Nearly
 * all tests build a controller through `openArmor`, on a fake engine and a fake clock, then change
 * choices or send reports of reads and look at the engine's calls, the numbers or the files. The
 * helpers advance the clock by 0 before they look, so that deferred work has been done. The last
 * test calls the decoder of reports directly.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { type TestContext, test } from "node:test";
import { publishAppForeground } from "../base/app-foreground.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { decodeFingerprintBatch, FingerprintWatcher, initFingerprintWatcher } from "./fingerprint-watcher.ts";
import { noiseSeedOf } from "./identity-document.ts";
import { loadArmorController } from "./open-armor.ts";
import { handledCount, siteStatusFor } from "./site-status.ts";

async function openArmor(t: TestContext, { isTrusted = true } = {}) {
  const { files, folder } = openTestPlatform(t);
  // A date without a zone is read as local time, so it is noon wherever the tests run. The test of
  // the day change counts on the twelve hours to midnight.
  const clock = new FakeClock(new Date("2027-03-05T12:00:00").getTime());
  const lifecycle = new AppLifecycle();
  const engine = new FakeEngine();
  Object.assign(engine.answers, { isHostTrusted: () => isTrusted, watchFingerprints: () => true });
  // A second call builds another controller on the same folder and engine, as a restart would, and
  // so shows what was stored.
  const open = async () => {
    const watcher = new FingerprintWatcher(engine.host, () => clock.now());
    initFingerprintWatcher(watcher);
    const armor = await loadArmorController(folder, watcher, 156, { files, clock, lifecycle });
    await clock.advance(0);
    return armor;
  };
  /** What the engine was last told to show. */
  const shown = async () => {
    await clock.advance(0);
    // `takeCalls` is given the calls to leave out. Cutting off the name and the parentheses leaves
    // the JSON argument, so `setIdentity(null)` gives null.
    const call = engine.takeCalls("setAllowed").findLast((one) => one.startsWith("setIdentity"));
    return call && JSON.parse(call.slice("setIdentity(".length, -1));
  };
  const report = async (...reads: [surface: string, host: string][]) => {
    // The reads carry the present time. Replaced choices apply only to reads from before the
    // change, so these are judged by the choices that hold now.
    const batch = reads.map(([surface, host]) => ({ surface, top_origin: `https://${host}`, last_ms: clock.now() }));
    await engine.events.onFingerprintBatch(JSON.stringify(batch));
    await clock.advance(0);
  };
  return { armor: await open(), open, engine, clock, lifecycle, folder, shown, report };
}

const phone = {
  canvas: { noiseEnabled: true, noiseSeed: noiseSeedOf("auto/canvas") },
  canvasV2: { noiseEnabled: true, noiseSeed: noiseSeedOf("auto/canvas") },
  audio: { noiseEnabled: true, noiseSeed: noiseSeedOf("auto/audio") },
  mediaDevices: { idRandomizationEnabled: true, idSeed: noiseSeedOf("auto/media") },
  screen: { width: 412, height: 915, colorDepth: 24, devicePixelRatio: 2.625 },
  hardware: { concurrency: 8, deviceMemoryGb: 4 },
  uach: { platform: "Android", platformVersion: "15" },
};

test("the engine shows what is chosen, from the start and after every change", async (t) => {
  const { armor, shown } = await openArmor(t);
  // Pins how a seed becomes a number: another result would change the noise that sites see from an
  // existing identity.
  assert.equal(noiseSeedOf("abc"), 440920331);
  assert.deepEqual(await shown(), { id: "auto", fingerprint: phone });
  assert.ok(armor.setLevel("strict"));
  assert.deepEqual(await shown(), {
    id: "auto",
    timezone: "Asia/Shanghai",
    languages: ["zh-CN", "en"],
    fingerprint: phone,
  });

  const id = armor.createFixedIdentity("  phone ")!;
  assert.equal(armor.createFixedIdentity("  "), null);
  assert.ok(armor.selectIdentity(id));
  // The identity is in use already, so nothing changes and the answer is false.
  assert.ok(!armor.selectIdentity(id));
  const before = await shown();
  const values = armor.activeIdentity.values;
  assert.ok(armor.reforgeIdentity(id));
  assert.notEqual((await shown()).fingerprint.canvas.noiseSeed, before.fingerprint.canvas.noiseSeed);
  // Compares the object itself: a new seed changes the noise, while the traits aren't even copied.
  assert.equal(armor.activeIdentity.values, values);
  assert.deepEqual(
    armor.changesFor(id).map(({ kind, b }) => [kind, b]),
    [
      ["reforged", armor.activeIdentity.seed],
      ["created", "phone"],
    ],
  );
  // The deleted identity was the active one, so the engine falls back to `auto`, and its changes
  // are gone too.
  assert.ok(armor.deleteIdentity(id));
  assert.deepEqual([(await shown()).id, armor.changesFor(id)], ["auto", []]);
  armor.selectIdentity("real");
  assert.equal(await shown(), null);
  assert.ok(armor.isUnprotected);
});

test("each fixed identity has cookies of its own, which go with it and with nothing else", async (t) => {
  const { armor, engine, clock } = await openArmor(t);
  const calls = async () => {
    await clock.advance(0);
    // Each change of choices pushes the identity again, even when its storage stays the same.
    // Dropping adjacent repeats leaves only the real switches.
    return engine.storages.splice(0).filter((call, index, all) => call !== all[index - 1]);
  };
  assert.deepEqual(await calls(), ["use "]);
  const [first, second] = ["a", "b"].map((name) => armor.createFixedIdentity(name)!);
  assert.equal(await armor.isKnownToSites(first!), false);
  armor.selectIdentity(first!);
  await clock.advance(0);
  assert.equal(await armor.isKnownToSites(first!), true);
  // Creating the identities pushed the shared storage again while `auto` was still active, so the
  // first entry is skipped.
  const [, own] = (await calls()) as [string, string];
  assert.match(own, /^use [0-9a-f]{64}$/);
  armor.setLevel("off");
  armor.reforgeIdentity(first!);
  // Neither the level nor a new seed may move an identity to other cookies, or its sign-ins would
  // be lost.
  assert.deepEqual(await calls(), [own]);
  armor.selectIdentity(second!);
  assert.notEqual((await calls()).at(-1), own);
  armor.selectIdentity("real");
  assert.deepEqual(await calls(), ["use "]);
  armor.selectIdentity(first!);
  armor.deleteIdentity(first!);
  armor.deleteIdentity("real");
  // The order matters: the engine leaves the identity's storage before that is removed. Deleting
  // `real` adds no call.
  assert.deepEqual(await calls(), [own, "use ", own.replace("use", "remove")]);
});

test("a site's reads are counted by how they were handled, and kept", async (t) => {
  const { armor, open, report, lifecycle, clock } = await openArmor(t);
  let news = 0;
  armor.subscribe(() => news++);
  const hits: string[] = [];
  armor.hits.listen(({ host, mode }) => hits.push(`${host} ${mode}`));
  await report(["canvas_readback", "www.a.test"], ["timezone", "a.test"], ["battery", "a.test"]);
  assert.deepEqual([news, hits], [1, ["a.test noise", "a.test pass"]]);
  armor.allowHost("b.test");
  await report(["canvas_readback", "b.test"]);

  const status = siteStatusFor(armor, "WWW.a.test.", false);
  assert.deepEqual(
    [status.kind, status.host, [...status.counts]],
    [
      "protected",
      "a.test",
      [
        ["canvas", 1],
        ["tz", 1],
      ],
    ],
  );
  // Only the canvas read counts as handled, since the time zone was passed on as it is.
  assert.equal(handledCount(status), 1);
  assert.deepEqual(
    [siteStatusFor(armor, "b.test", false).kind, armor.stats.countAllowed(armor.settings.allow)],
    ["allowed", 1],
  );
  assert.deepEqual(
    [siteStatusFor(armor, "www.", false).kind, siteStatusFor(armor, "a", true).kind],
    ["internal", "noAddress"],
  );

  await lifecycle.pause();
  const next = await open();
  assert.deepEqual([next.stats.processed, next.detectionLog.summarize(next.stats.day, 7).length], [1, 2]);
  // Noon plus twelve hours and a second is past midnight, so the numbers start again at 0.
  await clock.advance(12 * 3_600_000 + 1000);
  assert.deepEqual([next.stats.day, next.stats.processed], ["2027-03-06", 0]);
  // The device slept through a night, and its timers with it.
  t.after(publishAppForeground(lifecycle));
  // Sets the time without running the day timer, so it is the return to the foreground that must
  // begin the new day, with a single notice.
  clock.setNow(clock.now() + 86_400_000);
  let days = 0;
  next.subscribe(() => days++);
  await lifecycle.resume();
  assert.deepEqual([days, next.stats.day], [1, "2027-03-07"]);
  assert.ok(next.clearDetectionLog());
  assert.ok(!next.clearDetectionLog());
});

test("a read that is told of late was answered by what held before", async (t) => {
  const { armor, clock, engine } = await openArmor(t);
  const before = clock.now();
  // Both changes below happen at `before + 500`. The read at `before` is older and is judged by
  // the first choices, giving `unify`; the read at `before + 500` isn't older than the change and
  // gets `pass`. The feed lists the newest first.
  clock.setNow(before + 500);
  armor.setLevel("off");
  armor.allowHost("a.test");
  const read = (time: number) => ({ surface: "screen", top_origin: "https://a.test", last_ms: time });
  await engine.events.onFingerprintBatch(JSON.stringify([read(before), read(clock.now())]));
  await clock.advance(0);
  assert.deepEqual(
    armor.stats.feed.map(({ mode }) => mode),
    ["pass", "unify"],
  );
  // A clock that is set back makes no new read an old one.
  await clock.advance(5000);
  // Replaced choices are kept for 2000 ms. After 5000 ms they are gone, so even a read with the
  // old time is judged by the present ones.
  await engine.events.onFingerprintBatch(JSON.stringify([read(before)]));
  await clock.advance(0);
  assert.equal(armor.stats.feed[0]!.mode, "pass");
});

test("a site that takes the phone for a computer sees the real screen", async (t) => {
  const { armor, engine, report } = await openArmor(t);
  const tab = await engine.host.createTab();
  await engine.show(tab.id, { url: "https://a.test/maps" });
  await tab.setDesktopMode(true);
  // The report doesn't say which tab has read. Only `a.test` is open in a desktop tab, so only its
  // read passes.
  await report(["screen", "a.test"], ["screen", "b.test"]);
  assert.deepEqual(
    armor.stats.feed.map(({ host, mode }) => [host, mode]),
    [
      ["b.test", "unify"],
      ["a.test", "pass"],
    ],
  );
  assert.equal(siteStatusFor(armor, "a.test", false, { isDesktop: true }).modes!.screen, "pass");
});

test("what is allowed in an incognito tab stays there, and goes with the last one", async (t) => {
  const { armor, engine, clock, lifecycle, folder } = await openArmor(t);
  armor.allowHost("a.test");
  assert.ok(armor.allowHost("secret.test", true));
  // Overrides the ordinary permission in incognito tabs alone; a repeat changes nothing and
  // answers false.
  assert.ok(armor.disallowHost("a.test", true));
  assert.ok(!armor.disallowHost("a.test", true));
  await clock.advance(0);
  const allowed = engine.takeCalls("setIdentity").slice(-2);
  // The incognito list starts from the ordinary one, then adds `secret.test` and drops `a.test`.
  assert.deepEqual(allowed, ["setAllowedSites(a.test, false)", "setAllowedSites(secret.test, true)"]);
  const kinds = () => [false, true].map((incognito) => siteStatusFor(armor, "secret.test", false, { incognito }).kind);
  assert.deepEqual(kinds(), ["protected", "allowed"]);
  await lifecycle.pause();
  // Pausing has the settings written, so the file would show an incognito choice if one had
  // slipped into them.
  assert.doesNotMatch(readFileSync(`${folder}/armor.json`, "utf8"), /secret/);
  armor.forgetIncognito();
  assert.deepEqual(kinds(), ["protected", "protected"]);
});

test("what sites read in incognito tabs is told only there, kept nowhere, and goes with the last one", async (t) => {
  const { armor, engine, clock, lifecycle, folder } = await openArmor(t);
  const counts = () =>
    [false, true].map((incognito) => siteStatusFor(armor, "a.test", false, { incognito }).counts.size);
  const report = async () => {
    const read = { surface: "canvas_readback", top_origin: "https://a.test", last_ms: clock.now(), incognito: true };
    await engine.events.onFingerprintBatch(JSON.stringify([read]));
    await clock.advance(0);
  };
  const tab = await engine.host.createTab({ incognito: true });
  await report();
  assert.deepEqual(counts(), [0, 1]);
  // The ordinary numbers, the feed and the log must all stay untouched, as each of them can be
  // stored.
  assert.deepEqual([armor.stats.processed, armor.stats.feed, armor.detectionLog.isEmpty], [0, [], true]);
  await lifecycle.pause();
  assert.deepEqual(
    readdirSync(folder).filter((name) => name.startsWith("armor")),
    [],
  );

  armor.forgetIncognito();
  await tab.close();
  // The counters were replaced and the tab is closed, so this read mustn't fill them again.
  await report();
  assert.deepEqual(counts(), [0, 0], "also when the last report comes late");
});

test("an engine that isn't trusted isn't asked for reads", async (t) => {
  const { armor, engine } = await openArmor(t, { isTrusted: false });
  // Reads are asked for at the start, if at all, so the calls made while the controller opened are
  // searched.
  assert.deepEqual([armor.kernelConnected, engine.takeCalls().includes("watchFingerprints()")], [false, false]);
});

test("a report is data: whatever is no read of a site is left out", () => {
  const batch = [
    { surface: "webgpu_adapter", top_origin: "https://a.test:8443", last_ms: 5.9 },
    { surface: "webgpu_adapter", top_origin: "null", last_ms: 5 },
    { surface: "ua", top_origin: "https://a.test" },
    { surface: "fonts", top_origin: "https://b.test", last_ms: 1e300 },
    null,
    5,
    "x",
    { surface: "fonts" },
  ];
  // The port is dropped from the host, 5.9 is cut to 5, and a time far in the future is held to
  // the present, 7. An origin of `null` names no site.
  assert.deepEqual(
    decodeFingerprintBatch(JSON.stringify(batch), 7).map(({ host, item, time }) => [host, item, time]),
    [
      ["a.test", "webgl", 5],
      ["b.test", "fonts", 7],
    ],
  );
  // JSON that is no list and text that is no JSON both give an empty list instead of an error.
  assert.deepEqual([decodeFingerprintBatch("{}", 0), decodeFingerprintBatch("oh", 0)], [[], []]);
});
