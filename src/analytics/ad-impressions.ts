import type { EnvelopeIdentity } from "./event-envelope.ts";
import { AdImpressionEvent } from "./event-types.ts";
import type { LibraryEvent } from "./library-event.ts";
import { adIdsOf } from "./validate-event.ts";

const MAX_KNOWN = 10_000;

/** An event without the ads that were reported before, and the ads to remember once it has been taken. */
export interface AdDedupeResult {
  readonly event: LibraryEvent;
  readonly adIds: readonly string[];
  readonly pageKey: string;
}

/** Which ads have been reported on which page: each counts once a visit. */
export class AdImpressionDedupe {
  readonly #identity: EnvelopeIdentity;
  readonly #reported = new Map<string, Set<string>>();
  #count = 0;

  constructor(identity: EnvelopeIdentity) {
    this.#identity = identity;
  }

  /** The event without the ads that were reported before; null when none is left. */
  filterReportedAdIds(event: LibraryEvent): AdDedupeResult | null {
    if (!(event instanceof AdImpressionEvent) || event.ad.adId.trim() === "") return { event, adIds: [], pageKey: "" };
    const { ad } = event;
    const known = this.#reported.get(ad.pageKey);
    const all = adIdsOf(ad.adId);
    const places = all.flatMap((id, place) => (known?.has(id) ? [] : place));
    if (places.length === 0) return null;
    const adIds = places.map((place) => all[place]!);
    if (adIds.length === all.length) return { event, adIds, pageKey: ad.pageKey };
    const creatives = ad.creativeId.split(",").map((id) => id.trim());
    const creativeId = ad.creativeId && places.map((place) => creatives[place] ?? "").join(",");
    const rest = new AdImpressionEvent(this.#identity, { ...ad, adId: adIds.join(","), creativeId });
    return { event: rest, adIds, pageKey: ad.pageKey };
  }

  /** To be called when the event has been taken: one that was dropped has reported nothing. */
  parseReportedAdIds({ adIds, pageKey }: AdDedupeResult): void {
    if (adIds.length === 0) return;
    const known = this.#reported.get(pageKey) ?? new Set();
    this.#reported.set(pageKey, known);
    for (const id of adIds) {
      if (this.#count >= MAX_KNOWN) return;
      if (!known.has(id)) this.#count++;
      known.add(id);
    }
  }

  clearAdDedupeForPage(pageKey: string): void {
    this.#count -= this.#reported.get(pageKey)?.size ?? 0;
    this.#reported.delete(pageKey);
  }

  clearAdDedupe(): void {
    this.#reported.clear();
    this.#count = 0;
  }
}
