import {
  type ApiException,
  isRefreshTokenRejected,
  NO_REPLY,
  SESSION_CHANGED,
  UNEXPECTED_REPLY,
} from "../backend/api-exception.ts";
import { membersOf } from "../formats/json.ts";

/**
 * Why a call of an activity page fails. `outcome` tells what has become of what it wanted to book: "doubtful" when
 * nobody knows, "settled" when it certainly wasn't booked. Without one, the page's own `retry` decides.
 */
export class BridgeCallError extends Error {
  override readonly name = "BridgeCallError";
  readonly code: string;
  readonly outcome: "doubtful" | "settled" | null;

  constructor(code: string, message: string, outcome: BridgeCallError["outcome"] = null) {
    super(message);
    this.code = code;
    this.outcome = outcome;
  }
}

/** The server's error codes that the activity pages understand. */
const passedCodes: ReadonlySet<string> = new Set([
  "unauthenticated",
  "paused",
  "ended",
  "not_eligible",
  "minor_blocked",
  "insufficient_points",
  "no_attempts",
  "budget_exhausted",
  "risk_blocked",
  "rate_limited",
  "timeout",
  "network",
  "ai_paused",
  "sold_out",
  "demo_unavailable",
  "already_checked_in",
  "already_claimed",
  "price_changed",
  "limit_reached",
  "not_charged",
  "gone",
]);

/** What an activity page hears of a failed call to the server. */
export function bridgeErrorCode(error: ApiException): string {
  const { code, errorCode, httpStatus, message } = error;
  if (code === NO_REPLY) return message === "timeout" ? "timeout" : "network";
  if (httpStatus === 401 || httpStatus === 410 || isRefreshTokenRejected(error)) return "unauthenticated";
  if (errorCode === "unauthorized" || code === SESSION_CHANGED || code === 40103) return "unauthenticated";
  if (httpStatus === 429) return "rate_limited";
  return errorCode !== null && passedCodes.has(errorCode) ? errorCode : "server_error";
}

/** Whether the server may have done what it was asked to, although the call has failed. */
export function outcomeUnknown(error: ApiException): boolean {
  const { code, httpStatus, message } = error;
  const status = httpStatus ?? 0;
  return (
    code === NO_REPLY ||
    code === UNEXPECTED_REPLY ||
    status >= 500 ||
    [408, 425, 499].includes(status) ||
    (code >= 50_000 && code < 60_000) ||
    message === "bad json" ||
    mentionsCode(error, "request_in_progress") ||
    mentionsCode(error, "idempotency_mismatch")
  );
}

/** Looks for a code wherever servers put one. `hasErrorCode` tells whether it is the error's own. */
export function mentionsCode({ errorCode, message, body }: ApiException, code: string): boolean {
  const texts = [message, ...Object.values(membersOf(body) ?? {})].filter((text) => typeof text === "string");
  return errorCode === code || texts.some((text) => text.includes(code));
}
