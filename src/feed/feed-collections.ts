import { parseTypedJson, stringifyJson } from "../formats/json.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { FeedItem } from "./feed-item.ts";
import { readFeedList } from "./feed-values.ts";

export type FeedCollection = "favorite" | "later";

const collections: readonly FeedCollection[] = ["favorite", "later"];

/** The titles that a person has kept: their favourites, and what they want to watch later. The newest come first. */
export class FeedCollections extends ChangeNotifier {
  /** Those of this process. */
  static readonly shared = new FeedCollections();

  #table: SettingsTable | null = null;
  readonly #lists: Record<FeedCollection, readonly FeedItem[]> = { favorite: [], later: [] };

  async load(table: SettingsTable): Promise<void> {
    const stored = await Promise.all(collections.map((name) => table.getSetting(settingOf(name))));
    this.#table = table;
    for (const [i, name] of collections.entries()) {
      // What was kept meanwhile is newer, and not written yet.
      const list = this.#lists[name];
      const items = readItems(stored[i]!).filter(({ id }) => !this.has(name, id));
      if (list.length > 0) this.#save(name, [...list, ...items]);
      else this.#lists[name] = items;
    }
    this.notify();
  }

  /** The same array until it changes. */
  items(name: FeedCollection): readonly FeedItem[] {
    return this.#lists[name];
  }

  has(name: FeedCollection, id: string): boolean {
    return this.#lists[name].some((item) => item.id === id);
  }

  add(name: FeedCollection, item: FeedItem): void {
    if (!this.has(name, item.id)) this.#save(name, [item, ...this.#lists[name]]);
  }

  remove(name: FeedCollection, id: string): void {
    if (this.has(name, id)) {
      this.#save(
        name,
        this.#lists[name].filter((item) => item.id !== id),
      );
    }
  }

  #save(name: FeedCollection, items: readonly FeedItem[]): void {
    this.#lists[name] = items;
    this.notify();
    const text = stringifyJson(items.map((item) => item.toJson()));
    if (this.#table) logFailure(this.#table.setSetting(settingOf(name), text), "collection not stored: ");
  }
}

function settingOf(name: FeedCollection): string {
  return `feed_collection_${name}`;
}

function readItems(text: string | null): readonly FeedItem[] {
  try {
    return readFeedList(parseTypedJson(text ?? "[]"), FeedItem.fromJson);
  } catch {
    return [];
  }
}
