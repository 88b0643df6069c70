import type { BrandFeedSnapshotSpec } from "../brand/brand-pack.ts";
import { membersOf, parseTypedJson } from "../formats/json.ts";
import { decodeUtf8 } from "../formats/utf8.ts";
import type { Platform } from "../platform/platform.ts";
import { type FeedCacheEntry, parseFeedCacheEntry } from "./feed-cache-entry.ts";

/** The file types of its pictures, the preferred one first. */
const PICTURE_TYPES = ["jpg", "webp", "png"];

/** A first page of the feed that ships with the brand, pictures included: for the first start, without a network. */
export class BrandFeedSnapshot {
  readonly #assets: Pick<Platform, "readAsset" | "listAssets">;
  readonly #directory: string;
  readonly #languages: readonly string[];
  #document: Promise<ReadonlyMap<string, unknown>> | null = null;
  #pictures: Promise<ReadonlyMap<string, string>> | null = null;

  constructor(assets: Pick<Platform, "readAsset" | "listAssets">, { dir, languages }: BrandFeedSnapshotSpec) {
    this.#assets = assets;
    this.#directory = `brand/${dir}`;
    this.#languages = languages;
  }

  /** The entries by language; none when the file is missing or damaged. */
  load(): Promise<ReadonlyMap<string, unknown>> {
    this.#document ??= this.#read();
    return this.#document;
  }

  async entryFor(language: string): Promise<FeedCacheEntry | null> {
    const document = await this.load();
    for (const candidate of this.languageCandidates(language, [...document.keys()])) {
      const entry = parseFeedCacheEntry(document.get(candidate));
      if (entry) return entry;
    }
    return null;
  }

  /** The language itself, shorter forms of it, then what the brand and the file have first. */
  languageCandidates(language: string, keys: readonly string[]): readonly string[] {
    const parts = language.replaceAll("_", "-").split("-");
    const forms = parts.map((_, dropped) => parts.slice(0, parts.length - dropped).join("-"));
    return [...new Set([...forms, ...this.#languages.slice(0, 1), ...keys.slice(0, 1)])];
  }

  /** The picture that ships under a cache key; null when there is none. */
  async picture(key: string): Promise<Uint8Array | null> {
    const name = (await this.#pictureNames()).get(key);
    const bytes = name === undefined ? null : await this.#assets.readAsset(name);
    return bytes && bytes.length > 0 ? bytes : null;
  }

  async #pictureNames(): Promise<ReadonlyMap<string, string>> {
    this.#pictures ??= this.#listPictures();
    try {
      return await this.#pictures;
    } catch {
      // The next picture has the assets listed again.
      this.#pictures = null;
      return new Map();
    }
  }

  async #listPictures(): Promise<ReadonlyMap<string, string>> {
    const names = new Map<string, string>();
    const assets = await this.#assets.listAssets();
    for (const type of PICTURE_TYPES) {
      for (const name of assets) {
        const [, key] = /^([^/.]+)\.(\w+)$/.exec(this.#pictureName(name) ?? "") ?? [];
        if (key !== undefined && name.endsWith(`.${type}`) && !names.has(key)) names.set(key, name);
      }
    }
    return names;
  }

  #pictureName(asset: string): string | null {
    const folder = `${this.#directory}/images/`;
    return asset.startsWith(folder) ? asset.slice(folder.length) : null;
  }

  async #read(): Promise<ReadonlyMap<string, unknown>> {
    try {
      const bytes = await this.#assets.readAsset(`${this.#directory}/snapshot.json`);
      const text = bytes && decodeUtf8(bytes);
      return new Map(Object.entries(membersOf(parseTypedJson(text ?? "{}")) ?? {}));
    } catch {
      return new Map();
    }
  }
}
