import { appLocalizationsOf } from "../base/localizations.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { internalPageIdOf } from "./internal-pages.ts";
import { internalPageDisplayText } from "./page-titles.ts";
import type { TabManager } from "./tab-manager.ts";

/** What a tab's page is called; "" where it has no name, as the new-tab page. */
export function tabTitleOf(context: UiContext, tabs: TabManager, tab: BrowserTab): string {
  const url = tabs.urlOf(tab);
  const pageId = internalPageIdOf(url);
  const title = tabs.titleOf(tab);
  return pageId === null ? title : internalPageDisplayText(context, pageId, title, url);
}

/** The name of a tab among others: it always has one. */
export function displayTitle(context: UiContext, tabs: TabManager, tab: BrowserTab): string {
  return tabTitleOf(context, tabs, tab) || appLocalizationsOf(context).pick("主页", "Home");
}
