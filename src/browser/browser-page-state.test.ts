/*
 * Runs the real `BrowserPageState` with its tab manager against a fake engine, clock, database and
 * app shell, and checks what its operations lead to. `openPage` builds and starts such a page and
 * returns it with the records that the fakes keep: toasts, copied texts, shell calls and log
 * lines. Tests then act through the state or raise engine events, and compare the tabs, written as
 * one string by `shown`, or the calls that the engine received. `takeCalls` is often called just
 * before the step under test, so that earlier calls don't count.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { setLocalPageOrigins } from "../addresses/page-kinds.ts";
import { appLocale } from "../base/localizations.ts";
import { memberEventRecorder } from "../base/member-events.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { SearchEngine } from "../brand/search-engine.ts";
import type { AppDatabase } from "../data/app-database.ts";
import type { HomeParts } from "../home/start-home.ts";
import { APP_SHELL_CHANNEL, connectAppShell } from "../platform/app-shell.ts";
import { linkedMessengers } from "../platform/message-link.ts";
import { MethodChannel } from "../platform/method-channel.ts";
import { StandardCodec } from "../platform/standard-codec.ts";
import { SettingsStore } from "../settings/settings-store.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { NotedDatabase, noPictures } from "../tabs/fake-tab-storage.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { RouteStack } from "../toolkit/route-stack.ts";
import type { ContextKey, UiContext } from "../toolkit/ui-context.ts";
import { BrowserPageState, type BrowserScreen } from "./browser-page-state.ts";

const page = (name: string) => `https://${name}.example/`;

/** A browser page on a fake engine; `launchUrls` are what other apps have handed over. */
async function openPage(
  t: TestContext,
  { launchUrls = [] as string[], session = [] as string[], typedAtOnce = "", canShare = true } = {},
) {
  // With "one" as the default, a search that lands on "two" proves that the chosen engine was
  // used.
  const engines = ["one", "two"].map((id) => new SearchEngine({ id, name: id, url: `${page(id)}?q={q}` }));
  BrandPack.install(new BrandPack({ engines, defaultEngineId: "one" }));
  const lines: string[] = [];
  const sink = setLineSink((line) => lines.push(line));

  const [app, native] = linkedMessengers();
  connectAppShell(app);
  const shell = new MethodChannel(native, APP_SHELL_CHANNEL, new StandardCodec({ maps: "objects" }));
  const shellCalls: string[] = [];
  // Each "takeLaunchUrl" hands out one address, then null, which ends the page's draining loop.
  // "share" answers `canShare`, and other methods answer true, so "moveToBackground" succeeds and
  // the page never needs `leaveApp`.
  shell.setHandler((method) => {
    shellCalls.push(method);
    return method === "takeLaunchUrl" ? (launchUrls.shift() ?? null) : method !== "share" || canShare;
  });

  const toasts: string[] = [];
  const copied: string[] = [];
  const navigator = new RouteStack();
  // The English locale decides which of the two texts `pick` returns, so the expected toasts are
  // in English.
  const read = (key: ContextKey<unknown>) => (key === appLocale ? new Intl.Locale("en") : key.fallback());
  const screen: BrowserScreen = {
    context: { mounted: true, navigator, read } as unknown as UiContext,
    showToast: (text) => {
      // The returned function removes the toast again, which lets a test see that the fullscreen
      // notice was taken away early.
      toasts.push(text);
      return () => toasts.splice(toasts.indexOf(text), 1);
    },
    dropFocus() {},
    hasClipboardText: async () => true,
    readClipboardText: async () => " page:newtab ",
    copyText: async (text) => void copied.push(text),
    setImmersive() {},
  };
  const engine = new FakeEngine();
  const clock = new FakeClock();
  const database = new NotedDatabase();
  const tabs = session.map((name) => ({ url: page(name), title: "" }));
  // Must be stored before `start`, which restores it. The first tab is the current one.
  if (session.length > 0) database.settings.set("session", JSON.stringify({ active: 0, tabs }));
  const state = new BrowserPageState(
    {
      engine: engine.host,
      database: database as unknown as AppDatabase,
      settings: await SettingsStore.load(database),
      thumbnails: noPictures,
      clock,
      lifecycle: new AppLifecycle(),
      sections: [],
      companions: [],
      sync: { bookmarks: { currentAccountId: new ValueNotifier(0n), scheduleSoon() {} } },
      signIn: null,
      home: { feeds: null } as HomeParts,
      barItems: [],
      leaveApp() {},
    },
    screen,
  );
  t.after(() => {
    state.dispose();
    setLineSink(sink);
  });
  state.start();
  // Not awaited yet: the address has to be submitted while the start is still running and no tab
  // exists, so that it waits for the first one.
  const firstSubmit = typedAtOnce && state.submitAddress(null, typedAtOnce);
  await settle();
  await firstSubmit;
  /** The addresses in their order, the current one in brackets; the new-tab page is "-". */
  const shown = () =>
    state.tabs.tabs
      .map((tab) => [tab, state.tabs.urlOf(tab) || "-"] as const)
      .map(([tab, url]) => (tab === state.tabs.current ? `[${url}]` : url))
      .join(" ");
  return { state, engine, clock, shown, toasts, copied, shell, shellCalls, launchUrls, lines, navigator };
}

/** Lets everything happen that waits only for messages. */
async function settle(): Promise<void> {
  // Each turn lets pending promises and messages move on by a step. The number is fixed and
  // nothing checks that all is quiet, so a much longer chain of messages would need more turns.
  for (let turn = 0; turn < 30; turn++) await new Promise(setImmediate);
}

const starts: [what: string, options: Parameters<typeof openPage>[1], expected: string][] = [
  ["nothing", {}, "[-]"],
  ["its last tabs", { session: ["a", "b"] }, `[${page("a")}] ${page("b")}`],
  ["addresses of other apps", { launchUrls: [page("x"), page("y")] }, `${page("x")} [${page("y")}]`],
  ["both", { session: ["a"], launchUrls: [page("x")] }, `${page("a")} [${page("x")}]`],
  ["an address typed before there is a tab", { typedAtOnce: page("x") }, `[${page("x")}]`],
  ["an address that it refuses", { launchUrls: ["file:///etc/passwd"] }, "[-]"],
];
for (const [what, options, expected] of starts) {
  test(`a start with ${what}`, async (t) => {
    const { shown } = await openPage(t, options);
    assert.equal(shown(), expected);
  });
}

test("an address that arrives later closes whatever lies over the page", async (t) => {
  const { state, shown, shell, launchUrls, navigator } = await openPage(t, { session: ["a"] });
  state.onAddressFocusChanged(true);
  state.openFindBar();
  state.setFullscreen(true);
  state.switcherOpen.value = true;
  void navigator.push({ build: () => null, transitionMs: 0 });
  launchUrls.push(page("x"));
  // The address is queued before the signal, because the signal only makes the page ask the shell
  // for addresses until it gets null.
  await shell.invoke("launchUrlArrived");
  await settle();
  assert.equal(shown(), `${page("a")} [${page("x")}]`);
  const { editing, find, switcherOpen, fullscreen } = state;
  assert.deepEqual([editing.value, find.value, switcherOpen.value, fullscreen.value], [null, null, false, false]);
  assert.equal(navigator.canPop, false);
});

test("there is always a tab", async (t) => {
  const { state, shown } = await openPage(t, { session: ["a", "b"] });
  // Leaves no tab at all for a moment; the page's tab listener then opens the new-tab page.
  await state.tabs.closeAll(false);
  await settle();
  assert.equal(shown(), "[-]");
});

test("a page that was searched keeps no marks when its person goes home", async (t) => {
  const { state, engine } = await openPage(t, { session: ["a"] });
  state.openFindBar();
  engine.takeCalls();
  // Going home leaves the searched page in its own tab and brings another to the front. The marks
  // must therefore be cleared in tab 1, which is no longer the current one.
  await state.tabs.goHome();
  assert.equal(state.find.value, null);
  assert.ok(engine.takeCalls().includes("1.clearFind()"));
});

test("each press of back undoes one thing, and only two in a row leave the app", async (t) => {
  const { state, engine, clock, shown, toasts, shellCalls } = await openPage(t, { session: ["a"] });
  const { tabs } = state;
  const child = await tabs.newTab({ url: page("child"), opener: tabs.current });
  await engine.show(child.id, { url: page("child"), canGoBack: true });
  state.openFindBar();
  await engine.events.onFullscreenChanged(child.id, true);
  assert.deepEqual(toasts, ["child.example is now full screen. Press Back to exit."]);
  engine.takeCalls();

  // Fullscreen, the find bar and the tab's own history all offer something to undo here. The three
  // presses take them in that order, and the first also removes the notice.
  await state.onBackPressed();
  assert.deepEqual([state.fullscreen.value, toasts], [false, []]);
  await state.onBackPressed();
  assert.equal(state.find.value, null);
  await state.onBackPressed();
  assert.deepEqual(engine.takeCalls(), [
    `${child.id}.exitFullscreen()`,
    `${child.id}.clearFind()`,
    `${child.id}.goBack()`,
  ]);
  await engine.show(child.id, { url: page("child") });
  // The page may ask before it closes.
  engine.tabAnswers.closePage = () => true;
  // The child has no history now, so back closes it towards its opener. `closePage` answers true,
  // which leaves the closing to the page: the tab stays current until the engine reports it
  // closed.
  await state.onBackPressed();
  assert.equal(state.tabs.current, child);
  await engine.events.onTabClosed(child.id, true);
  assert.equal(shown(), `[${page("a")}]`);
  // The remaining tab has neither history nor opener, so this press goes home in a second tab.
  await state.onBackPressed();
  assert.equal(shown(), `${page("a")} [-]`);

  const leaves = () => shellCalls.includes("moveToBackground");
  await state.onBackPressed();
  // The first press hints and starts the 4000 ms window. At 4001 ms the second press is too late,
  // so it hints again and opens a new window. The third comes exactly 4000 ms after that, which
  // still counts, and leaves the app.
  await clock.advance(4001);
  await state.onBackPressed();
  assert.deepEqual([toasts, leaves()], [["Press back again to exit", "Press back again to exit"], false]);
  await clock.advance(4000);
  await state.onBackPressed();
  assert.equal(leaves(), true);
});

test("the Escape key ends what one is doing, and never leaves a page", async (t) => {
  const { state, engine } = await openPage(t, { session: ["a"] });
  await engine.show(1n, { url: page("a"), canGoBack: true, loading: true });
  state.openFindBar();
  engine.takeCalls();
  // The first press closes the find bar. The second finds nothing open and stops the loading.
  // After that the page is neither busy nor loading, so the third press does nothing, although the
  // tab could go back.
  for (let press = 0; press < 2; press++) await state.onEscape();
  await engine.show(1n, { url: page("a"), canGoBack: true });
  await state.onEscape();
  assert.deepEqual(engine.takeCalls(), ["1.clearFind()", "1.stopLoading()"]);
});

test("what is typed opens a search, an address or a page of the app; a chosen engine counts once", async (t) => {
  const { state, engine, shown, toasts } = await openPage(t);
  const tab = state.tabs.current!;
  const loads = async (text: string) => {
    await state.submitAddress(tab, text);
    return engine.takeCalls().filter((call) => call.includes("loadUrl"));
  };
  // Submitting clears the choice, so "two words*" goes to engine two and the next search, "~", is
  // back at engine one.
  state.chosenEngine.value = BrandPack.current.engines[1]!;
  assert.deepEqual(await loads("two words*"), [`1.loadUrl(${page("two")}?q=two+words%2A)`]);
  assert.equal(shown(), `[${page("two")}?q=two+words%2A]`);
  assert.deepEqual(await loads("~"), [`1.loadUrl(${page("one")}?q=~)`]);
  assert.deepEqual(await loads("a.example"), ["1.loadUrl(https://a.example)"]);
  // No sections were handed over, so an internal page that has none shows a toast and loads
  // nothing.
  assert.deepEqual(await loads("page:feed"), []);
  assert.deepEqual(toasts, ["This page isn't available yet"]);
  await engine.show(tab.id, { url: page("a") });
  // The clipboard holds " page:newtab " with spaces around it, which are trimmed before it is
  // resolved as the home page. The tab shows a web page by now, so home opens beside it.
  await state.pasteAndGo(tab);
  assert.equal(shown(), `${page("a")} [-]`);
});

test("a page that found no network loads again when there is one", async (t) => {
  const { state, engine } = await openPage(t, { session: ["a", "b"] });
  await engine.load(1n, { url: page("a") }, -106);
  await engine.events.onNetworkChanged(false);
  await state.tabs.activate(state.tabs.tabs[1]!);
  await engine.load(2n, { url: page("b") }, -105);
  engine.takeCalls();
  await engine.events.onNetworkChanged(true);
  await settle();
  // Only the tab in front loads again when the network returns. The other keeps its error until it
  // is activated, when the same check runs for it.
  assert.deepEqual(engine.takeCalls(), [`2.loadUrl(${page("b")})`]);
  await state.tabs.activate(state.tabs.tabs[0]!);
  await settle();
  assert.deepEqual(engine.takeCalls("captureThumbnail"), [`1.loadUrl(${page("a")})`]);
});

test("from an unsafe page one gets back, or home without it", async (t) => {
  const { state, engine, shown } = await openPage(t, { session: ["a"] });
  const tab = state.tabs.current!;
  await engine.load(tab.id, { url: page("bad") }, -202);
  await engine.show(tab.id, { url: page("bad"), canGoBack: true });
  engine.takeCalls();
  // The second call starts before the first has finished. It does nothing only because the error
  // is already gone by then, so the tab goes back once and not twice.
  await Promise.all([state.backToSafety(tab), state.backToSafety(tab)]);
  assert.deepEqual(engine.takeCalls(), [`${tab.id}.goBack()`]);

  await engine.load(tab.id, { url: page("bad") }, -202);
  await state.backToSafety(tab);
  // `backToSafety` doesn't wait for this way out: it opens the home page first and closes the
  // unsafe tab afterwards.
  await settle();
  assert.equal(shown(), "[-]");
  assert.equal(tab.closed, true);
});

test("the app's own pages have one tab each, and never a private one; what is private gets one", async (t) => {
  const local = "http://127.0.0.1:9/activity/";
  setLocalPageOrigins([local]);
  t.after(() => setLocalPageOrigins([]));
  const { state, engine, shown, lines } = await openPage(t, { session: ["a"] });
  const { tabs } = state;
  const hidden = await tabs.newTab({ url: `${local}#/hub`, incognito: true });
  await engine.show(hidden.id, { url: `${local}#/hub` });
  // The second address comes while the first is still being opened, so it is dropped and never
  // gets a tab.
  await Promise.all([state.openPageUrl(`${local}#/hub`), state.openPageUrl(page("lost"))]);
  const own = tabs.current!;
  assert.equal(shown(), `${page("a")} [${local}#/hub]`);
  assert.equal(own.incognito, false);

  await engine.show(own.id, { url: `${local}#/hub` });
  await state.openPageUrl(page("a"));
  engine.takeCalls();
  await state.openPageUrl(`${local}#/invite`);
  await state.openPageUrl(`${local}#/invite`, true);
  // Page a was in front, yet both calls carry the id of the app page's own tab, so no further tab
  // was opened for it.
  assert.deepEqual(engine.takeCalls("captureThumbnail"), [`${own.id}.reload()`, `${own.id}.loadUrl(${local}#/invite)`]);
  await state.openPageUrl("javascript:alert(1)");
  // The refusal happens before any tab is touched, and it leaves one log line that doesn't repeat
  // the address.
  assert.deepEqual([tabs.tabs.length, lines], [2, ["an address was refused"]]);
  // Also for what is private in an ordinary tab.
  await state.openPageUrl(page("a"), false, true);
  // An ordinary tab shows page a already, but the private request gets a tab of its own, the
  // third.
  assert.deepEqual([tabs.tabs.length, tabs.current!.incognito], [3, true]);
});

for (const canShare of [true, false]) {
  test(`a page's link ${canShare ? "goes to other apps" : "is copied where nothing can be shared"}`, async (t) => {
    const events: unknown[] = [];
    t.after(memberEventRecorder.install((...event) => events.push(event)));
    const { state, toasts, copied } = await openPage(t, { session: ["a"], canShare });
    await state.shareCurrentPage(state.tabs.current!);
    // The event belongs to a successful share only; copying the link instead records nothing.
    assert.deepEqual(events, canShare ? [["content_shared", page("a")]] : []);
    assert.deepEqual(copied, canShare ? [] : [page("a")]);
    assert.deepEqual(toasts, canShare ? [] : ["Couldn't open sharing. Link copied"]);
  });
}
