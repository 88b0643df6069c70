import type { AccountProfileApi } from "../account/account-profile-api.ts";
import type { BenefitApi } from "./benefit-api.ts";
import type { MemberApi } from "./member-api.ts";

/** The services that the member's own pages use. */
export interface MemberServices {
  readonly profile: AccountProfileApi;
  readonly member: MemberApi;
  readonly benefits: BenefitApi;
  /** The id by which the account knows this device. */
  deviceId(): Promise<string>;
}
