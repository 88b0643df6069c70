import type { FeedItem } from "../../feed/feed-item.ts";

/** How a title looks in the feed: its poster, a wide picture, or a headline. */
export type CardForm = "poster" | "clip" | "article";

export interface FeedRow {
  readonly form: CardForm;
  readonly items: readonly FeedItem[];
}

export type Columns = Readonly<Record<CardForm, number>>;

/** How many stand side by side. The larger the texts are, the fewer. */
export function columnsFor(width: number, textScale: number): Columns {
  const room = width / textScale;
  if (room < 220) return { poster: 2, clip: 1, article: 1 };
  if (room < 600) return { poster: 3, clip: 2, article: 1 };
  if (room < 840) return { poster: 5, clip: 3, article: 2 };
  return { poster: 6, clip: 4, article: 2 };
}

export function formOf({ kind }: FeedItem): CardForm {
  if (kind === "short" || kind === "video") return "clip";
  return kind === "article" ? "article" : "poster";
}

/**
 * Places titles in rows of one form each. Within a form they keep their order, and a row is placed when it is full, so
 * that more titles never move those that are there. `complete` tells that no more will come: then the others are
 * placed, too.
 */
export function arrangeRows(items: readonly FeedItem[], columns: Columns, complete: boolean): readonly FeedRow[] {
  const rows: FeedRow[] = [];
  const waiting: Record<CardForm, FeedItem[]> = { poster: [], clip: [], article: [] };
  const place = (form: CardForm) => {
    if (waiting[form].length > 0) rows.push({ form, items: waiting[form] });
    waiting[form] = [];
  };
  for (const item of items) {
    const form = formOf(item);
    waiting[form].push(item);
    if (waiting[form].length === columns[form]) place(form);
  }
  if (complete) for (const form of ["poster", "clip", "article"] as const) place(form);
  return rows;
}

/** Something that stands between the titles, as wide as their list. */
export interface InsertedRow {
  readonly key: string;
  /** How many rows of titles come before it, if it is there in time. */
  readonly afterRows: number;
}

/**
 * Where inserted rows stand: each keeps its place, and a new one takes one that nobody has seen yet. `seen` rows of
 * titles are on the screen or above it.
 */
export function placeInserts(
  inserts: readonly InsertedRow[],
  placed: ReadonlyMap<string, number>,
  seen: number,
): ReadonlyMap<string, number> {
  return new Map(inserts.map(({ key, afterRows }) => [key, placed.get(key) ?? Math.max(afterRows, seen)]));
}

/** Fresh titles below those that somebody is looking at: nothing moves under their finger. */
export function joinBelow(shown: readonly FeedItem[], fresh: readonly FeedItem[]): readonly FeedItem[] {
  const ids = new Set(shown.map(({ id }) => id));
  return [...shown, ...fresh.filter(({ id }) => !ids.has(id))];
}
