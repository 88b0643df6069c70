/*
 * Collects the functions through which the app's subsystems join the browser page. They are only
 * built here; each gets the page link when it is called with it later. Armor and sniffer are
 * optional parts and add a companion only when they exist.
 */
import { driveCompanion } from "../drive/drive-companion.ts";
import { type ExtensionPages, extensionsCompanion } from "../extensions/host-bridges.ts";
import { memberCompanion } from "../member/member-snapshot.ts";
import { syncCompanion } from "../sync/start-sync.ts";
import type { PageCompanion } from "../tabs/browser-page-link.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { forgetWithHistory } from "./forget-with-history.ts";
import type { AppParts } from "./start-up.ts";

/** The subsystems that take part in the browser page, each with the function that its folder offers for that. */
export function companionsOf(
  parts: AppParts,
  openFeedDetail: ExtensionPages["openFeedDetail"],
): readonly PageCompanion[] {
  const { accounts, armor, drive, member, settings, sniffer, sync } = parts;
  const companions: PageCompanion[] = [
    syncCompanion(sync, appLifecycle, systemClock),
    driveCompanion(drive, settings),
    extensionsCompanion({ ...parts, openFeedDetail }),
    memberCompanion(member, accounts, appLifecycle),
    (page) => forgetWithHistory(parts, page),
  ];
  // Like the history companion, this one hands back what its installing returns rather than
  // dropping it, and so does the next.
  if (armor) companions.push(({ tabs }) => tabs.onLastIncognitoClosed.install(() => armor.forgetIncognito()));
  if (sniffer) companions.push(({ tabs }) => sniffer.bindTabs(tabs));
  return companions;
}
