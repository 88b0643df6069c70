import { trackWebPageEvent } from "../reporting/brand-events.ts";
import { argumentOf, PageBridge, type PageCall } from "../tabs/page-bridge.ts";
import type { Clock } from "../toolkit/clock.ts";

/** The bridge by which pages of the app's own report their use. */
export function openReportBridge(clock: Clock): PageBridge {
  return new PageBridge("hostAnalytics", { clock, longest: { bytes: 16_384 }, methods: { report: { perSecond: 20 } } });
}

/** Reports what a page says of its use; false when it may not, or when that isn't well formed. */
export function handleBridgeReport(bridge: PageBridge, call: PageCall): boolean {
  return bridge.takes(call) && !bridge.isTooSoon(call) && trackWebPageEvent(argumentOf(call));
}
