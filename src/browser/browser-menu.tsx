/*
 * Builds the browser's menu and opens it as an action sheet. `showBrowserMenu` first waits for the
 * bookmark state and the engine's capabilities, then packs page, tab, address and translations
 * into one `MenuPage`, from which the helpers derive the parts of the sheet. Those parts are
 * computed once, at opening, from the tab, the settings and the account as they are then. Their
 * callbacks act later on the page state, the tab or the settings store.
 */
import { AccountAvatar } from "../account/account-avatar.tsx";
import { openAccountHome } from "../account/account-home-page.tsx";
import { accountManagerOf } from "../account/account-scope.tsx";
import { nameOf } from "../account/account-user.ts";
import { isInternalPageUrl, isWebPageUrl } from "../addresses/page-kinds.ts";
import { appLocalizationsOf } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import {
  type NAccountHeader,
  type NActionSheetHeader,
  type NMenuEntry,
  type NStepperRow,
  type NToggleEntry,
  showActionSheet,
} from "../kit/overlays/action-sheet.tsx";
import type { EngineCapabilities } from "../platform/engine/engine-messages.ts";
import { trackAction } from "../reporting/brand-events.ts";
import { textZooms } from "../settings/settings-store.ts";
import type { AppSection } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { isWebDarkOn } from "../tabs/page-settings.ts";
import { siteIconOf } from "../tabs/site-icon.tsx";
import { deviceFacts } from "../toolkit/device-facts.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import { tabTitleOf } from "./tab-title.ts";

/** The page that the menu was opened for. */
interface MenuPage {
  readonly page: BrowserPageState;
  readonly tab: BrowserTab | null;
  readonly url: string;
  readonly isShareable: boolean;
  readonly pick: (chinese: string, english: string) => string;
}

/** Offers what can be done with the current page, the sections of the app and how pages are shown. */
export async function showBrowserMenu(page: BrowserPageState, tab: BrowserTab | null): Promise<void> {
  const { database, engine } = page.services;
  const url = tab ? page.tabs.urlOf(tab) : "";
  const isShareable = isWebPageUrl(url);
  // Both answers are fetched at the same time, and only a web page is looked up among the
  // account's bookmarks. If the engine can't tell its capabilities, null leaves out the toggles
  // and the text size, but the menu still opens.
  const [isBookmarked, capabilities] = await Promise.all([
    isShareable ? database.watchIsBookmarked(url, page.accountId).first() : false,
    engine.capabilities().catch(() => null),
  ]);
  const { context } = page;
  // Another tap may have been quicker.
  if (!context.mounted || !context.route?.isCurrent) return;
  const texts = appLocalizationsOf(context);
  // The helpers take `pick` out of the menu by destructuring, so the arrow function keeps `texts`
  // as its receiver.
  const menu: MenuPage = { page, tab, url, isShareable, pick: (chinese, english) => texts.pick(chinese, english) };
  await showActionSheet(context, sectionEntries(menu), {
    header: headerOf(menu, isBookmarked),
    quickActions: pageActions(menu),
    toggles: capabilities ? pageSettings(menu, capabilities) : [],
    links: page.services.sections.filter(({ id }) => id === "settings").map((section) => sectionEntry(page, section)),
    stepper: capabilities?.textZoom ? textSize(menu) : null,
    account: accountRow(menu),
  });
}

function sectionEntry(page: BrowserPageState, section: AppSection): NMenuEntry {
  return {
    icon: section.icon,
    label: section.name(page.context),
    onTap: () => {
      if (section.id === "ai-search") trackAction(page.pageSource, "ai_search", { itemType: "ai_search_entry" });
      return page.openInternalRoute(section.id);
    },
  };
}

function headerOf({ page, tab, url, isShareable, pick }: MenuPage, bookmarked: boolean): NActionSheetHeader {
  const isHome = !tab || page.tabs.isShowingNewTabPage(tab);
  return {
    title: isHome ? pick("主页", "Home") : tabTitleOf(page.context, page.tabs, tab),
    subtitle: isInternalPageUrl(url) ? "" : url,
    picture: siteIconOf(url),
    bookmarked,
    bookmarkLabel: bookmarked ? pick("取消收藏", "Remove bookmark") : pick("收藏", "Bookmark"),
    onToggleBookmark: isShareable ? () => page.toggleCurrentBookmark(url, tab!.state.value.title) : null,
  };
}

function pageActions({ page, tab, url, isShareable, pick }: MenuPage): NMenuEntry[] {
  return [
    {
      icon: glyphs.arrowRight,
      label: pick("前进", "Forward"),
      enabled: tab?.state.value.canGoForward ?? false,
      onTap: () => tab?.goForward(),
    },
    { icon: glyphs.rotateCw, label: pick("刷新", "Reload"), enabled: url !== "", onTap: () => tab?.reload() },
    {
      icon: glyphs.share2,
      label: pick("分享", "Share"),
      enabled: isShareable,
      onTap: () => tab && page.shareCurrentPage(tab),
    },
    {
      icon: glyphs.textSearch,
      label: pick("页内查找", "Find in page"),
      enabled: url !== "",
      onTap: () => page.openFindBar(),
    },
  ];
}

function sectionEntries({ page, pick }: MenuPage): NMenuEntry[] {
  // A section without `isInMenu` is left out, because the optional call then yields undefined. The
  // settings section has its place among the sheet's links, so it would appear twice if its
  // `isInMenu` returned true.
  return [
    ...page.services.sections.filter((section) => section.isInMenu?.()).map((section) => sectionEntry(page, section)),
    {
      icon: glyphs.hatGlasses,
      label: pick("无痕标签", "Incognito"),
      onTap: () => {
        trackAction(page.pageSource, "tab_incognito", { itemType: "tab" });
        return page.tabs.newTab({ incognito: true });
      },
    },
  ];
}

/** How pages are shown, as far as the engine can do that. */
function pageSettings({ page, tab, url, pick }: MenuPage, capabilities: EngineCapabilities): NToggleEntry[] {
  const store = page.services.settings;
  // A missing capability puts false in the list instead of an entry, and the filter at the end
  // drops it.
  const toggles: (NToggleEntry | false)[] = [
    capabilities.forceDark && {
      icon: glyphs.moon,
      label: pick("网页夜间", "Dark web pages"),
      value: isWebDarkOn(store, deviceFacts.value.brightness),
      // The value shown also depends on the device's brightness, but a tap stores a plain "on" or
      // "off".
      onChanged: (on) => store.setWebDarkMode(on ? "on" : "off"),
    },
    capabilities.desktopMode && {
      icon: glyphs.monitor,
      label: pick("桌面版", "Desktop site"),
      value: tab?.desktopMode.value ?? false,
      enabled: tab !== null,
      onChanged: (on) => tab?.setDesktopMode(on),
    },
    capabilities.blockImages && {
      icon: glyphs.imageOff,
      label: pick("无图模式", "No images"),
      value: !store.loadImages,
      async onChanged(on) {
        // The toggle is the reverse of the setting: on means that images aren't loaded. The reload
        // waits until the setting is stored, since a page loaded earlier could still come with the
        // old one.
        await store.setLoadImages(!on);
        if (url.startsWith("http")) await tab?.reload();
      },
    },
  ];
  return toggles.filter((toggle) => toggle !== false);
}

function textSize({ page, pick }: MenuPage): NStepperRow {
  const store = page.services.settings;
  // Matched to `textZooms` by position, so both lists need the same length and order. A zoom
  // without a name here would be labelled "undefined".
  const names = [pick("标准", "Standard"), pick("大", "Large"), pick("特大", "Extra large")];
  return {
    label: pick("网页字号", "Text size"),
    values: textZooms.map((percent, i) => `${percent}% ${names[i]}`),
    index: textZooms.indexOf(store.textZoom),
    decreaseLabel: pick("字号减小", "Smaller text"),
    increaseLabel: pick("字号增大", "Larger text"),
    onChanged: (index) => store.setTextZoom(textZooms[index]!),
  };
}

function accountRow({ page: { context }, pick }: MenuPage): NAccountHeader {
  const user = accountManagerOf(context).currentUser.value;
  const name = user ? nameOf(user) : "";
  // Three cases: a signed-in person's name, "Account" when that name is empty, and the invitation
  // to sign in when there is no user.
  return {
    text: user ? name || pick("我的", "Account") : pick("登录后同步书签与标签", "Sign in to sync bookmarks and tabs"),
    avatar: <AccountAvatar name={name} imageUrl={user?.avatarUrl} size={36} />,
    label: pick("我的", "Me"),
    onTap: () => openAccountHome(context),
  };
}
