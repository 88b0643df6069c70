import { recordOf } from "../../base/record.ts";
import { listOf, membersOf } from "../../formats/json.ts";

const origins = ["brand", "pinned", "frequent", "user"] as const;

/** Where an entry comes from: the brand, the sites that are pinned or often visited, or the person themselves. */
export type HomeEntryOrigin = (typeof origins)[number];

/** One place to go to from the home page. */
export class HomeEntry extends recordOf<{
  readonly id: string;
  readonly title: string;
  /** An address, "page:" and the id of an internal page, or "page:feed/" and that of a channel. */
  readonly target: string;
  readonly origin: HomeEntryOrigin;
}>() {
  toJson(): unknown {
    const { id, title, target, origin } = this;
    return { id, title, target, origin };
  }
}

export function parseHomeEntry(json: unknown): HomeEntry | null {
  const { id, title, target, origin } = membersOf(json) ?? {};
  if (typeof id !== "string" || id === "" || typeof target !== "string" || target === "") return null;
  if (typeof title !== "string") return null;
  return new HomeEntry({ id, title, target, origin: origins.find((name) => name === origin) ?? "user" });
}

/** What a person has changed about the entries of their home page. */
export class HomeEntryEdits extends recordOf<{
  readonly removed: ReadonlySet<string>;
  readonly order: readonly string[];
  readonly added: readonly HomeEntry[];
  readonly renames: ReadonlyMap<string, string>;
}>() {
  static readonly none = new HomeEntryEdits({ removed: new Set(), order: [], added: [], renames: new Map() });

  copyWith(changes: Partial<HomeEntryEdits>): HomeEntryEdits {
    return new HomeEntryEdits({ ...this, ...changes });
  }

  /** Applies the changes to the entries on offer: which the person wants, in which order and under which names. */
  apply(offered: readonly HomeEntry[]): readonly HomeEntry[] {
    const { removed, order, added, renames } = this;
    const own = new Set(added.map(({ id }) => id));
    const places = new Map(order.map((id, place) => [id, place]));
    const placeOf = ({ id }: HomeEntry) => places.get(id) ?? places.size;
    return [...offered.filter(({ id }) => !own.has(id)), ...added]
      .filter(({ id }) => !removed.has(id))
      .sort((a, b) => placeOf(a) - placeOf(b))
      .map((entry) => new HomeEntry({ ...entry, title: renames.get(entry.id) ?? entry.title }));
  }

  toJson(): unknown {
    const renamed = [...this.renames].sort(([a], [b]) => compare(a, b));
    return {
      removed: [...this.removed].sort(compare),
      order: this.order,
      added: this.added.map((entry) => entry.toJson()),
      ...(renamed.length > 0 && { renamed: Object.fromEntries(renamed) }),
    };
  }
}

/** Takes of each part what can be read. */
export function parseSpeedDialCustomisation(json: unknown): HomeEntryEdits {
  const { removed, order, added, renamed } = membersOf(json) ?? {};
  const names = Object.entries(membersOf(renamed) ?? {}).filter(
    (pair): pair is [string, string] => typeof pair[1] === "string" && pair[1].trim() !== "",
  );
  return new HomeEntryEdits({
    removed: new Set(listOf(removed, readText)),
    order: listOf(order, readText),
    added: listOf(added, parseHomeEntry),
    renames: new Map(names),
  });
}

function readText(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
