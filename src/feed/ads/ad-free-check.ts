import type { AccountManager } from "../../account/account-manager.ts";
import { BenefitApi } from "../../member/benefit-api.ts";
import { debugPrint } from "../../toolkit/error-reporter.ts";

/** Follows whether the signed-in member is entitled to see no ads. Until the server has said so, they see them. */
export class AdFreeCheck {
  readonly #accounts: Pick<AccountManager, "currentUser" | "client">;
  #userId: bigint | null = null;
  #isAdFree = false;

  constructor(accounts: Pick<AccountManager, "currentUser" | "client">) {
    this.#accounts = accounts;
    accounts.currentUser.subscribe(() => this.#follow());
    this.#follow();
  }

  get isAdFree(): boolean {
    return this.#isAdFree;
  }

  #follow(): void {
    const id = this.#accounts.currentUser.value?.id ?? null;
    if (id === this.#userId) return;
    this.#userId = id;
    this.#isAdFree = false;
    if (id !== null) void this.#fetch(id);
  }

  async #fetch(id: bigint): Promise<void> {
    try {
      const entitlements = await new BenefitApi(this.#accounts.client).entitlements();
      if (this.#userId === id) this.#isAdFree = entitlements.flag("no_ads");
    } catch (error) {
      debugPrint(`member ad-free: ${error instanceof Error ? error.name : typeof error}`);
    }
  }
}
