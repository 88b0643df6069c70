import { BrandPack } from "../brand/brand-pack.ts";
import { parseUri } from "../formats/uri.ts";
import { aiSearchOrigins } from "./ai-search-page.ts";
import { extensionOriginOf, isExtensionUrl, isInternalPageUrl, isLocalPageOrigin } from "./page-kinds.ts";

/** A section of the app that can be opened by typing its id into the address bar: "page:history". */
export interface InternalPage {
  readonly id: string;
}

const pageIds = [
  "home",
  "history",
  "bookmarks",
  "downloads",
  "settings",
  "armor",
  "licenses",
  "drive",
  "ai-search",
  "feed",
  "checkin",
  "activity",
  "watching",
  "watch-history",
  "channels",
  "collections",
];
const aliases: Readonly<Record<string, string>> = { newtab: "home" };
const idPattern = /^[a-z][a-z0-9-]*$/;

/** The internal pages that the app knows. Whether the brand has them switched on is for `isInternalPageEnabled`. */
export class InternalPageRegistry {
  static #shared: InternalPageRegistry | null = null;

  /** The registry of this process, made when it is first needed. */
  static get shared(): InternalPageRegistry {
    InternalPageRegistry.#shared ??= new InternalPageRegistry(BrandPack.current);
    return InternalPageRegistry.#shared;
  }

  readonly brand: BrandPack;
  readonly #pages = new Map<string, InternalPage>();

  constructor(brand: BrandPack) {
    this.brand = brand;
    for (const id of [...pageIds, ...Object.keys(aliases)]) this.#register({ id });
  }

  /** Adds the ids of the app's sections, so that they can be opened like pages. */
  addSections(ids: readonly string[]): void {
    for (const id of ids) if (!this.page(id)) this.#register({ id });
  }

  page(id: string): InternalPage | null {
    return this.#pages.get(id) ?? null;
  }

  #register(page: InternalPage): void {
    if (!idPattern.test(page.id)) throw new RangeError(`id ${page.id} must match [a-z][a-z0-9-]*`);
    if (this.#pages.has(page.id)) throw new Error(`internal page id registered twice: ${page.id}`);
    this.#pages.set(page.id, page);
  }
}

export function canonicalInternalPageId(id: string): string {
  return Object.hasOwn(aliases, id) ? aliases[id]! : id;
}

/** The id of the internal page that an address shows; null for pages of the web. */
export function internalPageIdOf(url: string): string | null {
  if (!isInternalPageUrl(url)) return null;
  const key = internalPageKeyOf(url, aiSearchOrigins());
  return key?.startsWith("page:") ? canonicalInternalPageId(key.slice("page:".length)) : null;
}

/**
 * What two addresses of the same page have in common: "page:" and the id of an internal page, or a web address
 * itself. Null for an internal page without an id. `labels` names the extensions that the app brings along.
 */
export function internalPageKeyOf(url: string, labels: ReadonlyMap<string, string>): string | null {
  if (!isInternalPageUrl(url)) return url;
  const id = isExtensionUrl(url) ? labels.get(extensionOriginOf(url) ?? "") : localPageIdOf(url);
  return id ? `page:${id}` : null;
}

/** The id of a page that the app serves itself: the first part of its path. */
export function localPageIdOf(url: string): string | null {
  if (!isLocalPageOrigin(url)) return null;
  const segment = parseUri(url.trim())?.path.split("/").find(Boolean)?.toLowerCase() ?? "";
  return idPattern.test(segment) ? segment : null;
}
