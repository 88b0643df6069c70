import { CloudError } from "../cloud-error.ts";
import type { JsonFields } from "../json-fields.ts";
import type { CloudServices } from "../subject.node.ts";
import { type Account, Accounts } from "./accounts.node.ts";
import { type Identity, kindOfChannel } from "./addresses.ts";
import { PasswordCheck } from "./passwords.node.ts";
import { VerificationCodes } from "./verification-codes.node.ts";

/** What the routes of accounts share. */
export class AccountServices {
  readonly cloud: CloudServices;
  readonly accounts: Accounts;
  readonly passwords: PasswordCheck;
  readonly codes: VerificationCodes;

  constructor(cloud: CloudServices) {
    this.cloud = cloud;
    this.accounts = new Accounts(cloud.database, cloud.now);
    this.passwords = new PasswordCheck(cloud.database, cloud.now);
    this.codes = new VerificationCodes(cloud.now);
  }

  async checkPassword({ id }: Account, password: string): Promise<void> {
    await this.passwords.check(id, () => this.accounts.byId(id).password, password);
  }

  /**
   * Checks that it is really the account's person who asks: by password, or by a code that went to one of the account's
   * own addresses. The answer uses up the code.
   */
  async checkProof(account: Account, proof: JsonFields, purpose: "reauth" | "delete"): Promise<() => void> {
    if (proof.has("password")) {
      await this.checkPassword(account, proof.text("password"));
      return () => {};
    }
    if (!proof.has("code")) throw new CloudError("reauth_required");
    const address = addressOf(account, kindOfChannel(proof));
    if (!address) throw new CloudError("invalid_code");
    return this.codes.check(purpose, address, account.id, proof.text("code").trim());
  }
}

function addressOf(account: Account, kind: Identity["kind"]): Identity | null {
  const value = account[kind];
  return kind === "username" || value === null ? null : { kind, value };
}
