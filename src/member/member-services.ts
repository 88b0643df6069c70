import type { AccountManager } from "../account/account-manager.ts";
import { AccountProfileApi } from "../account/account-profile-api.ts";
import { BenefitApi } from "./benefit-api.ts";
import { MemberApi } from "./member-api.ts";

/** Whom the member's own pages ask. */
export interface MemberServices {
  readonly profile: AccountProfileApi;
  readonly member: MemberApi;
  readonly benefits: BenefitApi;
  /** By what the account knows this device. */
  deviceId(): Promise<string>;
}

export function memberServicesOf(accounts: AccountManager): MemberServices {
  const { client } = accounts;
  return {
    profile: new AccountProfileApi(client),
    member: new MemberApi(client),
    benefits: new BenefitApi(client),
    deviceId: () => accounts.ensureSyncDeviceId(),
  };
}
