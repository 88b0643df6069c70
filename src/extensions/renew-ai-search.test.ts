/*
 * Restores a session of three tabs against a fake engine, changes the language twice and compares
 * the `loadUrl` calls in their order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import type { UiLanguage } from "../base/language-tags.ts";
import { FakeEngine } from "../tabs/fake-engine.ts";
import { NotedDatabase, noPictures } from "../tabs/fake-tab-storage.ts";
import { TabManager } from "../tabs/tab-manager.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { renewAiSearch } from "./renew-ai-search.ts";

test("the AI search changes its language with the app, at once or when it is first shown", async (t) => {
  const search = "chrome-extension://abc/index.html";
  aiSearchPageUrl.value = search;
  // The address is shared module state, so it is reset for whatever runs afterwards.
  t.after(() => {
    aiSearchPageUrl.value = null;
  });
  const engine = new FakeEngine();
  const database = new NotedDatabase();
  // An ordinary page whose own `lang` must survive, an AI search that already names the language,
  // and one that names none.
  const kept = ["https://site.example/?lang=en", `${search}?q=bees&lang=en`, `${search}?q=sea`].map((url) => ({ url }));
  database.settings.set("session", JSON.stringify({ active: 1, tabs: kept }));
  const tabs = new TabManager({ host: engine.host, database, thumbnails: noPictures, clock: new FakeClock() });
  const settings = Object.assign(new ChangeNotifier(), { effectiveLanguage: "en" as UiLanguage | null });
  t.after(renewAiSearch(tabs, settings));
  const choose = (language: UiLanguage | null) => {
    settings.effectiveLanguage = language;
    settings.notify();
  };
  await tabs.restoreSession();
  // Reports the page as loaded, so that the tab's state holds the address which the next change
  // rewrites.
  await engine.load(2n, { url: kept[1]!.url });
  choose("zh-Hant");
  // This tab is first shown after the change, so its only expected load already carries `zh-Hant`.
  await tabs.activate(tabs.tabs[2]!);
  await tabs.activate(tabs.tabs[0]!);
  await engine.load(2n, { url: `${search}?q=bees&lang=zh-Hant` });
  choose(null);
  // `renewAiSearch` doesn't wait for its loads, so pending promise callbacks get to run before the
  // calls are compared.
  await new Promise(setImmediate);
  assert.deepEqual(
    engine.takeCalls().filter((call) => call.includes("loadUrl")),
    [
      `2.loadUrl(${search}?q=bees&lang=en)`,
      `2.loadUrl(${search}?q=bees&lang=zh-Hant)`,
      `3.loadUrl(${search}?q=sea&lang=zh-Hant)`,
      "1.loadUrl(https://site.example/?lang=en)",
      `2.loadUrl(${search}?q=bees)`,
    ],
  );
});
