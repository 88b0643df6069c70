import { parseBirthday } from "../account/age-attestation.ts";
import { AdultAttestException, type AgeGate } from "../account/age-gate.ts";
import { BridgeOriginRegistry, bridgeOriginOf } from "../addresses/bridge-origins.ts";
import { type JsonMembers, membersOf } from "../backend/reply.ts";
import { recordMemberEvent } from "../base/member-events.ts";
import { stringifyJson } from "../formats/json.ts";
import type { Clock } from "../toolkit/clock.ts";

/** What the pages of each label may do. */
const allowedMethods: Readonly<Record<string, readonly string[]>> = { "ai-search": ["profile", "attestAdult"] };
const allowedEvents: Readonly<Record<string, readonly string[]>> = { "ai-search": ["ai_asked"] };

const MAX_LENGTH = 1024;
/** Between two calls of one origin. */
const pauses: Readonly<Record<string, number>> = { profile: 1_000, attestAdult: 3_000, event: 3_000 };

/** One call, as the page engine hands it over. */
export interface PageCall {
  readonly method: string;
  /** Of the calling page; null when the engine can't tell. */
  readonly origin: string | null;
  readonly payload: string;
}

export interface MemberPageCall extends PageCall {
  readonly incognito: boolean;
  /** Runs a script in the calling tab. */
  reply(script: string): void;
}

/**
 * Answers the calls of the AI search page: whether somebody is of age, and that they are. It may also tell that they have
 * asked something. What it may not do gets no answer.
 */
export class MemberPageBridge {
  /** The pages that may call. */
  readonly origins = new BridgeOriginRegistry(Object.keys(allowedMethods), (origin) => this.#forget(origin));
  readonly #ageGate: AgeGate;
  readonly #clock: Clock;
  /** By origin and method. */
  readonly #lastCallAt = new Map<string, number>();

  constructor(ageGate: AgeGate, clock: Clock) {
    this.#ageGate = ageGate;
    this.#clock = clock;
  }

  /** Whether the call was taken. */
  handle(call: MemberPageCall): boolean {
    const { method, origin, payload, incognito } = call;
    // Nobody without an origin may tell how old somebody is.
    const label = origin === null ? null : this.origins.labelForOrigin(origin);
    if (incognito || origin === null || label === null || payload.length > MAX_LENGTH) return false;
    const request = parseBridgeArgument(payload);
    if (request === null) return false;
    const page = bridgeOriginOf(origin);
    if (method === "event") {
      const { event } = request;
      const isAllowed = typeof event === "string" && allowedEvents[label]?.includes(event);
      if (!isAllowed || this.#isTooSoon(page, method)) return false;
      handleBridgeEvent(event);
      return true;
    }
    const { requestId } = request;
    if (!allowedMethods[label]?.includes(method)) return false;
    if (typeof requestId !== "string" || requestId === "" || requestId.length > 64) return false;
    const answer = (result: JsonMembers) =>
      call.reply(buildHostMemberReplyScript(page, stringifyJson({ requestId, ...result })));
    if (this.#isTooSoon(page, method)) answer({ ok: false, error: "rate_limited" });
    else if (method === "profile") answer({ ok: true, data: this.#ageGate.toBridgeJson() });
    else void this.#attest(request).then(answer);
    return true;
  }

  async #attest({ birthday, version }: JsonMembers): Promise<JsonMembers> {
    const day = parseBirthday(birthday);
    if (day === null || typeof version !== "string") return { ok: false, error: "bad_args" };
    try {
      await this.#ageGate.attest(day, { termsVersion: version });
      return { ok: true, data: this.#ageGate.toBridgeJson() };
    } catch (error) {
      if (!(error instanceof AdultAttestException)) return { ok: false, error: "unavailable" };
      return { ok: false, error: error.kind === "underage" ? "underage" : "bad_args" };
    }
  }

  /** Only calls that come late enough begin a new pause. */
  #isTooSoon(origin: string, method: string): boolean {
    const key = `${origin}|${method}`;
    const now = this.#clock.elapsed();
    const last = this.#lastCallAt.get(key);
    if (last !== undefined && now - last < pauses[method]!) return true;
    this.#lastCallAt.set(key, now);
    return false;
  }

  #forget(origin: string): void {
    for (const key of this.#lastCallAt.keys()) if (key.startsWith(`${origin}|`)) this.#lastCallAt.delete(key);
  }
}

/** An unknown event is nothing that a member is rewarded for. */
export function handleBridgeEvent(event: string): void {
  if (event === "ai_asked") recordMemberEvent(event);
}

/**
 * The reply arrives as an event, and only in pages of that origin. The tab may show another one by then, which may have
 * changed everything that a script can call: no function is asked whether it is the right one.
 */
export function buildHostMemberReplyScript(origin: string, reply: string): string {
  const event = `new CustomEvent("hostmemberreply",{detail:${JSON.stringify(reply)}})`;
  return `(function(){if(location.origin===${JSON.stringify(origin)})window.dispatchEvent(${event})})()`;
}

/** The first argument of a bridge's call; some pages write it as JSON themselves. Null when it isn't an object. */
export function parseBridgeArgument(payload: string): JsonMembers | null {
  try {
    const list: unknown = JSON.parse(payload);
    const first: unknown = Array.isArray(list) ? list[0] : null;
    return membersOf(typeof first === "string" ? JSON.parse(first) : first);
  } catch {
    return null;
  }
}
