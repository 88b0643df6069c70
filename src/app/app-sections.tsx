/*
 * Lists the sections that the app's menu and its page addresses lead to, and says how each one
 * opens. Every entry is built from the shared app parts, and entries for channels or members are
 * spread into the same array, whose order is the menu's. `isInMenu` and `open` are asked
 * separately and later, so a section whose subsystem may be missing looks for it in both. Code
 * that has waited, or runs long after the opening, takes a fresh context or checks that the old
 * one is still mounted.
 */
import { openArmorPage } from "../armor/screens/armor-page.tsx";
import { armorTitle } from "../armor/screens/armor-texts.ts";
import { appLocalizationsOf, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import type { DownloadTaskView } from "../downloads/download-task.ts";
import { openDownloadsPage } from "../downloads/downloads-page.tsx";
import { downloadManager } from "../downloads/open-downloads.ts";
import { openDrivePage } from "../drive/open-drive-page.tsx";
import { aiSearchSection } from "../extensions/ai-search-section.tsx";
import { openChannelPage } from "../home/channels/channel-feed-page.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { openBookmarksPage } from "../library/bookmarks-screen.tsx";
import { openHistoryPage } from "../library/history-screen.tsx";
import { openDownloads } from "../platform/app-shell.ts";
import { openPlayer } from "../player/play-media.tsx";
import { fileUriOf, PlaybackSource } from "../player/playback-source.ts";
import { trackAction } from "../reporting/brand-events.ts";
import { showSnifferPanelForTab } from "../sniffer/sniffer-panel.tsx";
import type { AppSection, BrowserPageLink } from "../tabs/browser-page-link.ts";
import { contextOfNow } from "../tabs/context-of-now.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { memberSections } from "./member-sections.tsx";
import { openSettingsPage } from "./settings-screen.tsx";
import type { AppParts } from "./start-up.ts";
import { watchSections } from "./watch-sections.tsx";

/** The sections of the app in the order of the menu. A subsystem that gets one joins here. */
export function sectionsOf(parts: AppParts): readonly AppSection[] {
  const { database, settings, capabilities, sync } = parts;
  return [
    {
      id: "bookmarks",
      icon: glyphs.bookmark,
      name: named("书签", "Bookmarks"),
      isInMenu: () => true,
      // The owner is read once, at the opening, so the page keeps the account that was current
      // then.
      open({ context }) {
        const { currentAccountId } = sync.bookmarks;
        // What other devices have changed joins the list while one looks at it.
        void sync.bookmarks.requestSync();
        // Asks for a sync soon after a change instead of starting one at once, as the opening
        // does.
        const onChanged = () => sync.bookmarks.scheduleSoon();
        return openBookmarksPage(context, { database, owner: currentAccountId.value, onChanged });
      },
    },
    {
      id: "history",
      icon: glyphs.history,
      name: named("历史", "History"),
      isInMenu: () => true,
      open: ({ context }) => openHistoryPage(context, database),
    },
    {
      id: "downloads",
      icon: glyphs.download,
      name: named("下载", "Downloads"),
      isInMenu: () => true,
      open: (page) => openDownloadsSection(page, parts),
    },
    {
      id: "drive",
      icon: glyphs.cloud,
      name: named("网盘", "Drive"),
      // Asked anew at each call, so the entry follows the brand that is current then.
      isInMenu: () => BrandPack.current.isFeatureEnabled(FeatureFlags.drive),
      async open(page) {
        trackAction(page.pageSource, "drive", { itemType: "drive_entry" });
        // The page's present context and user are taken here, when the section opens, and not when
        // the list of sections was built.
        await openDrivePage(contextOfNow(page), parts.drive, parts.accounts.currentUser);
        return undefined;
      },
    },
    {
      id: "sniffer",
      icon: glyphs.radar,
      name: named("嗅探", "Sniffer"),
      isInMenu: () => parts.sniffer !== null,
      // Does nothing without a sniffer or without a current tab, since the panel belongs to one
      // tab.
      async open(page) {
        const { current } = page.tabs;
        if (parts.sniffer && current) await showSnifferPanelForTab(parts.sniffer, page, current);
        return undefined;
      },
    },
    {
      id: "armor",
      icon: glyphs.shield,
      name: (context) => armorTitle(pagesLocalizationsOf(context)),
      isInMenu: () => parts.armor !== null,
      // Looks again for the part, because hiding the entry in the menu doesn't keep `open` from
      // being called.
      async open({ context }) {
        if (parts.armor) await openArmorPage(context, parts.armor);
        return undefined;
      },
    },
    ...memberSections(parts),
    aiSearchSection(parts),
    ...feedSections(parts),
    ...watchSections(parts),
    {
      id: "settings",
      icon: glyphs.settings,
      name: named("设置", "Settings"),
      async open({ context }) {
        await openSettingsPage(context, settings, capabilities);
        return undefined;
      },
    },
  ];
}

/**
 * The language is picked when the name is asked for, so one list of sections serves after a change
 * of language too.
 */
function named(chinese: string, english: string): (context: UiContext) => string {
  return (context) => appLocalizationsOf(context).pick(chinese, english);
}

/** The channels of the content feed: "page:feed/films" is one of them, "page:feed" all that the home page has. */
function feedSections({ home }: AppParts): readonly AppSection[] {
  // Without a feed there is no section at all, so the list has no entry that leads nowhere.
  const feed = home.feeds?.feed;
  if (!feed) return [];
  return [
    {
      id: "feed",
      icon: glyphs.tv,
      name: named("频道", "Channels"),
      // The part is what follows the slash: "page:feed/films" opens the channel "films", and
      // "page:feed" has an empty part and goes to the home page.
      async open(page, { part }) {
        await (part === "" ? page.tabs.goHome() : openChannelPage(page, feed, part));
        return undefined;
      },
    },
  ];
}

/**
 * Opens the app's own list of downloads where there is a manager, else the system's folder. The
 * action is tracked before the wait, so it counts whichever of the two follows.
 */
async function openDownloadsSection(page: BrowserPageLink, parts: AppParts): Promise<undefined> {
  const { pageSource, tabs } = page;
  const context = contextOfNow(page);
  trackAction(pageSource, "downloads", { itemType: "download" });
  const manager = await downloadManager();
  if (!manager) return openSystemDownloads(page);
  // The page may have gone while the manager was being opened, and a context that is no longer
  // mounted can't carry a new page.
  if (!context.mounted) return;
  const { settings, capabilities: engineFeatures, platform } = parts;
  // What the list may ask of the browser around it. These functions run whenever somebody taps in
  // the list, so `play` takes the context of that moment and not the one from the opening.
  const host = {
    openPage: (url: string) => page.openPageUrl(url),
    play: ({ id, filePath }: DownloadTaskView) =>
      openPlayer(contextOfNow(page), new PlaybackSource({ uri: fileUriOf(filePath), stableKey: id })),
    pictureAddress: (path: string, version: number) => platform.pictureAddress(path, version),
  };
  // Read once: a later switch to another tab doesn't change it for the open list. No tab counts as
  // not incognito.
  const incognito = tabs.current?.incognito ?? false;
  await openDownloadsPage(context, { manager, settings, engineFeatures, host, incognito });
}

/** What there is without a list of the app's own: the folder in which the files lie. */
async function openSystemDownloads({ context }: BrowserPageLink): Promise<undefined> {
  // Silent on success, and also when the page has gone meanwhile. The toast is only for a failure
  // that somebody can still see.
  const wasShown = await openDownloads();
  if (wasShown || !context.mounted) return;
  showToast(context, appLocalizationsOf(context).pick("没能打开下载文件夹", "Couldn't open the downloads folder"));
}
