/*
 * Runs two packed plugins and a foreign site in a test engine, with the real companion between
 * their pages and the app. Each page writes what it hears into its title, so the test follows the
 * traffic by waiting for titles. What reaches the app, titles to open and clicks, gathers in one
 * list that is compared at the end of each stage. The companion must be installed before the first
 * tab opens, because bridges are attached while a tab is prepared.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { servePages, TestEngine } from "../../host/engine/test-engine.node.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { activityHubUrl } from "../addresses/activity-section.ts";
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import type { HomeFeeds } from "../home/titles/home-feed.ts";
import { startMember } from "../member/start-member.ts";
import { cloudPlaceIn } from "../platform/cloud-place.node.ts";
import { linkedMessengers } from "../platform/message-link.ts";
import { packZip } from "../platform/zip-archive.node.ts";
import { BrandEventSink } from "../reporting/brand-events.ts";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { EngineHost } from "../tabs/engine-host.ts";
import { NotedDatabase, noPictures } from "../tabs/fake-tab-storage.ts";
import { TabManager } from "../tabs/tab-manager.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { systemClock } from "../toolkit/clock.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { extensionsCompanion } from "./host-bridges.ts";
import { startExtensionsAtLaunch } from "./start-extensions.ts";

setLineSink(() => {});

/**
 * The title "-" stands until a reply replaces it. The script has a file of its own because
 * extension pages don't run inline scripts.
 */
const pageOf = (script: string) => ({
  "index.html": "<title>-</title><script src=main.js></script>",
  "main.js": script,
});
const archivesOf = (activity: Record<string, string>, search: Record<string, string>) => async (name: string) =>
  packZip(name === "plugins/activity.zip" ? activity : search);
/** Signs in when it is opened. */
const activityPage = pageOf(`
  window.__hostActivityReply = (text) => { document.title = text };
  window.hostActivity?.call({ id: "0123456789", method: "login" })`);
/**
 * The calls use `?.` so that the script also runs through in a tab that lacks a bridge. Without
 * "split", an extension's pages can't be shown in incognito tabs.
 */
const searchPage = {
  ...pageOf(`
    addEventListener("hostmemberreply", ({ detail }) => { document.title = detail });
    window.hostFeed?.open({ id: "lighthouse", mode: "play" });
    window.hostAnalytics?.report({ event: "keyword_click", payload: { keyword: "sea" } });
    window.hostMember?.profile({ requestId: "1" })`),
  "manifest.json": JSON.stringify({ manifest_version: 3, name: "Search", version: "1", incognito: "split" }),
};
/**
 * Its title stays "Site" only if no bridge is found and no reply meant for the activity page
 * arrives here.
 */
const thief = `<title>Site</title><script>
  window.__hostActivityReply = (text) => { document.title = "stolen " + text };
  if (window.hostActivity ?? window.hostMember ?? window.hostFeed ?? window.hostAnalytics) document.title = "has a bridge"</script>`;

test("the app's own pages call it and hear its answers, and no other page does", async (t) => {
  const engine = await TestEngine.start();
  t.after(() => engine.stop());
  const site = await servePages({ "/": thief });
  t.after(() => site.close());
  const [messenger, host] = linkedMessengers();
  const finishers: (() => void | Promise<void>)[] = [];
  const frames = { isBehind: false, send() {}, listen: () => () => {} };
  engine.engine.attach({ messenger: host, languages: ["en"], frames, onEnd: (finish) => finishers.push(finish) });

  const database = new NotedDatabase();
  const app = EngineHost.start(messenger);
  const tabs = new TabManager({ host: app, database, thumbnails: noPictures, clock: systemClock });
  // The tabs go first, then what the engine left to be finished, one after the other.
  t.after(async () => {
    tabs.dispose();
    for (const finish of finishers) await finish();
  });
  const accounts = openTestDevice(t, cloudPlaceIn(""));
  const platform = { files: null!, workers: null!, readAsset: archivesOf(activityPage, searchPage) };
  const member = startMember({ platform, accounts, clock: systemClock, lifecycle: new AppLifecycle(), filesDir: null });
  const pageHosts = startExtensionsAtLaunch({
    platform,
    engine: app,
    table: database,
    clock: systemClock,
    filesDir: null,
    hasExtensions: true,
    begin: Promise.resolve(),
  });
  // Held open so that the test decides when the sign-in ends, here after one of the asking tabs
  // has moved on.
  const signIn = Promise.withResolvers<boolean>();
  const navigator = { addObserver: () => () => {} };
  const page = {
    tabs,
    context: { navigator, mounted: true, route: { isCurrent: true } },
    ensureSignedIn: () => signIn.promise,
  };
  // Takes both the opened titles and the extras of click events, so that one comparison covers
  // their order, too.
  const asked: unknown[] = [];
  t.after(BrandEventSink.install(({ type, extra }) => type === "click" && asked.push(extra)));
  const settings = Object.assign(new ChangeNotifier(), { effectiveLanguage: null, skin: "nebula" });
  const companion = extensionsCompanion({
    accounts,
    member,
    pageHosts,
    home: { feeds: { feed: {} } as HomeFeeds },
    settings,
    openFeedDetail: async (_page, _feed, { id }, mode) => void asked.push([id, mode]),
  });
  // Has to come before the first `newTab`: `prepareTab` attaches the bridges before a tab's first
  // page.
  t.after(companion(page as unknown as BrowserPageLink));
  // The addresses of both pages are read with `!` below, which counts on the extensions having
  // started.
  await pageHosts.extensionsReady.completion;

  const titled = (tab: BrowserTab, title: RegExp) =>
    new Promise<void>((resolve) => {
      // Runs once by itself as well, since the title may already fit when the waiting begins.
      const look = () => title.test(tab.state.value.title) && resolve();
      tab.state.subscribe(look);
      look();
    });
  const hub = activityHubUrl.value!;
  const left = await tabs.newTab({ url: hub });
  const waiting = await tabs.newTab({ url: hub });
  await Promise.all([titled(left, /^-/), titled(waiting, /^-/)]);
  // Leaves while the sign-in is pending. The reply must then be dropped, as the tab's address no
  // longer has the origin that asked.
  await left.loadUrl(site.origin);
  await titled(left, /^Site/);
  signIn.resolve(false);
  await titled(waiting, /"ok":true,"result":\{"loggedIn":false\}/);
  // Means something only after the other tab has its answer. The result is JSON text, hence the
  // inner quotes.
  assert.equal(await left.api.evaluateJavascript("document.title"), '"Site"');

  const search = aiSearchPageUrl.value!;
  const searching = await tabs.newTab({ url: search });
  // The profile is the last of the page's three calls, so its answer is awaited before looking at
  // what the other two did.
  await titled(searching, /"ok":true,"data":\{"birthday":null/);
  // The page sends no `incognito`; the app adds it.
  const report = { event: "keyword_click", payload: { keyword: "sea" }, incognito: false };
  assert.deepEqual(asked, [["lighthouse", "play"], report]);
  await titled(await tabs.newTab({ url: site.origin }), /^Site/);
  for (const url of [hub, search]) await titled(await tabs.newTab({ url, incognito: true }), /^-/);
  // The search page has the same script in incognito, yet neither a title nor a click was added.
  assert.equal(asked.length, 2);

  const colors = (tab: BrowserTab) => tab.api.evaluateJavascript("document.documentElement.style.cssText");
  const nebula = await colors(searching);
  settings.skin = "gold";
  settings.notify();
  const gold = await colors(searching);
  // Three different values mean that the skins differ from each other and that neither left the
  // style empty.
  assert.equal(new Set([nebula, gold, '""']).size, 3, "the AI search has the colours of the app's skin");
  // This tab still shows the foreign site, which gets no colours.
  assert.equal(await colors(left), '""');
});
