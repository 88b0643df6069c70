import { keepNewest } from "../../src/toolkit/keep-newest.ts";
import type { CloudDatabase } from "../cloud-database.node.ts";
import { CloudError } from "../cloud-error.ts";
import type { Entries, Entry } from "./entries.node.ts";

export type SortKey = "time" | "name" | "size";

export interface ListOrder {
  readonly sort: SortKey;
  readonly descending: boolean;
}

/** What an entry's place in a list depends on. */
type Placed = Pick<Entry, "id" | "folder" | "name" | "size" | "added">;

export interface Bucket {
  readonly label: string;
  readonly seek: string;
  readonly start_index: number;
  count: number;
}

/** The lists that were asked for last; one of 100,000 entries takes some 20 MB. */
const LISTS_KEPT = 8;

const collator = new Intl.Collator("zh", { numeric: true });

/**
 * The sorted list of each folder, for people who jump to any place in it.
 *
 * The database can't sort names as people do, so the lists are made here and kept until their folder changes.
 */
export class FolderLists {
  readonly #database: CloudDatabase;
  /** The longest unused first. */
  readonly #lists = new Map<string, { readonly folder: string; readonly entries: readonly Placed[] }>();

  constructor(database: CloudDatabase, entries: Entries) {
    this.#database = database;
    entries.onChange((account, changed) => {
      const folder = `${account}/${changed}`;
      for (const [key, list] of this.#lists) if (list.folder === folder) this.#lists.delete(key);
    });
  }

  /** The ids of a stretch of the list, and the text that leads to what follows it; null at the end. */
  page(
    account: string,
    parent: string,
    order: ListOrder,
    options: { from: string | null; after: boolean; skip: number; limit: number; foldersOnly: boolean },
  ): { ids: string[]; next: string | null } {
    const { from, after, skip, limit, foldersOnly } = options;
    const list = this.#listOf(account, parent, order);
    const end = foldersOnly ? firstFile(list) : list.length;
    const start = skip + (from === null ? 0 : placeOf(list, readPlace(from), compareBy(order), after));
    const page = list.slice(start, Math.min(start + limit, end));
    return { ids: page.map(({ id }) => id), next: start + limit < end ? writePlace(page.at(-1)!) : null };
  }

  /** How the list is made up: its files in stretches with a label. */
  stats(account: string, parent: string, order: ListOrder) {
    const list = this.#listOf(account, parent, order);
    const folders = firstFile(list);
    const buckets: Bucket[] = [];
    let bytes = 0;
    for (let index = folders; index < list.length; index++) {
      const entry = list[index]!;
      bytes += entry.size;
      const label = labels[order.sort](entry);
      const last = buckets.at(-1);
      if (last?.label === label) last.count++;
      else buckets.push({ label, seek: writePlace(entry), start_index: index, count: 1 });
    }
    return { folders, files: list.length - folders, total_bytes: bytes, buckets };
  }

  #listOf(account: string, parent: string, order: ListOrder): readonly Placed[] {
    const folder = `${account}/${parent}`;
    const key = `${folder}/${order.sort}/${order.descending}`;
    const known = this.#lists.get(key)?.entries;
    const entries =
      known ??
      this.#database.all<Placed>`
        SELECT id, folder, name, size, added FROM drive_entries
        WHERE account = ${account} AND parent = ${parent} AND trash IS NULL`.sort(compareBy(order));
    this.#lists.delete(key);
    keepNewest(this.#lists, key, { folder, entries }, LISTS_KEPT);
    return entries;
  }
}

/** Folders come first in every order. */
function compareBy({ sort, descending }: ListOrder): (one: Placed, other: Placed) => number {
  const sign = descending ? -1 : 1;
  const byName = (one: Placed, other: Placed) => collator.compare(one.name, other.name);
  const byValue = {
    time: (one: Placed, other: Placed) => one.added - other.added,
    name: byName,
    size: (one: Placed, other: Placed) => (one.folder ? byName(one, other) : one.size - other.size),
  }[sort];
  return (one, other) =>
    other.folder - one.folder || sign * byValue(one, other) || (one.id < other.id ? -1 : Number(one.id !== other.id));
}

/** The place that an entry has in the list, or would have. With `after`, the place behind it. */
function placeOf(
  list: readonly Placed[],
  place: Placed,
  compare: ReturnType<typeof compareBy>,
  after: boolean,
): number {
  let [low, high] = [0, list.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (compare(list[middle]!, place) < (after ? 1 : 0)) low = middle + 1;
    else high = middle;
  }
  return low;
}

function firstFile(list: readonly Placed[]): number {
  let [low, high] = [0, list.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (list[middle]!.folder) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Writes all that the order depends on, so that the place can be found even when the entry has gone. */
function writePlace({ id, folder, name, size, added }: Placed): string {
  return Buffer.from(JSON.stringify([id, folder, name, size, added])).toString("base64url");
}

function readPlace(text: string): Placed {
  try {
    const [id, folder, name, size, added] = JSON.parse(Buffer.from(text, "base64url").toString()) as unknown[];
    const isValid = typeof id === "string" && typeof name === "string" && (folder === 0 || folder === 1);
    if (isValid && Number.isFinite(size) && Number.isFinite(added)) {
      return { id, folder, name, size: size as number, added: added as number };
    }
  } catch {
    // `writePlace` writes no such text.
  }
  throw new CloudError("bad_request");
}

const sizeClasses = [1024 ** 3, 100 * 1024 ** 2, 10 * 1024 ** 2, 1024 ** 2, 0];

const labels: Readonly<Record<SortKey, (entry: Placed) => string>> = {
  time: ({ added }) => new Date(added).toISOString().slice(0, 7),
  size: ({ size }) => String(sizeClasses.find((bound) => size >= bound) ?? 0),
  name: ({ name }) => {
    const [first = ""] = name.normalize("NFKD");
    if (/[a-z]/i.test(first)) return first.toUpperCase();
    if (/\p{Script=Han}/u.test(first)) return "文";
    return /\p{L}/u.test(first) ? "…" : "#";
  },
};
