import type { AccountManager } from "../../account/account-manager.ts";
import type { Member } from "../../member/start-member.ts";
import type { HttpClient } from "../../platform/http.ts";
import type { Clock } from "../../toolkit/clock.ts";
import type { Feed } from "../feed.ts";
import { AdFreeCheck } from "./ad-free-check.ts";
import { partnerAdSources } from "./partner-ads.ts";
import { PlacementConfigService } from "./placement-config.ts";
import { PlacementManager } from "./placement-manager.ts";

let manager: PlacementManager | null = null;

/** The manager of the whole app; null until the app has started. */
export function placementManager(): PlacementManager | null {
  return manager;
}

/** Makes all that ads need, once, when the app starts. `partnerAddress` is that of the brand's partner, or "". */
export function createPlacementManager(options: {
  readonly accounts: AccountManager;
  readonly member: Pick<Member, "benefits" | "entitlementChanges">;
  readonly http: HttpClient;
  readonly clock: Clock;
  readonly partnerAddress: string;
  readonly feed: Feed | null;
}): PlacementManager {
  const { accounts, member, http, clock, partnerAddress, feed } = options;
  const config = new PlacementConfigService(accounts.client, "android", clock);
  const adFree = new AdFreeCheck(accounts.currentUser, member);
  manager = new PlacementManager({
    partnerSources: partnerAdSources(partnerAddress, http, clock),
    config: config.config,
    isAdFree: () => adFree.isAdFree,
    clock,
    feed,
  });
  config.start();
  return manager;
}
