import { isReportingSuppressed } from "../../base/reporting-suppression.ts";
import { formatIsoDate } from "../../formats/dates.ts";
import { type BrandEventType, emitBrandEvent } from "../../reporting/brand-events.ts";
import type { ValueListenable } from "../../toolkit/change-notifier.ts";
import { type Clock, within } from "../../toolkit/clock.ts";
import { debugPrint, errorName } from "../../toolkit/error-reporter.ts";
import { keepNewest } from "../../toolkit/keep-newest.ts";
import type { PictureSource } from "../../toolkit/picture-cache.ts";
import type { Feed } from "../feed.ts";
import { FeedImage } from "../feed-item.ts";
import { type PlacementItem, type PlacementSlot, parsePlacementItem } from "./placement.ts";
import { isActiveEntry, type PlacementConfig, type PlacementEntry } from "./placement-config.ts";

const SOURCE_TIMEOUT_MS = 3_000;
const MAX_OWNERS = 500;

export type PlacementEvent = "shown" | "clicked" | "closed";

/** Where ads come from. */
export interface PlacementSource {
  /** At most `count` ads, each in its JSON form. */
  fetch(slot: PlacementSlot, count: number): Promise<readonly unknown[]>;
  report(event: PlacementEvent, item: Readonly<Record<string, unknown>>): unknown;
}

export interface PlacementOptions {
  /** The sources of the brand's partners: this app has no others. */
  readonly partnerSources: readonly PlacementSource[];
  readonly config: ValueListenable<PlacementConfig | null>;
  /** Whether the signed-in member sees no ads. */
  readonly isAdFree: () => boolean;
  readonly clock: Clock;
  /** Gets the pictures of ads like its own; null where there is no feed. */
  readonly feed: Pick<Feed, "picture"> | null;
}

/** Hands out ads for the slots of the app's pages, and keeps to what configuration, member and person allow. */
export class PlacementManager {
  readonly config: ValueListenable<PlacementConfig | null>;
  readonly #options: PlacementOptions;
  readonly #closedSlots = new Set<PlacementSlot>();
  readonly #shownToday = new Map<PlacementSlot, number>();
  /** The day to which `#shownToday` belongs. */
  #day = "";
  /** The source of each ad, which is told when the ad is shown, clicked or closed. */
  readonly #owners = new Map<string, PlacementSource>();

  constructor(options: PlacementOptions) {
    this.#options = options;
    this.config = options.config;
  }

  /** Ads for a slot; none where none are allowed. It never fails. */
  async load(slot: PlacementSlot, count = 1): Promise<readonly PlacementItem[]> {
    const entry = this.#entryOf(slot);
    if (entry === null) return [];
    const wanted = Math.min(count, this.#leftToday(slot, entry));
    const items = new Map<string, PlacementItem>();
    for (const source of entry.source === "brand" ? this.#options.partnerSources : []) {
      if (items.size >= wanted) break;
      for (const json of await this.#ask(source, slot, wanted)) {
        const item = items.size < wanted && !this.#options.isAdFree() ? parsePlacementItem(slot, json) : null;
        if (!item || items.has(item.id)) continue;
        items.set(item.id, item);
        this.#remember(item, source);
      }
    }
    // Much may have changed while the sources were asked.
    return this.#entryOf(slot)?.source === entry.source ? [...items.values()] : [];
  }

  /** Of the ads that were handed out earlier for a slot, those that may still be shown. */
  stillAllowed(slot: PlacementSlot, items: readonly PlacementItem[]): readonly PlacementItem[] {
    const entry = this.#entryOf(slot);
    return entry === null || this.#options.isAdFree() ? [] : items.slice(0, Math.max(this.#leftToday(slot, entry), 0));
  }

  /** The ad's picture; null without one. */
  pictureOf({ imageUrl }: PlacementItem): PictureSource | null {
    return this.#options.feed?.picture(FeedImage.fromJson({ url: imageUrl })) ?? null;
  }

  reportShown(item: PlacementItem): void {
    if (isReportingSuppressed()) return;
    this.#rollDay();
    this.#shownToday.set(item.slot, (this.#shownToday.get(item.slot) ?? 0) + 1);
    this.#tell("shown", item);
    emitEvent("adImpression", item);
  }

  reportClick(item: PlacementItem): void {
    if (isReportingSuppressed()) return;
    this.#tell("clicked", item);
    emitEvent("adClick", item);
  }

  /** After a person has closed an ad, its slot stays empty until the app is started again. */
  closeSlot(item: PlacementItem): void {
    this.#closedSlots.add(item.slot);
    this.#tell("closed", item);
  }

  /** Null while the slot has no ads. */
  #entryOf(slot: PlacementSlot): PlacementEntry | null {
    if (isReportingSuppressed() || this.#closedSlots.has(slot)) return null;
    const entry = this.config.value?.placements.get(slot);
    return entry && isActiveEntry(entry) ? entry : null;
  }

  #leftToday(slot: PlacementSlot, { dailyCap }: PlacementEntry): number {
    this.#rollDay();
    return dailyCap === null ? Number.POSITIVE_INFINITY : dailyCap - (this.#shownToday.get(slot) ?? 0);
  }

  async #ask(source: PlacementSource, slot: PlacementSlot, count: number): Promise<readonly unknown[]> {
    try {
      return await within(this.#options.clock, SOURCE_TIMEOUT_MS, source.fetch(slot, count), () => {
        throw new DOMException("", "TimeoutError");
      });
    } catch (error) {
      debugPrint(`placement source failed: ${errorName(error)}`);
      return [];
    }
  }

  #rollDay(): void {
    const day = formatIsoDate(this.#options.clock.now(), "date");
    if (day === this.#day) return;
    this.#day = day;
    this.#shownToday.clear();
  }

  #remember({ slot, id }: PlacementItem, source: PlacementSource): void {
    keepNewest(this.#owners, `${slot}|${id}`, source, MAX_OWNERS);
  }

  #tell(event: PlacementEvent, item: PlacementItem): void {
    const owner = this.#owners.get(`${item.slot}|${item.id}`);
    if (!owner) return;
    const told = Promise.try(() => owner.report(event, item.toJson()));
    told.catch((error: unknown) => debugPrint(`placement source callback failed: ${errorName(error)}`));
  }
}

function emitEvent(type: BrandEventType, { slot, id, title }: PlacementItem): void {
  emitBrandEvent(() => ({ type, element: slot, contentId: id, title }));
}
