import type { AccountUser } from "../../account/account-user.ts";
import type { Member } from "../../member/start-member.ts";
import type { ValueListenable } from "../../toolkit/change-notifier.ts";
import { debugPrint, errorName } from "../../toolkit/error-reporter.ts";

/**
 * Follows whether the signed-in member is entitled to see no ads. Until the server has said so, they see them. It is
 * asked when somebody signs in, and again when they have exchanged points, perhaps for exactly that.
 */
export class AdFreeCheck {
  readonly #currentUser: ValueListenable<AccountUser | null>;
  readonly #benefits: Member["benefits"];
  #userId: bigint | null = null;
  #isAdFree = false;
  #run = 0;

  constructor(
    currentUser: ValueListenable<AccountUser | null>,
    { benefits, entitlementChanges }: Pick<Member, "benefits" | "entitlementChanges">,
  ) {
    this.#currentUser = currentUser;
    this.#benefits = benefits;
    currentUser.subscribe(() => this.#follow());
    entitlementChanges.listen(() => void this.#fetch());
    this.#follow();
  }

  get isAdFree(): boolean {
    return this.#isAdFree;
  }

  #follow(): void {
    const id = this.#currentUser.value?.id ?? null;
    if (id === this.#userId) return;
    this.#userId = id;
    this.#isAdFree = false;
    void this.#fetch();
  }

  async #fetch(): Promise<void> {
    const run = ++this.#run;
    if (this.#userId === null) return;
    try {
      const entitlements = await this.#benefits.entitlements();
      if (run === this.#run) this.#isAdFree = entitlements.flag("no_ads");
    } catch (error) {
      debugPrint(`member ad-free: ${errorName(error)}`);
    }
  }
}
