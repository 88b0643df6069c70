/*
 * Restores a session with an AI search in its second tab and checks, by the engine calls for that
 * tab, that `showPage` reuses it for a new question.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { NotedDatabase, noPictures } from "../tabs/fake-tab-storage.ts";
import { TabManager } from "../tabs/tab-manager.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { showPage } from "./show-page.ts";

test("an AI search that was left open gets the new question, and may call the app before it loads", async (t) => {
  const search = "chrome-extension://abc/index.html";
  aiSearchPageUrl.value = search;
  t.after(() => {
    aiSearchPageUrl.value = null;
  });
  const engine = new FakeEngine();
  const database = new NotedDatabase();
  const pages = ["https://site.example/", `${search}?q=bees`].map((url) => ({ url }));
  database.settings.set("session", JSON.stringify({ active: 0, tabs: pages }));
  const tabs = new TabManager({ host: engine.host, database, thumbnails: noPictures, clock: new FakeClock() });
  tabs.prepareTab.install(async (tab) => {
    await tab.setHostBridge("hostFeed", ["chrome-extension://abc"], () => {});
  });
  const ask = async (question: string) => {
    // Empties the list, so that only calls caused by this question are compared.
    engine.takeCalls();
    await showPage(tabs, `${search}?q=${question}`, false);
    await new Promise(setImmediate);
    return engine.takeCalls().filter((call) => /^2\.(set|load)/.test(call));
  };
  await tabs.restoreSession();
  // The order matters: the bridge must be there before the page loads, and the old `q=bees` must
  // not load at all.
  const offer = "2.setHostBridge(hostFeed, chrome-extension://abc)";
  assert.deepEqual(await ask("sea"), [offer, `2.loadUrl(${search}?q=sea)`]);

  await engine.load(2n, { url: `${search}?q=sea` });
  await tabs.activate(tabs.tabs[0]!);
  // The tab crashes while it is behind the other one. The next question must still cause a single
  // load, of the new address.
  await engine.events.onTabCrashed(2n);
  assert.deepEqual(await ask("fox"), [`2.loadUrl(${search}?q=fox)`]);
});
