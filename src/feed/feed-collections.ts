/*
 * Keeps two lists of titles, each in a stored value with its own settings key, and passes on the
 * changes of both as its own. A change replaces the whole array instead of altering it, so callers
 * may compare arrays to notice one. Add skips an id that is already there, and joining two lists
 * takes over only ids that the first one lacks.
 */
import { listOf, parseTypedJson, stringifyJson } from "../formats/json.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { StoredValue } from "../settings/stored-value.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { FeedItem } from "./feed-item.ts";

export type FeedCollection = "favorite" | "later";

/** The titles that a person has kept: their favourites, and what they want to watch later. The newest come first. */
export class FeedCollections extends ChangeNotifier {
  /** The kept titles of the whole app. */
  static readonly shared = new FeedCollections();

  readonly #lists: Readonly<Record<FeedCollection, StoredValue<readonly FeedItem[]>>> = {
    favorite: storedTitles("favorite"),
    later: storedTitles("later"),
  };

  constructor() {
    super();
    // Listeners learn that something changed, but not in which list.
    for (const list of Object.values(this.#lists)) this.onDispose(list.subscribe(() => this.notify()));
  }

  async load(table: SettingsTable): Promise<void> {
    await Promise.all(Object.values(this.#lists).map((list) => list.load(table)));
  }

  /** The same array until it changes. */
  items(name: FeedCollection): readonly FeedItem[] {
    return this.#lists[name].value;
  }

  has(name: FeedCollection, id: string): boolean {
    return this.items(name).some((item) => item.id === id);
  }

  async add(name: FeedCollection, item: FeedItem): Promise<void> {
    // A title kept before stays at its place with its old data; a new one goes to the front.
    if (!this.has(name, item.id)) await this.#lists[name].replace([item, ...this.items(name)]);
  }

  async remove(name: FeedCollection, id: string): Promise<void> {
    if (this.has(name, id)) await this.#lists[name].replace(this.items(name).filter((item) => item.id !== id));
  }
}

function storedTitles(name: FeedCollection): StoredValue<readonly FeedItem[]> {
  return new StoredValue<readonly FeedItem[]>({
    key: `feed_collection_${name}`,
    empty: [],
    read: (text) => listOf(parseTypedJson(text), FeedItem.fromJson),
    write: (items) => stringifyJson(items.map((item) => item.toJson())),
    // Where both have an id, the kept title wins: kept [b] and stored [a, b] give [b, a].
    join: (kept, stored) => [...kept, ...stored.filter(({ id }) => !kept.some((item) => item.id === id))],
  });
}
