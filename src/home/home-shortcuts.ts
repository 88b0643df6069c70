import { isInternalPageEnabled, parseInternalPageUrl } from "../addresses/internal-addresses.ts";
import { canonicalInternalPageId } from "../addresses/internal-pages.ts";
import type { BrandPack } from "../brand/brand-pack.ts";
import { nameForLocale } from "../brand/search-engine.ts";
import type { AppDatabase } from "../data/app-database.ts";
import type { SpeedDialSite } from "../data/speed-dial-site.ts";
import { hostOrSelf } from "../formats/web-addresses.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { HomeEntry, HomeEntryEdits, parseSpeedDialCustomisation } from "./home-entry.ts";

const SETTING = "home_entry_edits";
/** Sites that are only often visited fill up two rows, together with the place where one is added. */
const FILLED_PLACES = 9;
/** More would push everything else off the screen. */
export const MAX_ENTRIES = 24;
const MAX_REMOVED = 6;

/** Where the home page leads: pages of the app, the brand's sites and the person's own. */
export class HomeShortcuts extends ChangeNotifier {
  readonly #database: Pick<AppDatabase, "setSetting" | "watchTableChanges" | "removeSpeedDialSite">;
  #sites: readonly SpeedDialSite[] = [];
  #edits = HomeEntryEdits.none;
  /** One less for each site that was removed: no other one jumps into its place at once. */
  #filledPlaces = FILLED_PLACES;
  /** The last ones, apart from those of the brand. */
  #removed: readonly HomeEntry[] = [];

  constructor(database: Pick<AppDatabase, "setSetting" | "watchTableChanges" | "removeSpeedDialSite">) {
    super();
    this.#database = database;
  }

  get edits(): HomeEntryEdits {
    return this.#edits;
  }

  /** Comes before the first page: nothing on it moves when its shortcuts are there from the beginning. */
  async load(table: SettingsTable): Promise<void> {
    const [stored, sites] = await Promise.all([table.getSetting(SETTING), this.#database.watchTableChanges().first()]);
    this.#sites = sites;
    try {
      if (stored !== null) this.#edits = parseSpeedDialCustomisation(JSON.parse(stored));
    } catch {
      // As if nothing had been changed.
    }
    this.notify();
  }

  /** Follows the sites while somebody looks at them, until the returned function is called. */
  watchSites(): () => void {
    return this.#database.watchTableChanges().listen((sites) => {
      this.#sites = sites;
      this.notify();
    });
  }

  /** What the home page shows, in a language and on a kind of device. */
  entries(brand: BrandPack, locale: string, device: "desktop" | "mobile"): readonly HomeEntry[] {
    const fixed = [...brandEntries(brand, locale, device), ...this.#sites.filter(({ pinned }) => pinned).map(entryOf)];
    const known = new Set([...fixed, ...this.#edits.added].map(({ target }) => siteOf(target)));
    const frequent = this.#sites.filter(({ pinned, url }) => !pinned && !known.has(siteOf(url))).map(entryOf);
    const wanted = this.#edits.apply(fixed).length;
    return this.#edits.apply([...fixed, ...frequent.slice(0, Math.max(this.#filledPlaces - wanted, 0))]);
  }

  /** What can come back: the brand's entries at any time, others until the app is started again. */
  removedEntries(brand: BrandPack, locale: string, device: "desktop" | "mobile"): readonly HomeEntry[] {
    const builtIn = brandEntries(brand, locale, device).filter(({ id }) => this.#edits.removed.has(id));
    return [...builtIn, ...this.#removed];
  }

  add(title: string, target: string): void {
    const ids = new Set(this.#edits.added.map(({ id }) => id));
    let number = ids.size + 1;
    while (ids.has(`user:${number}`)) number++;
    const entry = new HomeEntry({ id: `user:${number}`, title, target, origin: "user" });
    this.#change({ added: [...this.#edits.added, entry] });
  }

  rename(entry: HomeEntry, title: string): void {
    const renames = new Map(this.#edits.renames).set(entry.id, title);
    this.#change({ renames, added: this.#keep(entry) });
  }

  /** `shown` are all entries in their new order. */
  arrange(shown: readonly HomeEntry[], moved: HomeEntry): void {
    this.#change({ order: shown.map(({ id }) => id), added: this.#keep(moved) });
  }

  remove(entry: HomeEntry): void {
    const { removed, order, added, renames } = this.#edits;
    const isBuiltIn = entry.origin === "brand";
    if (!isBuiltIn) this.#removed = [entry, ...this.#removed].slice(0, MAX_REMOVED);
    this.#change({
      removed: isBuiltIn ? new Set([...removed, entry.id]) : removed,
      order: isBuiltIn ? order : order.filter((id) => id !== entry.id),
      added: added.filter(({ id }) => id !== entry.id),
      renames: isBuiltIn ? renames : new Map([...renames].filter(([id]) => id !== entry.id)),
    });
    if (entry.origin !== "pinned" && entry.origin !== "frequent") return;
    this.#sites = this.#sites.filter(({ url }) => url !== entry.target);
    this.#filledPlaces--;
    this.notify();
    logFailure(this.#database.removeSpeedDialSite(entry.target), "site not removed: ");
  }

  /** Brings back what was removed, behind the others. */
  restore(entry: HomeEntry): void {
    if (entry.origin !== "brand") {
      if (entry.origin !== "user") this.#filledPlaces++;
      this.#removed = this.#removed.filter((other) => other !== entry);
      this.add(entry.title, entry.target);
      return;
    }
    const { removed, order, added } = this.#edits;
    const others = new Set([...order, ...added.map(({ id }) => id)].filter((id) => id !== entry.id));
    this.#change({
      removed: new Set([...removed].filter((id) => id !== entry.id)),
      order: [...others, entry.id],
    });
  }

  /** A site that the person has arranged or named is theirs: it stays, however seldom they go there. */
  #keep(entry: HomeEntry): readonly HomeEntry[] {
    const { added } = this.#edits;
    const isKept = entry.origin !== "frequent" || added.some(({ id }) => id === entry.id);
    return isKept ? added : [...added, entry];
  }

  #change(changes: Partial<HomeEntryEdits>): void {
    this.#edits = this.#edits.copyWith(changes);
    this.notify();
    const text = JSON.stringify(this.#edits.toJson());
    logFailure(this.#database.setSetting(SETTING, text), "shortcuts not stored: ");
  }
}

/** Without those that lead to a page of the app that the brand has switched off, or that isn't there yet. */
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
  const site = siteOf(url);
  // Of an often visited site, another page may be the most visited one tomorrow.
  const [id, origin] = pinned ? ([`pinned:${url}`, "pinned"] as const) : ([`frequent:${site}`, "frequent"] as const);
  return new HomeEntry({ id, title: title || site, target: url, origin });
}

/** "www.example.com" and "example.com" are the same site. */
function siteOf(url: string): string {
  return hostOrSelf(url)
    .toLowerCase()
    .replace(/^www\./, "");
}
