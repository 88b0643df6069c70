import { appLocalizationsOf } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { openBookmarksPage } from "../library/bookmarks-screen.tsx";
import { openHistoryPage } from "../library/history-screen.tsx";
import { openDownloads } from "../platform/app-shell.ts";
import { trackAction } from "../reporting/brand-events.ts";
import type { AppSection, BrowserPageLink } from "../tabs/browser-page-link.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { openSettingsPage } from "./settings-screen.tsx";
import type { AppParts } from "./start-up.ts";

/** The sections of the app in the order of the menu. A subsystem that gets one joins here. */
export function sectionsOf({ database, settings, capabilities, owner }: AppParts): readonly AppSection[] {
  return [
    {
      id: "bookmarks",
      icon: glyphs.bookmark,
      name: named("书签", "Bookmarks"),
      isInMenu: () => true,
      open: ({ context }) => openBookmarksPage(context, { database, owner: owner.value, onChanged: null }),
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
      open: openSystemDownloads,
    },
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

function named(chinese: string, english: string): (context: UiContext) => string {
  return (context) => appLocalizationsOf(context).pick(chinese, english);
}

/** What there is without a screen of the app's own: the folder in which the files lie. */
async function openSystemDownloads({ context, pageSource }: BrowserPageLink): Promise<undefined> {
  trackAction(pageSource, "downloads", { itemType: "download" });
  const wasShown = await openDownloads();
  if (wasShown || !context.mounted) return;
  showToast(context, appLocalizationsOf(context).pick("没能打开下载文件夹", "Couldn't open the downloads folder"));
}
