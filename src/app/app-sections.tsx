import type { AppSections } from "../browser/app-sections.ts";
import { openBookmarksPage } from "../library/bookmarks-screen.tsx";
import { openHistoryPage } from "../library/history-screen.tsx";
import { openSettingsPage } from "./settings-screen.tsx";
import type { AppParts } from "./start-up.ts";

/** The screens that the browser page opens by name. A subsystem that gets one joins here. */
export function sectionsOf({ database, settings, capabilities }: AppParts): AppSections {
  return {
    bookmarks: (context) => openBookmarksPage(context, { database, owner: 0n, onChanged: null }),
    history: (context) => openHistoryPage(context, database),
    async settings(context) {
      await openSettingsPage(context, settings, capabilities);
      return undefined;
    },
  };
}
