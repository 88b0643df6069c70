import { activityRouteOf } from "../addresses/activity-section.ts";
import { isLocalPageOrigin } from "../addresses/page-kinds.ts";
import { parseUri, queryParametersOf } from "../formats/uri.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { TabManager } from "../tabs/tab-manager.ts";

/**
 * Shows an address in the tab that has it already, else in a new one. Of the app's own pages there is one tab
 * each; with `reuse` it changes to the address when that names another part of the page. What is private, or opened
 * from an incognito tab, gets an incognito one.
 */
export async function showPage(tabs: TabManager, url: string, reuse: boolean, isPrivate = false): Promise<void> {
  const isLocal = isLocalPageOrigin(url);
  // The app's own pages know who is signed in, so they are never private.
  const incognito = !isLocal && (isPrivate || (tabs.current?.incognito ?? false));
  const hidden = isLocal ? tabs.findTabShowingInternalPage(url, true) : null;
  if (hidden) await tabs.closeTab(hidden);
  const internal = tabs.findTabShowingInternalPage(url, incognito);
  if (internal) return showAgain(tabs, internal, url, reuse);
  const same = tabs.tabs.find((tab) => !tab.closed && tab.incognito === incognito && tabs.urlOf(tab) === url);
  if (same) await tabs.activate(same);
  else await tabs.newTab({ url, incognito, opener: tabs.current });
}

async function showAgain(tabs: TabManager, tab: BrowserTab, url: string, reuse: boolean): Promise<void> {
  const wasInFront = tab === tabs.current;
  const hadPage = tabs.hasPage(tab);
  const uri = parseUri(url);
  const asksSomething = Boolean(uri && queryParametersOf(uri).get("q"));
  const isOtherPart = activityRouteOf(tabs.urlOf(tab)) !== activityRouteOf(url);
  if (asksSomething || (reuse && isOtherPart)) {
    // In this order: a tab that the last run has left would else begin with the page that it had.
    await Promise.all([tabs.load(tab, url), tabs.activate(tab)]);
    return;
  }
  await tabs.activate(tab);
  // What it showed in the background may be outdated.
  if (!wasInFront && hadPage && isLocalPageOrigin(url) && !tab.closed) await tab.reload();
}
