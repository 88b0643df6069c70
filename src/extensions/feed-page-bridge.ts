import type { FeedItem } from "../feed/feed-item.ts";
import { type HostFeedMode, parseOpenContentRequest } from "../feed/open-content-request.ts";
import { argumentOf, PageBridge, type PageCall } from "../tabs/page-bridge.ts";
import type { Clock } from "../toolkit/clock.ts";

/** Lets the AI search page open titles of the feed: one a second. */
export class FeedPageBridge {
  readonly gate: PageBridge;

  constructor(clock: Clock) {
    const methods = { open: { pauseMs: 1_000 } };
    this.gate = new PageBridge("hostFeed", { clock, labels: ["ai-search"], longest: { characters: 16_384 }, methods });
  }

  /** Whether the call was taken. */
  handleFeedOpen(call: PageCall, open: (item: FeedItem, mode: HostFeedMode) => void): boolean {
    const request = this.gate.takes(call) ? parseOpenContentRequest(argumentOf(call)) : null;
    if (request === null || this.gate.isTooSoon(call)) return false;
    open(request.item, request.mode);
    return true;
  }
}
