import { BridgeOriginRegistry, bridgeOriginOf } from "../addresses/bridge-origins.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { type HostFeedMode, parseOpenContentRequest } from "../feed/open-content-request.ts";
import { type PageCall, parseBridgeArgument } from "../member/member-page-bridge.ts";
import type { Clock } from "../toolkit/clock.ts";

const MAX_LENGTH = 16_384;
const PAUSE_MS = 1_000;

/** Lets the AI search page open titles of the feed: one a second. */
export class FeedPageBridge {
  /** The pages that may call. */
  readonly origins = new BridgeOriginRegistry(["ai-search"], (origin) => this.#lastOpenAt.delete(origin));
  readonly #clock: Clock;
  readonly #lastOpenAt = new Map<string, number>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Whether the call was taken. */
  handleFeedOpen({ method, origin, payload }: PageCall, open: (item: FeedItem, mode: HostFeedMode) => void): boolean {
    if (method !== "open" || payload.length > MAX_LENGTH) return false;
    if (origin === null || this.origins.labelForOrigin(origin) === null) return false;
    const request = parseOpenContentRequest(parseBridgeArgument(payload));
    if (request === null) return false;
    const page = bridgeOriginOf(origin);
    const now = this.#clock.elapsed();
    const last = this.#lastOpenAt.get(page);
    if (last !== undefined && now - last < PAUSE_MS) return false;
    this.#lastOpenAt.set(page, now);
    open(request.item, request.mode);
    return true;
  }
}
