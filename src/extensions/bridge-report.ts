import { encodeUtf8 } from "../formats/utf8.ts";
import { type PageCall, parseBridgeArgument } from "../member/member-page-bridge.ts";
import { trackWebPageEvent, type WebEventRateLimiter } from "../reporting/brand-events.ts";

const MAX_BYTES = 16_384;

/** Reports what a page of the app's own says of its use; false when it may not, or when that isn't well formed. */
export function handleBridgeReport(limiter: WebEventRateLimiter, { method, origin, payload }: PageCall): boolean {
  if (method !== "report" || origin === null || !limiter.origins.has(origin)) return false;
  if (encodeUtf8(payload).length > MAX_BYTES || !limiter.allow(origin)) return false;
  return trackWebPageEvent(parseBridgeArgument(payload));
}
