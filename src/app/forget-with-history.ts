import { appServices } from "../data/app-services.ts";
import { openEngineVisits } from "../platform/engine/engine-visits.ts";
import { WatchProgressStore } from "../player/watch-progress-store.ts";
import { RecentSearchStore } from "../search/recent-searches.ts";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import type { AppParts } from "./start-up.ts";

/**
 * Deletes everything else that tells where the person has been whenever they clear the history. Whatever remembers
 * pages, searches or films joins this list: the app promises it.
 */
export function forgetWithHistory(
  { armor, database, home, platform, sniffer, analytics }: AppParts,
  { tabs }: BrowserPageLink,
): () => void {
  const forgetters: readonly (() => Promise<unknown>)[] = [
    () => openEngineVisits(platform.messenger).forget(),
    async () => appServices()?.favicons?.clear(),
    async () => {
      tabs.forgetClosed();
      // Their pictures are stored until then.
      await tabs.saveSession();
    },
    async () => sniffer?.recent.clear(),
    async () => armor?.clearDetectionLog(),
    () => WatchProgressStore.instance.forgetPages(),
    () => RecentSearchStore.instance.clear(),
    () => home.shortcuts.forgetVisited(),
    () => analytics.forgetSearches(),
  ];
  const releases = forgetters.map((forget) => database.onHistoryCleared.install(forget));
  return () => {
    for (const release of releases) release();
  };
}
