import { isWebPageUrl } from "../addresses/page-kinds.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { SyncedTab, SyncedWindow } from "./synced-device.ts";

/** Tells which web pages are open whenever that has changed. Private tabs are never among them. */
export function followOpenTabs(
  tabs: TabManager,
  clock: Clock,
  onChanged: (windows: readonly SyncedWindow[]) => void,
): () => void {
  const lastUsed = new WeakMap<BrowserTab, number>();
  const followed = new WeakSet<BrowserTab>();
  let current: BrowserTab | null = null;
  let told = "";

  function update() {
    for (const tab of tabs.tabs) if (!followed.has(tab)) follow(tab);
    const now = clock.now();
    if (tabs.current !== current) {
      current = tabs.current;
      if (current) lastUsed.set(current, now);
    }
    const pages: SyncedTab[] = [];
    for (const tab of tabs.tabs) {
      const url = tabs.urlOf(tab);
      if (tab.incognito || tab.closed || !isWebPageUrl(url)) continue;
      const lastUsedAt = lastUsed.get(tab) ?? now;
      lastUsed.set(tab, lastUsedAt);
      pages.push({ title: tabs.titleOf(tab), url, iconUrl: null, pinned: false, lastUsedAt });
    }
    const text = JSON.stringify(pages);
    if (text === told) return;
    told = text;
    onChanged([{ id: "main", title: "", tabs: pages }]);
  }

  /** `tabs` tells only which tabs there are. What a tab shows, the tab itself tells. */
  function follow(tab: BrowserTab) {
    followed.add(tab);
    let { url, title } = tab.state.value;
    tab.state.subscribe(() => {
      const page = tab.state.value;
      // Most news are of how far a page has loaded.
      if (page.url === url && page.title === title) return;
      ({ url, title } = page);
      update();
    });
  }
  return tabs.subscribe(update);
}
