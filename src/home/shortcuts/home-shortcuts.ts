import { isInternalPageEnabled, parseInternalPageUrl } from "../../addresses/internal-addresses.ts";
import { canonicalInternalPageId } from "../../addresses/internal-pages.ts";
import type { BrandPack } from "../../brand/brand-pack.ts";
import { nameForLocale } from "../../brand/search-engine.ts";
import type { AppDatabase } from "../../data/app-database.ts";
import type { SpeedDialSite } from "../../data/speed-dial-site.ts";
import { siteNameOf } from "../../formats/web-addresses.ts";
import type { SettingsTable } from "../../settings/settings-table.ts";
import { StoredValue } from "../../settings/stored-value.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import { HomeEntry, HomeEntryEdits, parseSpeedDialCustomisation } from "./home-entry.ts";

/** Sites that are only often visited fill up two rows, together with the place where one is added. */
const FILLED_PLACES = 9;
/** More would push everything else off the screen. */
export const MAX_ENTRIES = 24;
const MAX_REMOVED = 6;

/** Where the home page leads: pages of the app, the brand's sites and the person's own. */
export class HomeShortcuts extends ChangeNotifier {
  readonly #database: Pick<AppDatabase, "watchTableChanges" | "removeSpeedDialSite">;
  #sites: readonly SpeedDialSite[] = [];
  readonly #edits = new StoredValue({
    key: "home_entry_edits",
    empty: HomeEntryEdits.none,
    read: (text) => parseSpeedDialCustomisation(JSON.parse(text)),
    write: (edits) => JSON.stringify(edits.toJson()),
    join: (kept) => kept,
  });
  /** Lowered by each removed site, so that no other site jumps into its place at once. */
  #filledPlaces = FILLED_PLACES;
  /** The entries that were removed last, without the brand's: `edits` has those. */
  #removed: readonly HomeEntry[] = [];

  constructor(database: Pick<AppDatabase, "watchTableChanges" | "removeSpeedDialSite">) {
    super();
    this.#database = database;
    this.onDispose(this.#edits.subscribe(() => this.notify()));
  }

  get edits(): HomeEntryEdits {
    return this.#edits.value;
  }

  /** Comes before the first page: nothing on it moves when its shortcuts are there from the beginning. */
  async load(table: SettingsTable): Promise<void> {
    const [sites] = await Promise.all([this.#database.watchTableChanges().first(), this.#edits.load(table)]);
    this.#sites = sites;
    this.notify();
  }

  /** Follows the sites while somebody looks at them, until the returned function is called. */
  watchSites(): () => void {
    return this.#database.watchTableChanges().listen((sites) => {
      this.#sites = sites;
      this.notify();
    });
  }

  /** What the home page shows, in a language and on a kind of device. In incognito often visited sites are left out. */
  entries(brand: BrandPack, locale: string, device: "desktop" | "mobile", incognito = false): readonly HomeEntry[] {
    const fixed = [...brandEntries(brand, locale, device), ...this.#sites.filter(({ pinned }) => pinned).map(entryOf)];
    const known = new Set([...fixed, ...this.edits.added].map(({ target }) => siteNameOf(target)));
    const frequent = this.#sites.filter(({ pinned, url }) => !pinned && !known.has(siteNameOf(url))).map(entryOf);
    const wanted = this.edits.apply(fixed).length;
    const places = incognito ? 0 : Math.max(this.#filledPlaces - wanted, 0);
    return this.edits.apply([...fixed, ...frequent.slice(0, places)]);
  }

  /** What can come back: the brand's entries at any time, others until the app is started again. */
  removedEntries(
    brand: BrandPack,
    locale: string,
    device: "desktop" | "mobile",
    incognito = false,
  ): readonly HomeEntry[] {
    const builtIn = brandEntries(brand, locale, device).filter(({ id }) => this.edits.removed.has(id));
    return [...builtIn, ...this.#removed.filter(({ origin }) => !incognito || origin !== "frequent")];
  }

  add(title: string, target: string): Promise<void> {
    const ids = new Set(this.edits.added.map(({ id }) => id));
    let number = ids.size + 1;
    while (ids.has(`user:${number}`)) number++;
    const entry = new HomeEntry({ id: `user:${number}`, title, target, origin: "user" });
    return this.#change({ added: [...this.edits.added, entry] });
  }

  rename(entry: HomeEntry, title: string): Promise<void> {
    const renames = new Map(this.edits.renames).set(entry.id, title);
    return this.#change({ renames, added: this.#keep(entry) });
  }

  /** Gives those that can be seen their new order. All others of the entries stay where they are. */
  arrange(entries: readonly HomeEntry[], shown: readonly HomeEntry[], moved: HomeEntry): Promise<void> {
    const ids = shown.map(({ id }) => id);
    const [isShown, next] = [new Set(ids), ids.values()];
    const before = new Set([...this.edits.order, ...entries.map(({ id }) => id)]);
    const order = [...before].map((id) => (isShown.has(id) ? next.next().value! : id));
    return this.#change({ order, added: this.#keep(moved) });
  }

  async remove(entry: HomeEntry): Promise<void> {
    const { removed, order, added, renames } = this.edits;
    if (entry.origin === "brand") return this.#change({ removed: new Set([...removed, entry.id]) });
    const sites = this.#sites;
    const pinned = entry.origin === "pinned";
    this.#removed = [entry, ...this.#removed].slice(0, MAX_REMOVED);
    // A place of the person's own would come back as a site that is often visited.
    this.#sites = sites.filter((site) =>
      site.pinned ? !pinned || site.url !== entry.target : siteNameOf(site.url) !== siteNameOf(entry.target),
    );
    this.#filledPlaces--;
    try {
      await Promise.all([
        this.#change({
          order: order.filter((id) => id !== entry.id),
          added: added.filter(({ id }) => id !== entry.id),
          renames: new Map([...renames].filter(([id]) => id !== entry.id)),
        }),
        this.#database.removeSpeedDialSite(entry.target, { pinned }),
      ]);
    } catch (error) {
      this.#removed = this.#removed.filter((other) => other !== entry);
      this.#filledPlaces++;
      this.#sites = sites;
      this.notify();
      throw error;
    }
  }

  /** Brings back what was removed, behind the others. */
  async restore(entry: HomeEntry): Promise<void> {
    if (entry.origin === "brand") {
      const { removed, order, added } = this.edits;
      const others = new Set([...order, ...added.map(({ id }) => id)].filter((id) => id !== entry.id));
      return this.#change({
        removed: new Set([...removed].filter((id) => id !== entry.id)),
        order: [...others, entry.id],
      });
    }
    const before = this.#removed;
    this.#filledPlaces++;
    this.#removed = before.filter((other) => other !== entry);
    try {
      await this.add(entry.title, entry.target);
    } catch (error) {
      this.#filledPlaces--;
      this.#removed = before;
      this.notify();
      throw error;
    }
  }

  /** With the history goes the order of sites that were only visited, and what was taken off the page. */
  async forgetVisited(): Promise<void> {
    this.#removed = [];
    const { order, added } = this.edits;
    const kept = new Set(added.map(({ id }) => id));
    await this.#change({ order: order.filter((id) => !id.startsWith("frequent:") || kept.has(id)) });
  }

  /** A site that the person has arranged or named is theirs: it stays, however seldom they go there. */
  #keep(entry: HomeEntry): readonly HomeEntry[] {
    const { added } = this.edits;
    const isKept = entry.origin !== "frequent" || added.some(({ id }) => id === entry.id);
    return isKept ? added : [...added, entry];
  }

  #change(changes: Partial<HomeEntryEdits>): Promise<void> {
    return this.#edits.replace(this.edits.copyWith(changes));
  }
}

/** Leaves out entries that lead to a page of the app which the brand has switched off, or which isn't there yet. */
export function visibleHomeEntries(
  entries: readonly HomeEntry[],
  brand: BrandPack,
  hasPage: (id: string) => boolean = () => true,
): readonly HomeEntry[] {
  return entries.filter(({ target }) => {
    const address = parseInternalPageUrl(target, brand);
    return !address || (hasPage(canonicalInternalPageId(address.pageId)) && !isHiddenInternalTarget(brand, target));
  });
}

export function isHiddenInternalTarget(brand: BrandPack, target: string): boolean {
  const address = parseInternalPageUrl(target, brand);
  if (!address) return false;
  return !isInternalPageEnabled((flag) => brand.isFeatureEnabled(flag), address.pageId, address.subPath);
}

function brandEntries(brand: BrandPack, locale: string, device: "desktop" | "mobile"): readonly HomeEntry[] {
  return brand.shortcuts
    .filter(({ platforms }) => platforms.has(device))
    .map((shortcut) => {
      const { target } = shortcut;
      return new HomeEntry({ id: `brand:${target}`, title: nameForLocale(shortcut, locale), target, origin: "brand" });
    });
}

function entryOf({ url, title, pinned }: SpeedDialSite): HomeEntry {
  const site = siteNameOf(url);
  // Of an often visited site, another page may be the most visited one tomorrow.
  const [id, origin] = pinned ? ([`pinned:${url}`, "pinned"] as const) : ([`frequent:${site}`, "frequent"] as const);
  return new HomeEntry({ id, title: title || site, target: url, origin });
}
