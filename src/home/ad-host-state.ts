import type { PlacementItem, PlacementSlot } from "../feed/ads/placement.ts";
import type { PlacementManager } from "../feed/ads/placement-manager.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { onNextFrame } from "../toolkit/frame-ticker.ts";

type SlotLists = ReadonlyMap<PlacementSlot, readonly PlacementItem[]>;

/** The placements that the home page asks for, with the number of ads for each. */
const slotsToLoad: readonly (readonly [slot: PlacementSlot, count: number])[] = [
  ["newtab.sites", 2],
  ["home.feed", 1],
  ["home.banner", 1],
];

const none: readonly PlacementItem[] = [];

/**
 * The ads that the next home page begins with.
 *
 * They are there before the page: one that came later would move what somebody is about to tap.
 */
export class HomeAds {
  readonly manager: PlacementManager;
  #lists: SlotLists = new Map();

  constructor(manager: PlacementManager) {
    this.manager = manager;
    const { config } = manager;
    const release = config.subscribe(() => {
      release();
      void this.load();
    });
  }

  /** The loaded ads that may still be shown. */
  get lists(): SlotLists {
    const { manager } = this;
    return new Map([...this.#lists].map(([slot, items]) => [slot, manager.stillAllowed(slot, items)]));
  }

  async load(): Promise<SlotLists> {
    const lists = await Promise.all(slotsToLoad.map(([slot, count]) => this.manager.load(slot, count)));
    this.#lists = new Map(lists.map((items, i) => [slotsToLoad[i]![0], items]));
    return this.#lists;
  }
}

/** The ads of one page: each is reported once, and a closed one is gone at once. */
export class AdHostState extends ChangeNotifier {
  readonly #ads: HomeAds;
  readonly #openPage: (url: string) => unknown;
  readonly #reported = new Set<string>();
  #lists: SlotLists;

  constructor(ads: HomeAds, openPage: (url: string) => unknown) {
    super();
    this.#ads = ads;
    this.#openPage = openPage;
    this.#lists = ads.lists;
  }

  /**
   * Loads the ads for the next page. This page takes them only where it has none yet, and among the shortcuts only
   * while `mayMove` answers yes.
   */
  async loadPlacements(mayMove: () => boolean): Promise<void> {
    const loaded = await this.#ads.load();
    if (this.disposed) return;
    const canMove = mayMove();
    const isWanted = (slot: PlacementSlot) => this.itemsFor(slot).length === 0 && (canMove || slot !== "newtab.sites");
    const fresh = [...loaded].filter(([slot, items]) => items.length > 0 && isWanted(slot));
    if (fresh.length === 0) return;
    this.#lists = new Map([...this.#lists, ...fresh]);
    this.notify();
  }

  /** The same list until something has changed. */
  itemsFor(slot: PlacementSlot): readonly PlacementItem[] {
    return this.#lists.get(slot) ?? none;
  }

  /** To be called for each ad that is drawn: it counts as shown with the next frame. */
  scheduleImpression(item: PlacementItem): void {
    const key = `${item.slot}|${item.id}`;
    if (this.#reported.has(key)) return;
    onNextFrame(() => {
      if (this.disposed || this.#reported.has(key)) return;
      this.#reported.add(key);
      this.#ads.manager.reportShown(item);
    });
  }

  closeAd(item: PlacementItem): void {
    this.#ads.manager.closeSlot(item);
    this.#lists = new Map([...this.#lists].map(([slot, items]) => [slot, items.filter(({ id }) => id !== item.id)]));
    this.notify();
  }

  clickAd(item: PlacementItem): unknown {
    this.#ads.manager.reportClick(item);
    const { actionKind, actionTarget } = item;
    return actionKind === "url" && isHttpUrlWithHost(actionTarget) ? this.#openPage(actionTarget!) : undefined;
  }
}
