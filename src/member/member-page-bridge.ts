import { parseBirthday } from "../account/age-attestation.ts";
import { AdultAttestException, type AgeGate } from "../account/age-gate.ts";
import { bridgeOriginOf } from "../addresses/bridge-origins.ts";
import { recordMemberEvent } from "../base/member-events.ts";
import { type JsonMembers, membersOf, stringifyJson } from "../formats/json.ts";
import { argumentOf, PageBridge, type PageCall } from "../tabs/page-bridge.ts";
import type { Clock } from "../toolkit/clock.ts";

/** What the pages of each label may do. */
const allowedMethods: Readonly<Record<string, readonly string[]>> = { "ai-search": ["profile", "attestAdult"] };
const allowedEvents: Readonly<Record<string, readonly string[]>> = { "ai-search": ["ai_asked"] };

const methods = { profile: { pauseMs: 1_000 }, attestAdult: { pauseMs: 3_000 }, event: { pauseMs: 3_000 } };

export interface MemberPageCall extends PageCall {
  readonly incognito: boolean;
  /** Runs a script in the calling tab. */
  reply(script: string): void;
}

/**
 * Answers the calls of the AI search page. The page may ask whether the person is of age, hand over their word that
 * they are, and tell that they have asked it something. Other calls get no answer.
 */
export class MemberPageBridge {
  readonly gate: PageBridge;
  readonly #ageGate: AgeGate;

  constructor(ageGate: AgeGate, clock: Clock) {
    const labels = Object.keys(allowedMethods);
    this.gate = new PageBridge("hostMember", { clock, labels, longest: { characters: 1024 }, methods });
    this.#ageGate = ageGate;
  }

  /** Whether the call was taken. */
  handle(call: MemberPageCall): boolean {
    const { method, origin, incognito } = call;
    // A page without an origin may neither ask nor tell how old somebody is.
    const label = this.gate.labelOf(origin);
    if (incognito || origin === null || label === null || !this.gate.takes(call)) return false;
    const request = membersOf(argumentOf(call));
    if (request === null) return false;
    if (method === "event") {
      const { event } = request;
      const isAllowed = typeof event === "string" && allowedEvents[label]?.includes(event);
      if (!isAllowed || this.gate.isTooSoon(call)) return false;
      handleBridgeEvent(event);
      return true;
    }
    const { requestId } = request;
    if (!allowedMethods[label]?.includes(method)) return false;
    if (typeof requestId !== "string" || requestId === "" || requestId.length > 64) return false;
    const answer = (result: JsonMembers) =>
      call.reply(buildHostMemberReplyScript(bridgeOriginOf(origin), stringifyJson({ requestId, ...result })));
    if (this.gate.isTooSoon(call)) answer({ ok: false, error: "rate_limited" });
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
}

/** An unknown event is nothing that a member is rewarded for. */
export function handleBridgeEvent(event: string): void {
  if (event === "ai_asked") recordMemberEvent(event);
}

/**
 * The reply arrives as an event, and only in pages of that origin. The tab may show another page by then, which may
 * have replaced every function of the browser: so the origin is checked without calling one.
 */
export function buildHostMemberReplyScript(origin: string, reply: string): string {
  const event = `new CustomEvent("hostmemberreply",{detail:${JSON.stringify(reply)}})`;
  return `(function(){if(location.origin===${JSON.stringify(origin)})window.dispatchEvent(${event})})()`;
}
