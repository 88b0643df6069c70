import { activityRouteOf } from "../addresses/activity-section.ts";
import { internalPageIdOf } from "../addresses/internal-pages.ts";
import { appLocalizationsOf, pagesLocalizationsOf } from "../base/localizations.ts";
import { aiSearchLabel } from "../extensions/ai-search-label.ts";
import { activitySectionTitle } from "../member/activity-sections.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { appTitles, isInformativeTitle } from "../tabs/page-titles.ts";
import type { TabManager } from "../tabs/tab-manager.ts";
import type { UiContext } from "../toolkit/ui-context.ts";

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

/** The name of an internal page in the address bar and the menu. */
export function internalPageDisplayText(context: UiContext, pageId: string, title: string, url: string): string {
  if (isInformativeTitle(title, appTitles(), url)) return title;
  const texts = pagesLocalizationsOf(context);
  return pageId === "activity" ? activitySectionTitle(texts, activityRouteOf(url)) : aiSearchLabel(texts, pageId);
}
