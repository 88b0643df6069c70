import { type AgeAttestationReply, parseAgeAttestationReply } from "../account/age-attestation.ts";
import type { AgeProfileApi } from "../account/age-gate.ts";
import type { BackendClient } from "../backend/backend-client.ts";
import { expectObject } from "../backend/reply.ts";
import { type JsonMembers, membersOf } from "../formats/json.ts";
import { encodeUriComponent } from "../formats/uri.ts";
import { integerOf, objectsOf } from "./lenient-fields.ts";
import {
  type ClaimResult,
  hubStateOf,
  type InviteInfo,
  type MemberHubState,
  type MemberLevel,
  type MemberMessage,
  type MemberPage,
  pageQuery,
  parseClaimResult,
  parseInviteInfo,
  parseMemberHubState,
  parseMemberLevel,
  parseMemberMessage,
  parseMemberPage,
  parsePublicWelfareItem,
  parseWelfareClaim,
  parseWelfareItem,
  type WelfareClaim,
  type WelfareItem,
} from "./member-records.ts";

const MEMBER = "/api/v1/member";

/** What became of an exchange; it has a claim only when it was made. */
export type ExchangeStatus =
  { readonly status: "pending" | "none" } | { readonly status: "done"; readonly claim: WelfareClaim };

/**
 * The calls of the member endpoints, most of them for whoever is signed in.
 *
 * A `key` belongs to one thing that a person does: however often it arrives, the server books it once.
 */
export class MemberApi implements AgeProfileApi {
  readonly #client: BackendClient;
  readonly #hasAds: boolean;

  constructor(client: BackendClient, { hasAds = true } = {}) {
    this.#client = client;
    this.#hasAds = hasAds;
  }

  async hub(): Promise<MemberHubState> {
    return parseMemberHubState(await this.#get("/hub"));
  }

  async summary(): Promise<MemberLevel> {
    return parseMemberLevel(await this.#get("/summary"));
  }

  async welfare(): Promise<readonly WelfareItem[]> {
    return this.#ofUseHere(objectsOf((await this.#get("/welfare")).items).map(parseWelfareItem));
  }

  async welfareClaims(cursor: string | null = null): Promise<MemberPage<WelfareClaim>> {
    return parseMemberPage(await this.#getPage("/welfare/claims", cursor), parseWelfareClaim);
  }

  /** What can be earned, also for people without an account. */
  async publicHub(): Promise<MemberHubState> {
    const [calendar, tasks] = await Promise.all([this.#getPublic("/checkin"), this.#getPublic("/tasks")]);
    return hubStateOf({}, calendar, tasks);
  }

  async publicWelfare(): Promise<readonly WelfareItem[]> {
    return this.#ofUseHere(objectsOf((await this.#getPublic("/welfare")).items).map(parsePublicWelfareItem));
  }

  /** The server can't know whether this app has ads. Without any, nobody should pay for days without them. */
  #ofUseHere(offers: readonly WelfareItem[]): readonly WelfareItem[] {
    return this.#hasAds ? offers : offers.filter(({ reward }) => reward.kind !== "no_ads");
  }

  /** Any object: it goes to the activity pages as it is. */
  publicRules(): Promise<JsonMembers> {
    return this.#getPublic("/rules");
  }

  checkin(key: string): Promise<ClaimResult> {
    return this.#claim("/checkin", key);
  }

  makeup(day: number, key: string): Promise<ClaimResult> {
    return this.#claim(`/checkin/makeup/${day}`, key);
  }

  async claimTask(taskId: string, key: string): Promise<ClaimResult> {
    return this.#claim(`/tasks/${segmentOf(taskId)}/claim`, key);
  }

  async exchange(itemId: string, key: string, priceVersion: number): Promise<WelfareClaim> {
    const options = { headers: { "Idempotency-Key": key }, body: { price_version: priceVersion } };
    return parseWelfareClaim(expectObject(await this.#client.post(exchangePath(itemId), options)));
  }

  async exchangeStatus(itemId: string, key: string): Promise<ExchangeStatus> {
    const headers = { "Idempotency-Key": key };
    const reply = expectObject(await this.#client.get(exchangePath(itemId), { headers }));
    const { status } = reply;
    if (status === "pending" || status === "none") return { status };
    const claim = membersOf(reply.claim) ?? reply;
    if (status !== "done" || !membersOf(claim.reward)) throw new Error("unexpected exchange status");
    return { status, claim: parseWelfareClaim(claim) };
  }

  /** Tells of something that may count for a task. The same id counts once. */
  async postEvent(event: string, id: string): Promise<void> {
    await this.#client.post(`${MEMBER}/events`, { body: { event, id } });
  }

  async profile(): Promise<AgeAttestationReply> {
    return parseAgeAttestationReply(await this.#get("/profile"));
  }

  async updateBirthday(birthday: string | null): Promise<AgeAttestationReply> {
    return parseAgeAttestationReply(expectObject(await this.#client.put(`${MEMBER}/profile`, { birthday })));
  }

  async attestAge(termsVersion: string): Promise<AgeAttestationReply> {
    return parseAgeAttestationReply(await this.#post("/profile/age-attest", { terms_version: termsVersion }));
  }

  async withdrawAgeAttestation(): Promise<void> {
    await this.#client.delete(`${MEMBER}/profile/age-attest`);
  }

  async unreadCount(): Promise<number> {
    return integerOf((await this.#get("/messages/unread-count")).count);
  }

  async messages(cursor: string | null = null): Promise<MemberPage<MemberMessage>> {
    return parseMemberPage(await this.#getPage("/messages", cursor), parseMemberMessage);
  }

  /** Answers how many messages have changed. */
  async messageAction(
    action: "read" | "delete",
    which: { readonly ids: readonly string[] } | { readonly all: true },
  ): Promise<number> {
    return integerOf((await this.#post(`/messages/${action}`, which)).count);
  }

  async invite(): Promise<InviteInfo> {
    return parseInviteInfo(await this.#get("/invite"));
  }

  /** Says whose invitation somebody has followed. */
  async bindInvite(code: string, deviceId: string): Promise<void> {
    await this.#client.post(`${MEMBER}/invite/bind`, { body: { code, device_id: deviceId } });
  }

  async #get(path: string): Promise<JsonMembers> {
    return expectObject(await this.#client.get(MEMBER + path));
  }

  async #getPage(path: string, cursor: string | null): Promise<JsonMembers> {
    return expectObject(await this.#client.get(MEMBER + path, { query: pageQuery(cursor) }));
  }

  async #getPublic(path: string): Promise<JsonMembers> {
    return expectObject(await this.#client.get(`${MEMBER}/public${path}`, { auth: false }));
  }

  async #post(path: string, body: unknown): Promise<JsonMembers> {
    return expectObject(await this.#client.post(MEMBER + path, { body }));
  }

  async #claim(path: string, key: string): Promise<ClaimResult> {
    const headers = { "Idempotency-Key": key };
    return parseClaimResult(expectObject(await this.#client.post(MEMBER + path, { headers })));
  }
}

function exchangePath(itemId: string): string {
  return `${MEMBER}/welfare/${segmentOf(itemId)}/exchange`;
}

/** An id as one segment of a path. "." and ".." would take a part out of the path, and so make another call. */
function segmentOf(id: string): string {
  if (id === "." || id === "..") throw new RangeError("no id");
  return encodeUriComponent(id);
}
