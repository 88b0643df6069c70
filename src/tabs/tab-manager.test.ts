/*
 * Runs a TabManager against a fake engine, a noted database and a fake clock, and checks the order
 * of tabs, the calls that reach the engine, and what is saved. openTabs builds these parts, and
 * its `open` makes another manager over the same host and database, which plays a restart. The
 * engine numbers tabs from 1 in the order of their creation, so expected calls name tabs by that
 * number. takeCalls empties the record, so each comparison covers what came since the last one.
 * Waiting for setImmediate lets work that nobody awaits go on before a check.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { addressToday, aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { setLocalPageOrigins } from "../addresses/page-kinds.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { AppDatabase } from "../data/app-database.ts";
import { openAppDatabaseConnection } from "../data/database-connection.ts";
import { dataWorkers } from "../data/workers.node.ts";
import type { NodeBackgroundWorkers } from "../platform/background-workers.node.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { openTestPlatform, type TestPlatform } from "../platform/test-platform.node.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { FakeEngine } from "./fake-engine.ts";
import { NotedDatabase, noPictures } from "./fake-tab-storage.ts";
import { type ClosedTab, TabManager } from "./tab-manager.ts";
import { TabThumbnails } from "./tab-thumbnails.ts";

function openTabs(t: TestContext) {
  const engine = new FakeEngine();
  const clock = new FakeClock();
  const database = new NotedDatabase();
  const lines: string[] = [];
  // The sink is shared by all tests in the process, so the former one is put back afterwards.
  const sink = setLineSink((line) => lines.push(line));
  t.after(() => setLineSink(sink));
  const open = () => new TabManager({ host: engine.host, database, thumbnails: noPictures, clock });
  const tabs = open();
  /** The addresses in their order, the current one in brackets. */
  const shown = (manager = tabs) =>
    manager.tabs.map((tab) => (tab === manager.current ? `[${manager.urlOf(tab)}]` : manager.urlOf(tab))).join(" ");
  // Null until something has been saved, as the missing setting is read as the text "null".
  const saved = () => JSON.parse(database.settings.get("session") ?? "null");
  return { engine, clock, database, lines, open, tabs, shown, saved };
}

const page = (name: string) => `https://${name}.example/`;

/**
 * Opens one page after another: each goes behind the current tab and becomes current itself, so
 * the tabs stand in the order of the names and the last is in front.
 */
async function openPages(tabs: TabManager, ...names: string[]): Promise<BrowserTab[]> {
  const opened: BrowserTab[] = [];
  for (const name of names) opened.push(await tabs.newTab({ url: page(name) }));
  return opened;
}

test("a new tab opens behind the current one, and its opener comes back when it closes", async (t) => {
  const { tabs, shown } = openTabs(t);
  const [a, b] = await openPages(tabs, "a", "b", "c");
  await tabs.activate(b!);
  // The opener is a, but b is in front: the new tab's place follows the current tab, and only the
  // way back follows the opener.
  const child = await tabs.newTab({ url: page("d"), opener: a });
  assert.equal(shown(), `${page("a")} ${page("b")} [${page("d")}] ${page("c")}`);
  await tabs.closeTab(child);
  assert.equal(tabs.current, a);
  // This tab has no opener, so the one that moves into its place, b, comes to the front.
  await tabs.closeTab(a!);
  assert.equal(shown(), `[${page("b")}] ${page("c")}`);
  // The newest comes first. Each index is the position at the time of closing: d stood behind a
  // and b at 2, and a at 0.
  assert.deepEqual(
    tabs.recentlyClosed.map(({ url, index }) => [url, index]),
    [
      [page("a"), 0],
      [page("d"), 2],
    ],
  );
});

test("a closed page opens again where it was and replaces an empty tab", async (t) => {
  const { engine, tabs, shown } = openTabs(t);
  const [a] = await openPages(tabs, "a", "b");
  const closed = await tabs.closeTab(a!);
  await tabs.newTab();
  engine.takeCalls();
  // Both calls start before either has ended. The first takes the closed tab, so the second must
  // find nothing and give null, or the page would open twice.
  const both = await Promise.all([tabs.reopenClosed(closed!), tabs.reopenClosed(closed!)]);
  assert.equal(both[1], null);
  assert.equal(shown(), `[${page("a")}] ${page("b")}`);
  // Tabs 1 and 2 are the pages and 3 is the empty one, so the page comes back as 4. The empty tab
  // is closed last, when its replacement has already been made.
  assert.deepEqual(engine.takeCalls("captureThumbnail"), [
    "createTab(null, false)",
    `4.loadUrl(${page("a")})`,
    "closeTab(3)",
  ]);
});

test("a page that was closed a moment ago comes back as it was, unless it has gone meanwhile", async (t) => {
  const { engine, tabs, shown, saved } = openTabs(t);
  const [a] = await openPages(tabs, "a", "b");
  engine.takeCalls();
  // With `canReturn` the engine's tab is put to rest instead of being closed, so reopening can
  // give back the same tab object with its page intact.
  const close = async (tab: BrowserTab) => (await tabs.closeTab(tab, { canReturn: true }))!;
  const closed = await close(a!);
  await tabs.saveSession();
  // A resting tab is no longer part of the session, though the engine still has it.
  assert.deepEqual(saved().tabs, [{ url: page("b"), title: "" }]);
  assert.equal(await tabs.reopenClosed(closed), a);
  // It was closed behind b and returns behind b.
  assert.equal(shown(), `${page("a")} [${page("b")}]`);
  // The closing has been undone already, so letting go of it must not close tab 1, which is open
  // again.
  tabs.letGo(closed);
  assert.deepEqual(engine.takeCalls(), ["rest(1)", "resume(1)"]);

  // After each of these losses the engine's tab must be closed, and the closed entry must still be
  // good for a new tab at the old place.
  const losses: [what: string, lose: (tab: BrowserTab, closed: ClosedTab) => unknown][] = [
    ["its time is up", (_, closed) => tabs.letGo(closed)],
    ["it has crashed", ({ id }) => engine.events.onTabCrashed(id)],
    ["its opener has closed it", ({ id }) => engine.events.onTabClosed(id, false)],
    ["it would go on", () => new Promise(setImmediate)],
  ];
  let tab = a!;
  for (const [what, lose] of losses) {
    // In the last case the engine answers `rest` with false, so the tab is closed without any
    // further event, and the loss is just the wait for that.
    engine.canRest = what !== "it would go on";
    const closed = await close(tab);
    await lose(tab, closed);
    assert.deepEqual(engine.takeCalls(), [`rest(${tab.id})`, `closeTab(${tab.id})`], what);
    // The next round goes on with the tab that was made anew, which has a new number.
    tab = (await tabs.reopenClosed(closed))!;
    assert.equal(shown(), `${page("a")} [${page("b")}]`, what);
    // The page returns behind b, so a tab is created but no address is loaded in it yet.
    assert.deepEqual(engine.takeCalls(), ["createTab(null, false)"], what);
  }

  engine.canRest = true;
  await close(tab);
  // Forgetting the closed tabs must also end the one at rest, or it would live on in the engine
  // with nothing left to reopen it.
  tabs.forgetClosed();
  await new Promise(setImmediate);
  assert.deepEqual(engine.takeCalls(), [`rest(${tab.id})`, `closeTab(${tab.id})`]);
});

test("only web pages of ordinary tabs can be reopened, the last 20 of them", async (t) => {
  const { tabs } = openTabs(t);
  setLocalPageOrigins(["http://127.0.0.1:9/"]);
  t.after(() => setLocalPageOrigins([]));
  let incognitoClosed = 0;
  tabs.onLastIncognitoClosed.install(() => void incognitoClosed++);
  // A blank page, a page of the app's own local origin, one of an extension and an empty address:
  // none of these may be offered for reopening.
  for (const url of ["about:blank", "http://127.0.0.1:9/x", "chrome-extension://a/", ""]) await tabs.newTab({ url });
  await tabs.newTab({ url: page("private"), incognito: true });
  await tabs.newTab({ url: page("private"), incognito: true });
  await tabs.closeAll(true);
  // Two private tabs were closed, but the hook runs once, for the last of them.
  assert.equal(incognitoClosed, 1);
  await tabs.closeAll(false);
  assert.equal(tabs.current, null);
  assert.equal(tabs.recentlyClosed.length, 0);
  // The 21 pages are n0 to n20. With room for 20, the oldest, n0, drops out, and n20 stands first.
  for (let i = 0; i < 21; i++) await tabs.closeTab(await tabs.newTab({ url: page(`n${i}`) }));
  assert.equal(tabs.recentlyClosed.length, 20);
  assert.equal(tabs.recentlyClosed[0]!.url, page("n20"));
  tabs.forgetClosed();
  assert.equal(tabs.recentlyClosed.length, 0);
});

test("the history gets an address when it has loaded, and the titles that come later", async (t) => {
  const { engine, tabs, database } = openTabs(t);
  const { id } = await tabs.newTab();
  const privateTab = await tabs.newTab({ incognito: true });
  // The same steps run in an ordinary tab and then in a private one. The expected entries all come
  // from the first pass, so the second must add nothing.
  for (const tab of [id, privateTab.id]) {
    await engine.load(tab, { url: page("a") });
    // This title only repeats the host, so no entry follows; the "A" after it does give one.
    await engine.show(tab, { url: page("a"), title: "a.example" });
    await engine.show(tab, { url: page("a"), title: "A" });
    // A failed load leaves no visit, so a stays the last address in the history.
    await engine.load(tab, { url: page("gone") }, -105);
    // The first of the three is therefore still the same address as the last visit and isn't noted
    // again. Just b and the second a add visits.
    for (const name of ["a", "b", "a"]) await engine.load(tab, { url: page(name), title: name.toUpperCase() });
    // An address of more than 100,000 characters is left out of the history.
    await engine.load(tab, { url: page(`endless/${"x".repeat(1e5)}`) });
  }
  // The first visit has no title, since the page had none when it finished loading.
  const visits = [`visit ${page("a")} `, `title ${page("a")} A`, `visit ${page("b")} B`, `visit ${page("a")} A`];
  assert.deepEqual(database.history, visits);
});

test("a page's new tabs belong to it; addresses that no page may open are refused", async (t) => {
  const { engine, tabs, shown, lines } = openTabs(t);
  const [a] = await openPages(tabs, "a", "b");
  await tabs.activate(a!);
  // The second address has a space in front and a line break inside the scheme. Browsers drop
  // both, so a plain look at the start of the text wouldn't recognise it.
  const refused = ["javascript:alert(1)", " java\nscript:alert(1)", "data:text/html,x", "file:///etc/passwd"];
  refused.push("view-source:file:///etc/passwd", "chrome://settings", "chrome-extension://abc/index.html");
  refused.push(`blob:${page("b")}1`);
  for (const url of refused) await engine.events.onNewTabRequested(a!.id, url);
  for (const url of refused) assert.equal(await tabs.openLaunchUrl(url), null);
  assert.equal(tabs.tabs.length, 2);
  // Each of the 8 addresses is tried twice, by a page and as a launch address, and each refusal
  // writes a line: 16 in all.
  assert.equal(lines.length, 2 * refused.length);
  // The new tab may appear after the event has been delivered, so this waits for the manager's
  // first change. It subscribes before sending, as the change could also come sooner.
  const request = async (url: string) => {
    const changed = Promise.withResolvers<void>();
    const end = tabs.subscribe(changed.resolve);
    await engine.events.onNewTabRequested(a!.id, url);
    await changed.promise;
    end();
  };
  // A request without an address gives a blank page, right behind the tab that asked and not at
  // the end.
  await request("");
  assert.equal(shown(), `${page("a")} [about:blank] ${page("b")}`);
  assert.equal(tabs.openerOf(tabs.current!), a);

  await tabs.activate(a!);
  await request(page("bank"));
  const opened = tabs.current!;
  // Until the engine has reported a state, the tab shows no address rather than the one that was
  // asked for, and it isn't taken for the new tab page either.
  assert.equal(tabs.urlOf(opened), "", "the opener may still write into it");
  assert.equal(tabs.isShowingNewTabPage(opened), false);
  await engine.show(opened.id, { url: page("bank") });
  assert.equal(tabs.urlOf(opened), page("bank"));
  await engine.events.onTabCalledUp(a!.id);
  assert.equal(tabs.current, a);
});

test("a page that closes itself takes its tab along, and its opener comes back", async (t) => {
  const { engine, tabs, shown } = openTabs(t);
  const [a] = await openPages(tabs, "a", "b");
  const signIn = await tabs.newTab({ url: page("sign-in"), opener: a });
  await engine.show(signIn.id, { url: page("sign-in") });
  // This event carries false and leaves nothing to reopen; the one for a below carries true and
  // puts its page among the closed ones.
  await engine.events.onTabClosed(signIn.id, false);
  assert.equal(shown(), `[${page("a")}] ${page("b")}`);
  assert.equal(tabs.recentlyClosed.length, 0);
  await engine.events.onTabClosed(a!.id, true);
  assert.deepEqual(
    tabs.recentlyClosed.map(({ url }) => url),
    [page("a")],
  );

  // With a zoom set, the host gives it to a new tab while making it. The answer below uses that
  // call to report tab 4 as closed before newTab has returned; tabs 1 to 3 are a, b and the
  // sign-in page.
  await engine.host.setTextZoom(125);
  engine.tabAnswers.setTextZoom = async () => {
    await engine.events.onTabClosed(4n, false);
  };
  assert.equal((await tabs.newTab({ url: page("quick") })).closed, true, "it is over before it is shown");
  // Just b is left, as a and the sign-in page were closed above.
  assert.equal(tabs.tabs.length, 1);
});

test("an app that was started by a link keeps no empty tab", async (t) => {
  const { tabs, shown } = openTabs(t);
  await tabs.newTab();
  // The empty tab is still there when the link comes, and the link's page takes its place instead
  // of opening beside it.
  await tabs.openLaunchUrl(page("a"));
  assert.equal(shown(), `[${page("a")}]`);
  // Two calls at once must share one new tab.
  await Promise.all([tabs.goHome(), tabs.goHome()]);
  assert.equal(shown(), `${page("a")} []`);
  await tabs.activate(tabs.tabs[0]!);
  // From a, the empty tab that exists already is used, so there are still two.
  await tabs.goHome();
  assert.equal(tabs.tabs.length, 2);
});

test("a crashing page is loaded again twice a minute, one in the background when it is shown", async (t) => {
  const { engine, clock, tabs } = openTabs(t);
  const [a, b] = await openPages(tabs, "a", "b");
  for (const tab of [a!, b!]) await engine.show(tab.id, { url: tab === a ? page("a") : page("b") });
  engine.takeCalls();
  // The tab in front is reloaded after the first two crashes. The third within the minute gives it
  // a load error instead, so a page that crashes each time doesn't go on forever.
  for (let i = 0; i < 3; i++) await engine.events.onTabCrashed(b!.id);
  // Tab 1 is in the background, so its crash causes no call now; its page loads at the activation
  // below.
  await engine.events.onTabCrashed(a!.id);
  assert.deepEqual(engine.takeCalls(), ["2.reload()", "2.reload()"]);
  assert.deepEqual(b!.loadError.value, { url: page("b"), code: -2, offline: false });
  // Just over a minute later the earlier crashes no longer count, and the next one leads to a
  // reload again.
  await clock.advance(60_001);
  await engine.events.onTabCrashed(b!.id);
  // Its own entry in the record separates the reload from the calls that the change of tabs makes.
  await engine.host.isMeteredNetwork();
  // Leaving b asks for its picture. That this fails must not stop the change to a.
  engine.answers.captureThumbnail = () => {
    throw new PlatformCallError("crashed");
  };
  await tabs.activate(a!);
  const calls = ["2.reload()", "isMeteredNetwork()", "captureThumbnail(2, 360)", `1.loadUrl(${page("a")})`];
  assert.deepEqual(engine.takeCalls(), calls);
});

test("a page that gives no picture holds nobody up, and is given up after 2 s", async (t) => {
  const { engine, clock, tabs } = openTabs(t);
  const [a] = await openPages(tabs, "a", "b");
  // This answer never comes, so whatever awaits it without a limit would hang.
  engine.answers.captureThumbnail = () => new Promise(() => {});
  await tabs.activate(a!);
  assert.equal(tabs.current, a);
  let ended = false;
  // Asked for directly, the capture does wait, but for 2,000 ms at most: it is still pending at
  // 1,999 and has ended one later.
  void tabs.captureCurrentThumbnail().then(() => {
    ended = true;
  });
  await clock.advance(1_999);
  assert.equal(ended, false);
  await clock.advance(1);
  assert.equal(ended, true);
});

test("tabs are saved 2 s after the last change, and 10 s after the first at the latest", async (t) => {
  const { clock, tabs, saved, database } = openTabs(t);
  await openPages(tabs, "a");
  await clock.advance(1_999);
  assert.equal(saved(), null);
  await clock.advance(1);
  assert.deepEqual(saved(), { active: 0, tabs: [{ url: page("a"), title: "" }] });
  // With the saved text gone, `saved` gives null again until the next save.
  database.settings.clear();
  // A change each second keeps starting the 2 s wait anew, so it never runs out. The limit of 10
  // s, counted from the first change, ends it: nothing is saved after 9 s, and the session is
  // there after 10.
  for (let second = 0; second < 10; second++) {
    tabs.notify();
    await clock.advance(1_000);
    assert.equal(saved() !== null, second === 9, `after ${second + 1} s`);
  }
  // The save has to end both waits, or a second one would follow with nothing new.
  assert.equal(clock.pendingTimers, 0);
});

test("restored tabs load when they are shown, and are saved as they were until then", async (t) => {
  const { engine, tabs, database, open, shown, saved } = openTabs(t);
  const [a] = await openPages(tabs, "a");
  await engine.show(a!.id, { url: page("a"), title: "A" });
  await tabs.newTab();
  await tabs.newTab({ url: page("private"), incognito: true });
  await openPages(tabs, "c");
  await tabs.saveSession();
  // Four tabs are open, but the empty and the private one are left out. So `active` is 1, the
  // place of c among the saved tabs, and not 3, its place among the open ones.
  const session = {
    active: 1,
    tabs: [
      { url: page("a"), title: "A" },
      { url: page("c"), title: "" },
    ],
  };
  assert.deepEqual(saved(), session);
  assert.equal(database.settings.get("session")!.startsWith('{"active":1,"tabs":[{"url":'), true);
  // The first manager must end here, since the next one works with the same host and database.
  tabs.dispose();

  engine.takeCalls();
  const restored = open();
  assert.equal(await restored.restoreSession(), true);
  assert.equal(shown(restored), `${page("a")} [${page("c")}]`);
  assert.equal(restored.titleOf(restored.tabs[0]!), "A");
  // The first run used numbers 1 to 4, so a is 5 and c is 6. Both tabs are created, but only c,
  // which is in front, loads its page.
  assert.deepEqual(engine.takeCalls("closeTab"), [
    "createTab(null, false)",
    "createTab(null, false)",
    `6.loadUrl(${page("c")})`,
  ]);
  await restored.saveSession();
  // Tab 5 has loaded nothing yet, so its address and title can only come from the restored
  // session. Saving what the engine knows would lose them.
  assert.deepEqual(saved(), session);
  await restored.activate(restored.tabs[0]!);
  assert.deepEqual(engine.takeCalls("captureThumbnail"), [`5.loadUrl(${page("a")})`]);
});

test("an app that is paused while it restores its tabs, and ended then, still has them all", async (t) => {
  const { engine, open, database, saved } = openTabs(t);
  const session = { active: 1, tabs: ["a", "b", "c"].map((name) => ({ url: page(name), title: name })) };
  database.settings.set("session", JSON.stringify(session));
  const usual = engine.host.createTab.bind(engine.host);
  const kept: unknown[] = [];
  // Saves after each tab that is made, as a pause in the middle of restoring would.
  engine.host.createTab = async (options) => {
    const tab = await usual(options);
    await tabs.saveSession();
    kept.push(saved());
    return tab;
  };
  const tabs = open();
  await tabs.restoreSession();
  // Each of the three saves holds the whole session with c's neighbours and `active` unchanged,
  // even when only one tab existed.
  assert.deepEqual(kept, [session, session, session]);
});

test("tabs that can't be restored now bring no other to the front, and aren't lost with the next save", async (t) => {
  const { engine, open, database, shown, saved } = openTabs(t);
  const pages = ["a", "b", "c", "d"].map((name) => ({ url: page(name), title: name }));
  database.settings.set("session", JSON.stringify({ active: 2, tabs: pages }));
  const usual = engine.host.createTab.bind(engine.host);
  let created = 0;
  // The second creation, that of b, fails; the others go through.
  engine.host.createTab = async (options) => {
    if (++created === 2) throw new PlatformCallError("full");
    return usual(options);
  };
  const tabs = open();
  // The failure is still reported, but only after the remaining tabs have been made, and c, the
  // third of the saved tabs, is in front as before.
  await assert.rejects(tabs.restoreSession(), { code: "full" });
  assert.equal(shown(tabs), `${page("a")} [${page("c")}] ${page("d")}`);
  await openPages(tabs, "e");
  await tabs.saveSession();
  // Page e opened behind c, the current one. Page b has no tab, yet it is saved as well, at the
  // end, so a later start can try it again.
  assert.deepEqual(saved().tabs, [pages[0], pages[2], { url: page("e"), title: "" }, pages[3], pages[1]]);
});

/**
 * The first two texts aren't JSON and the third has no list of tabs. The fourth is sound but has
 * no tabs, the fifth has a tab without an address, and the sixth gives the position as text.
 */
const damaged = ["", "{", "[]", '{"tabs":[]}', '{"tabs":[{"title":"x"}]}', '{"active":"1","tabs":[{"url":"u"}]}'];
for (const text of damaged) {
  test(`nothing is restored from ${JSON.stringify(text)}`, async (t) => {
    const { engine, tabs, database } = openTabs(t);
    database.settings.set("session", text);
    assert.equal(await tabs.restoreSession(), false);
    // Not even an empty tab may be made on the way to the refusal.
    assert.deepEqual(engine.takeCalls(), []);
  });
}

test("a restored page waits for its host, and loads again when that was late", async (t) => {
  const { engine, open, database, lines } = openTabs(t);
  database.settings.set("session", JSON.stringify({ active: 0, tabs: [{ url: "chrome-extension://abc/" }] }));
  // Two separate waits: `waited` holds back the first load, while `ready` stands for a host that
  // is finished only after that load and so calls for a second one.
  const waited = Promise.withResolvers<void>();
  const ready = Promise.withResolvers<void>();
  const prepared: bigint[] = [];
  const tabs = open();
  tabs.awaitPageHostReady.install(() => waited.promise);
  tabs.pendingPageHostReady.install(() => ready.promise);
  tabs.prepareTab.install(async (tab) => void prepared.push(tab.id));
  await tabs.restoreSession();
  assert.deepEqual(engine.takeCalls(), ["createTab(null, false)"]);
  // Settles one wait, lets what depends on it run, and gives the calls that this alone has caused.
  const next = async (settle: () => void) => {
    settle();
    await new Promise(setImmediate);
    return engine.takeCalls();
  };
  assert.deepEqual(await next(waited.resolve), ["1.loadUrl(chrome-extension://abc/)"]);
  assert.deepEqual(await next(ready.resolve), ["1.reload()"]);
  // The same tab is prepared twice, once for the load and once more for the reload.
  assert.deepEqual(prepared, [1n, 1n]);
  assert.deepEqual(lines, ["restored tab 1: preload finished late, bridges attached, reloading once"]);
});

test("a restored page of a withdrawn AI search leads to that of today, also when that was late", async (t) => {
  const { engine, open, database } = openTabs(t);
  // The two addresses differ only in the extension's id, 32 times "a" or "b". The first id is the
  // one withdrawn below.
  const [old, today] = ["a", "b"].map((letter) => `chrome-extension://${letter.repeat(32)}/?q=fox`) as [string, string];
  BrandPack.install(new BrandPack({ retiredPlugins: ["a".repeat(32)] }));
  database.settings.set("session", JSON.stringify({ active: 0, tabs: [{ url: old }, { url: old }] }));
  const ready = Promise.withResolvers<void>();
  const tabs = open();
  tabs.addressToday.install(addressToday);
  // There is something to wait for as long as today's address isn't known; afterwards the answer
  // is null.
  tabs.pendingPageHostReady.install(() => (aiSearchPageUrl.value ? null : ready.promise));
  tabs.prepareTab.install(async () => {});
  await tabs.restoreSession();
  await new Promise(setImmediate);
  // Today's address is set without the search word, so the "fox" in the loads expected below must
  // be carried over from the old address.
  aiSearchPageUrl.value = today.replace("fox", "");
  t.after(() => {
    aiSearchPageUrl.value = null;
  });
  ready.resolve();
  await new Promise(setImmediate);
  await tabs.activate(tabs.tabs[1]!);
  await new Promise(setImmediate);
  const loads = engine.takeCalls().filter((call) => call.includes("loadUrl"));
  // Tab 1 loads the old address first, as no other is known yet, and moves to today's when that
  // arrives. Tab 2 is shown only later and goes to today's at once.
  assert.deepEqual(loads, [`1.loadUrl(${old})`, `1.loadUrl(${today})`, `2.loadUrl(${today})`]);
});

test("a restored page that waits doesn't load over an address typed meanwhile", async (t) => {
  const { engine, open, database } = openTabs(t);
  const url = "chrome-extension://abc/";
  database.settings.set("session", JSON.stringify({ active: 0, tabs: [{ url }, { url: page("a") }] }));
  const ready = Promise.withResolvers<void>();
  const tabs = open();
  const waited: string[] = [];
  tabs.awaitPageHostReady.install((address) => {
    waited.push(address);
    return ready.promise;
  });
  tabs.prepareTab.install(async () => {});
  await tabs.restoreSession();
  // The restored page still waits for its host here, so the typed address is loaded first. When
  // the wait ends, the restored load must notice that and give way.
  await tabs.load(tabs.current!, page("typed"));
  ready.resolve();
  await new Promise(setImmediate);
  assert.deepEqual(
    engine.takeCalls().filter((call) => call.includes("loadUrl")),
    [`1.loadUrl(${page("typed")})`],
  );
  assert.deepEqual(waited, [url], "pages of the web wait for nothing");
});

test("pictures of tabs are there again after a restart, those of incognito tabs never touch the disk", async (t) => {
  const first = openTestPlatform(t, { workers: dataWorkers });
  let started = 0;
  // The last byte tells the pictures apart in the checks below.
  const png = (shade: number) => new Uint8Array([0x89, 0x50, 0x4e, 0x47, shade]);

  // Each call plays one start of the app: engine, connection, thumbnails and manager are new,
  // while the platform with its files and database stays.
  const run = (platform: TestPlatform) => {
    const engine = new FakeEngine();
    const connection = openAppDatabaseConnection(platform);
    const clock = new FakeClock(++started);
    const thumbnails = new TabThumbnails(platform, connection, clock);
    const database = new AppDatabase(connection);
    return { engine, database, tabs: new TabManager({ host: engine.host, database, thumbnails, clock }) };
  };
  const folder = `${first.directories.temporary}/tab-thumbnails`;

  const { engine, tabs, database } = run(first);
  const [a] = await openPages(tabs, "a");
  await engine.show(a!.id, { url: page("a") });
  engine.answers.captureThumbnail = () => png(1);
  await tabs.captureCurrentThumbnail();
  engine.answers.captureThumbnail = () => png(3);
  // A tab with a load error shows no page worth keeping, so picture 3 must not replace picture 1.
  a!.loadError.value = { url: page("failed"), code: -2, offline: false };
  await tabs.captureCurrentThumbnail();
  // Opening the private tab may ask for a picture of a once more. Null for it leaves picture 1 in
  // place.
  engine.answers.captureThumbnail = (id) => (id === a!.id ? null : png(2));
  await tabs.newTab({ url: page("private"), incognito: true });
  await tabs.captureCurrentThumbnail();
  assert.match(tabs.thumbnailOf(tabs.current!)!.address, /^blob:/);
  // The one file is that of a; the private picture has a blob address and lives in memory.
  assert.equal((await first.files.list(folder)).length, 1);
  await tabs.saveSession();
  const stored = JSON.parse((await database.getSetting("session_thumbs"))!);
  // The stored list has one entry, page a with picture 1, so neither picture 3 nor the private one
  // got in.
  assert.deepEqual(stored, [{ u: page("a"), d: Buffer.from(png(1)).toString("base64") }]);

  a!.loadError.value = null;
  await tabs.activate(a!);
  engine.answers.captureThumbnail = () => png(4);
  await tabs.captureCurrentThumbnail();
  // The app ends before it has saved again, and nothing of it stays but what is stored.
  await (first.workers as NodeBackgroundWorkers).stopAll();
  // The folder has gone with the first run, so a picture found later must come from the database.
  assert.equal(await first.files.info(folder), null);

  const { tabs: restored, database: next } = run(first);
  // After a sudden end the tabs can be newer than the pictures.
  await next.setSetting("session", JSON.stringify({ tabs: [{ url: page("new") }, { url: page("a") }] }));
  await restored.restoreSession();
  // Pictures are matched by address and not by position: the new page now stands first, where a
  // was, and must not get a's picture.
  assert.equal(restored.thumbnailOf(restored.tabs[0]!), null);
  const { address } = restored.thumbnailOf(restored.tabs[1]!)!;
  // Picture 4 comes back although the first run made no further saveSession after taking it.
  assert.deepEqual(await first.files.read(new URL(address).pathname), png(4));
  await restored.closeTab(restored.tabs[1]!);
  // The closed entry keeps the picture, so the list of closed tabs can still show it.
  assert.equal(restored.recentlyClosed[0]!.thumbnail?.address, address);
});
