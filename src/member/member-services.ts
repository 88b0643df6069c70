import type { AccountProfileApi } from "../account/account-profile-api.ts";
import type { BenefitApi } from "./benefit-api.ts";
import type { MemberApi } from "./member-api.ts";

/** Whom the member's own pages ask. */
export interface MemberServices {
  readonly profile: AccountProfileApi;
  readonly member: MemberApi;
  readonly benefits: BenefitApi;
  /** By what the account knows this device. */
  deviceId(): Promise<string>;
}
