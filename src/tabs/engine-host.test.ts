/*
 * Drives `EngineHost` and its tabs against a `FakeEngine` and compares the calls that reach the
 * engine with the events that reach listeners. `answers` and `tabAnswers` replace what an engine
 * call gives back, while `events` and `tabEvents` play the engine's side. `takeCalls` hands over
 * the calls noted so far and starts again from nothing, so its place in a test decides which calls
 * an assertion sees. A name passed to it leaves those calls out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import { DownloadRequest, JsDialog, JsDialogResult } from "../platform/engine/engine-messages.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeEngine } from "./fake-engine.ts";
import { applyEngineSettings, type PageSettings } from "./page-settings.ts";

const download = new DownloadRequest({
  url: "https://a.example/a.pdf",
  userAgent: "",
  contentDisposition: "",
  mimeType: "application/pdf",
  contentLength: 5,
  fileName: "a.pdf",
});

test("many callers share one capabilities call, and a failed one is asked again", async () => {
  const engine = new FakeEngine();
  engine.answers.capabilities = () => {
    throw new PlatformCallError("starting");
  };
  // Not awaited, so that the second caller comes while the first call is still under way and gets
  // the same promise.
  const first = engine.host.capabilities();
  await assert.rejects(Promise.all([first, engine.host.capabilities()]), { code: "starting" });
  engine.answers.capabilities = undefined;
  assert.equal((await engine.host.capabilities()).engineVersion, "156.0.1");
  await engine.host.capabilities();
  // The first entry is the failed call that two callers shared, the second the repeat after it.
  // The last `capabilities()` adds none, because a successful promise is kept.
  assert.deepEqual(engine.takeCalls(), ["capabilities()", "capabilities()"]);
});

test("a new tab gets the page settings that differ from the engine's own", async () => {
  const engine = new FakeEngine();
  await engine.host.createTab();
  // Nothing follows `createTab` here, since the host sends a new tab only values that differ from
  // its defaults: no forced dark, images on, zoom 100.
  assert.deepEqual(engine.takeCalls(), ["createTab(null, false)"]);
  await engine.host.setForceDark(true);
  await engine.host.setLoadImages(false);
  await engine.host.setTextZoom(125);
  // The same value again returns early and must not show up in the calls.
  await engine.host.setTextZoom(125);
  assert.deepEqual(engine.takeCalls(), ["1.setForceDark(true)", "1.setLoadImages(false)", "1.setTextZoom(125)"]);
  await engine.host.createTab({ url: "https://a.example/", incognito: true });
  const settings = ["2.setForceDark(true)", "2.setLoadImages(false)", "2.setTextZoom(125)"];
  assert.deepEqual(engine.takeCalls(), ["createTab(https://a.example/, true)", ...settings]);
});

test("a setting reaches every tab although one fails, and the failure is told", async () => {
  const engine = new FakeEngine();
  await engine.host.createTab();
  await engine.host.createTab();
  engine.takeCalls();
  engine.tabAnswers.setTextZoom = () => {
    throw new PlatformCallError("gone");
  };
  // Both tabs fail here. The host starts the call for each tab and waits until all have settled
  // before it throws the first failure, so tab 2 is still reached.
  await assert.rejects(engine.host.setTextZoom(150), { code: "gone" });
  assert.deepEqual(engine.takeCalls(), ["1.setTextZoom(150)", "2.setTextZoom(150)"]);
});

test("media ranges are reported from the first listener to the last", async () => {
  const engine = new FakeEngine();
  const seen: unknown[] = [];
  const stopFirst = engine.host.mediaRangeRequests.listen((event) => seen.push(event));
  const stopSecond = engine.host.mediaRangeRequests.listen(() => {});
  // The start lies above 4,294,967,295, so it would be damaged if it were squeezed into 32 bits on
  // its way.
  await engine.events.onMediaRangeRequested("http://127.0.0.1:1/m", 7_000_000_000);
  stopFirst();
  // Stopping twice must count as one listener leaving; otherwise the reports would end while the
  // second one still listens.
  stopFirst();
  // The host doesn't wait for `setMediaRangeReports`. Awaiting a later call gives the earlier one
  // time to arrive, and `takeCalls` then leaves this helper call out.
  await engine.host.isMeteredNetwork();
  assert.deepEqual(engine.takeCalls("isMetered"), ["setMediaRangeReports(true)"]);
  stopSecond();
  await engine.host.isMeteredNetwork();
  assert.deepEqual(engine.takeCalls("isMetered"), ["setMediaRangeReports(false)"]);
  assert.deepEqual(seen, [{ url: "http://127.0.0.1:1/m", start: 7_000_000_000 }]);
});

test("the network's state is asked once and then follows the engine", async () => {
  const engine = new FakeEngine();
  engine.answers.isOnline = () => false;
  // This first read sends `isOnline()` and returns true until the answer is in, which the short
  // wait below allows for.
  assert.equal(engine.host.onlineNotifier.value, true);
  await wait(1);
  assert.equal(engine.host.onlineNotifier.value, false);
  let switches = 0;
  engine.host.networkSwitches.listen(() => switches++);
  await engine.events.onNetworkChanged(true);
  assert.equal(engine.host.onlineNotifier.value, true);
  // Going from false to true changes the value, so it is no switch. Only a report that repeats the
  // current value, like the next one, counts as a change of network.
  assert.equal(switches, 0);
  await engine.events.onNetworkChanged(true);
  assert.equal(switches, 1);
  assert.deepEqual(engine.takeCalls(), ["isOnline()"]);
});

test("events of closed tabs are dropped", async () => {
  const engine = new FakeEngine();
  const tab = await engine.host.createTab();
  const seen: unknown[] = [];
  engine.host.downloadRequests.listen(({ request }) => seen.push(request.fileName));
  engine.host.newTabRequests.listen(({ url }) => seen.push(url));
  await engine.events.onDownloadRequested(tab.id, download);
  await tab.close();
  // Closing again must be harmless: the calls at the end hold a single `closeTab(1)`.
  await tab.close();
  await engine.events.onDownloadRequested(tab.id, download);
  await engine.events.onNewTabRequested(tab.id, "https://b.example/");
  await engine.show(tab.id, { url: "https://late.example/" });
  assert.deepEqual(seen, ["a.pdf"]);
  assert.equal(tab.state.value.url, "");
  assert.deepEqual(engine.takeCalls("createTab"), ["closeTab(1)"]);
});

test("dialogs and permissions wait for their handler, and are refused without one", async () => {
  const engine = new FakeEngine();
  const { id } = await engine.host.createTab();
  const dialog = (kind: JsDialog["kind"]) => new JsDialog({ kind, url: "u", message: "m", defaultText: "d" });
  // With no handler set, only an alert is confirmed; the prompt below gets a refusal with empty
  // text, not its default text.
  assert.equal((await engine.events.onJsDialog(id, dialog("alert")))?.confirmed, true);
  assert.ok(
    new JsDialogResult({ confirmed: false, text: "" }).equals(await engine.events.onJsDialog(id, dialog("prompt"))),
  );
  assert.equal(await engine.events.onPermissionRequest(id, "https://a.example", "camera"), false);
  const answer = Promise.withResolvers<boolean>();
  engine.host.permissionHandler = (_, origin) =>
    origin === "https://a.example" ? answer.promise : Promise.resolve(false);
  // Left pending on purpose: the request of the other site must get its answer while this one
  // still waits for the person.
  const camera = engine.events.onPermissionRequest(id, "https://a.example", "camera");
  assert.equal(await engine.events.onPermissionRequest(id, "https://b.example", "camera"), false);
  answer.resolve(true);
  assert.equal(await camera, true);
  // The handler would now say yes to this origin, so the refusal comes from the unknown tab id
  // alone.
  assert.equal(await engine.events.onPermissionRequest(99n, "https://a.example", "camera"), false);
});

test("a load error stays until another page loads", async () => {
  const engine = new FakeEngine();
  const tab = await engine.host.createTab();
  const events = engine.tabEvents(tab.id);
  await engine.events.onNetworkChanged(false);
  // The first read of `onlineNotifier` asks the engine, and the answer replaces what the event has
  // set. Both must therefore say offline for the error to carry `offline: true`.
  engine.answers.isOnline = () => false;
  const failed = "https://a.example/";
  const error = { url: failed, code: -106, offline: true };
  // Each row names what happens after the error and whether the error outlives it. The third and
  // fourth differ only in `loading`: another address alone doesn't clear the error, the start of
  // its load does.
  const steps: [what: string, next: () => Promise<unknown>, stays: boolean][] = [
    ["the failed page loads", () => engine.show(tab.id, { url: failed, loading: true }), true],
    ["the engine's error page loads", () => engine.show(tab.id, { url: "chrome-error://x/", loading: true }), true],
    ["another page is loaded already", () => engine.show(tab.id, { url: "https://b.example/" }), true],
    ["another page loads", () => engine.show(tab.id, { url: "https://b.example/", loading: true }), false],
    ["a page has loaded", () => events.onPageLoaded(failed), false],
    ["it is loaded again", () => tab.reload(), false],
  ];
  for (const [what, next, stays] of steps) {
    // Raised afresh for each step, so that a step which clears the error doesn't affect the next.
    await events.onLoadError(failed, -106);
    assert.deepEqual(tab.loadError.value, error, what);
    await next();
    assert.deepEqual(tab.loadError.value, stays ? error : null, what);
  }
});

/**
 * A null `passedUrl` means that no event comes at all. An icon of 524,288 bytes passes and one
 * byte more is dropped, as is an empty one. An unsuitable address only becomes empty while the
 * icon is still reported: 2,048 characters pass, 2,049 don't, and a data address is recognised
 * despite leading spaces and capitals.
 */
const icons: [what: string, size: number, iconUrl: string, passedUrl: string | null][] = [
  ["the largest icon", 524_288, "https://a.example/i.png", "https://a.example/i.png"],
  ["one byte more", 524_289, "https://a.example/i.png", null],
  ["an empty icon", 0, "https://a.example/i.png", null],
  ["the longest address", 1, "u".repeat(2048), "u".repeat(2048)],
  ["an address that is too long", 1, "u".repeat(2049), ""],
  ["an icon inside its address", 1, "  DATA:image/png,x", ""],
];
for (const [what, size, iconUrl, passedUrl] of icons) {
  test(`site icons: ${what}`, async () => {
    const engine = new FakeEngine();
    const { id } = await engine.host.createTab();
    const seen: unknown[] = [];
    engine.host.siteIcons.listen((event) => seen.push([event.iconUrl, event.icon.length]));
    await engine.tabEvents(id).onSiteIcon("https://a.example/", iconUrl, new Uint8Array(size));
    assert.deepEqual(seen, passedUrl === null ? [] : [[passedUrl, size]]);
  });
}

test("extension pages follow the app's look, web pages don't", async () => {
  const engine = new FakeEngine();
  const tab = await engine.host.createTab();
  const privateTab = await engine.host.createTab({ incognito: true });
  engine.takeCalls();
  await engine.host.setColorScheme("light");
  for (const { id } of [tab, privateTab]) await engine.show(id, { url: "chrome-extension://abc/index.html" });
  // Setting the scheme while both tabs were empty sent nothing. The incognito tab gets dark
  // although the app's look is light.
  assert.deepEqual(engine.takeCalls(), ["1.setPreferredColorScheme(light)", "2.setPreferredColorScheme(dark)"]);

  const lines: string[] = [];
  // `setLineSink` returns the sink it replaces, which is put back before the assertions.
  const sink = setLineSink((line) => lines.push(line));
  engine.tabAnswers.setPreferredColorScheme = () => {
    throw new PlatformCallError("busy", "busy");
  };
  // Only tab 1 needs a call, as tab 2 is dark already. The call fails, yet this resolves: the
  // failure is just logged. The web page below causes the second logged line.
  await engine.host.setColorScheme("dark");
  await engine.show(tab.id, { url: "https://a.example/" });
  setLineSink(sink);
  assert.deepEqual(lines, Array(2).fill("web-view: setPreferredColorScheme failed: busy"));
  engine.tabAnswers.setPreferredColorScheme = undefined;
  // After a failure the next state sends the colour scheme again, also "null" for a web page.
  for (const title of ["A", "B"]) await engine.show(tab.id, { url: "https://a.example/", title });
  // "dark" and the first "null" are the failed calls. Title A sends "null" again and succeeds, so
  // title B adds nothing.
  const calls = ["dark", "null", "null"].map((scheme) => `1.setPreferredColorScheme(${scheme})`);
  assert.deepEqual(engine.takeCalls(), calls);
});

test("desktop pages are asked for once, and only a shown page loads again", async () => {
  const engine = new FakeEngine();
  const tab = await engine.host.createTab();
  engine.takeCalls();
  await tab.setDesktopMode(true);
  await tab.setDesktopMode(true);
  await engine.show(tab.id, { url: "https://a.example/" });
  await tab.setDesktopMode(false);
  // The first switch finds an empty tab and needs no reload, the repeat sends nothing, and the
  // switch back reloads the page shown by then.
  assert.deepEqual(engine.takeCalls(), ["1.setDesktopMode(true)", "1.setDesktopMode(false)", "1.reload()"]);
});

test("pages call the app through bridges, but never from incognito tabs", async () => {
  const engine = new FakeEngine();
  const sink = setLineSink(() => {});
  const seen: unknown[] = [];
  for (const incognito of [false, true]) {
    const tab = await engine.host.createTab({ incognito });
    const handler = (...call: unknown[]) => void seen.push(call);
    assert.equal(await tab.setHostBridge("hostFeed", ["https://a.example"], handler), !incognito);
    // Puts the handler in place even where `setHostBridge` has refused it, so the incognito round
    // shows that the call itself is dropped too.
    tab.hostBridges.set("hostFeed", handler);
    await engine.tabEvents(tab.id).onHostBridgeCall("hostFeed", "open", "https://a.example", "[]");
    // No handler has this name, so the call must leave `seen` alone.
    await engine.tabEvents(tab.id).onHostBridgeCall("other", "open", null, "[]");
  }
  setLineSink(sink);
  assert.deepEqual(seen, [["open", "https://a.example", "[]"]]);
});

test("page settings reach the tabs once, and follow the system's brightness when they should", async () => {
  const engine = new FakeEngine();
  await engine.host.createTab();
  engine.takeCalls();
  const settings: PageSettings = { webDarkMode: "on", loadImages: true, textZoom: 100, themeMode: "system" };
  applyEngineSettings(engine.host, settings, "light");
  applyEngineSettings(engine.host, { ...settings, webDarkMode: "system" }, "dark");
  applyEngineSettings(engine.host, { ...settings, webDarkMode: "system", textZoom: 150 }, "light");
  await engine.host.isMeteredNetwork();
  // "on" forces dark. "system" under a dark system wants the same, so the second round sends
  // nothing; under a light one it turns dark off, and the zoom changes from 100 to 150.
  const calls = ["1.setForceDark(true)", "1.setForceDark(false)", "1.setTextZoom(150)"];
  assert.deepEqual(engine.takeCalls("isMetered"), calls);
});
