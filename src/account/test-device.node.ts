/*
 * Builds an AccountManager from the real client and store on top of a test platform. Two calls
 * with the same cloud act as two devices that meet on one server side.
 */
import { BackendClient } from "../backend/backend-client.ts";
import type { CloudPlace } from "../platform/cloud-place.node.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { systemClock } from "../toolkit/clock.ts";
import { AccountManager, type AccountManagerOptions } from "./account-manager.ts";
import { SecureAccountStore } from "./secure-account-store.ts";

/** The accounts of a device that a test has on its own, with a cloud that it may share with others. */
export function openTestDevice(
  test: { after(release: () => Promise<void>): void },
  cloud: CloudPlace,
  name = "Phone",
  options: Partial<AccountManagerOptions> = {},
): AccountManager {
  const { http, secureStore } = openTestPlatform(test, { http: { cloud } });
  // The literal type keeps "prod" from widening to string.
  const endpoint = { environment: "prod", baseUri: "https://api.nimbrel.example" } as const;
  // The options are spread last, so a test can replace any of these parts.
  return new AccountManager({
    client: new BackendClient({ http, endpoint, clock: systemClock }),
    clock: systemClock,
    store: new SecureAccountStore(secureStore),
    deviceInfo: { name, type: "android" },
    // A fixed answer, so nothing is looked up.
    firstTouchSource: async () => ({ channel: "web", installId: null, traceId: null }),
    clearAccountBookmarks: async () => {},
    ...options,
  });
}
