import { accounts } from "./accounts/account-routes.node.ts";
import { adPlacements } from "./ads.node.ts";
import { reports } from "./analytics/reports.node.ts";
import { drive } from "./drive/drive.node.ts";
import { feed } from "./feed.node.ts";
import { homeConfig } from "./home-config.node.ts";
import { hotSearches } from "./hot-searches.node.ts";
import { member } from "./member/member.node.ts";
import { pluginUpdates } from "./plugin-updates.node.ts";
import type { Subject } from "./subject.node.ts";
import { bookmarks } from "./sync/bookmarks.node.ts";
import { openTabs } from "./sync/open-tabs.node.ts";
import { settings } from "./sync/settings.node.ts";
import { webPages } from "./web-pages.node.ts";

/** Everything that the cloud answers for. `subject.node.ts` tells how to add a subject. */
export const subjects: readonly Subject[] = [
  accounts,
  bookmarks,
  openTabs,
  settings,
  homeConfig,
  feed,
  hotSearches,
  adPlacements,
  webPages,
  pluginUpdates,
  drive,
  member,
  reports,
];
