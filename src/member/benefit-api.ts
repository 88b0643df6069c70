/*
 * Reads the entitlements and points of the signed-in member through the client it is given. Each
 * reply passes `expectObject` before its fields are read, and nothing is caught here, so a failed
 * call reaches the caller.
 */
import type { BackendClient } from "../backend/backend-client.ts";
import { expectObject } from "../backend/reply.ts";
import { membersOf } from "../formats/json.ts";
import { Entitlements } from "./entitlements.ts";
import { integerOf } from "./lenient-fields.ts";
import { type MemberPage, type PointsEntry, pageQuery, parseMemberPage, parsePointsEntry } from "./member-records.ts";

/** What the signed-in member is entitled to, and their points. */
export class BenefitApi {
  readonly #client: BackendClient;

  constructor(client: BackendClient) {
    this.#client = client;
  }

  async entitlements(): Promise<Entitlements> {
    return new Entitlements(expectObject(await this.#client.get("/api/v1/benefit/entitlements")));
  }

  /**
   * A missing or malformed balance reads as 0 instead of failing, so 0 doesn't prove that the
   * member has no points. A fraction is cut off.
   */
  async pointsBalance(): Promise<number> {
    const { balance } = expectObject(await this.#client.get("/api/v1/benefit/points"));
    return integerOf(membersOf(balance)?.amount_minor);
  }

  /** The changes of the balance. */
  async pointsEntries(cursor: string | null = null): Promise<MemberPage<PointsEntry>> {
    const reply = await this.#client.get("/api/v1/benefit/points/entries", { query: pageQuery(cursor) });
    return parseMemberPage(expectObject(reply), parsePointsEntry);
  }
}
