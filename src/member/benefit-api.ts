import type { BackendClient } from "../backend/backend-client.ts";
import { expectObject, type JsonMembers, membersOf } from "../backend/reply.ts";

/** What the signed-in member is entitled to. */
export class BenefitApi {
  readonly #client: BackendClient;

  constructor(client: BackendClient) {
    this.#client = client;
  }

  async entitlements(): Promise<Entitlements> {
    return new Entitlements(expectObject(await this.#client.get("/api/v1/benefit/entitlements")));
  }
}

export class Entitlements {
  /** Of two values for one key the first counts. */
  readonly #values = new Map<string, unknown>();

  constructor({ effective }: JsonMembers) {
    for (const entry of Array.isArray(effective) ? effective : []) {
      const { entitlement_key: key, value } = membersOf(entry) ?? {};
      if (typeof key === "string" && !this.#values.has(key)) this.#values.set(key, value);
    }
  }

  /** "no_ads" and the like: a number counts as true unless it is 0. */
  flag(key: string): boolean {
    const value = this.#values.get(key);
    return ["boolean", "bigint", "number"].includes(typeof value) && Boolean(value);
  }
}
