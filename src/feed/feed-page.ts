import { listOf, membersOf } from "../formats/json.ts";
import { FeedException } from "./feed-exception.ts";
import { FeedItem } from "./feed-item.ts";

/** A piece of an endless list. */
export interface FeedPage {
  readonly items: readonly FeedItem[];
  /** Asks for the next page; null on the last one. */
  readonly nextCursor: string | null;
}

/** Titles that can't be read are left out. Fails with "bad items" when there is no list of them. */
export function parseFeedPage(reply: Readonly<Record<string, unknown>>): FeedPage {
  if (!Array.isArray(reply.items)) throw new FeedException("bad items");
  return { items: listOf(reply.items, FeedItem.fromJson), nextCursor: cursorOf(reply) };
}

export interface FeedEpisode {
  readonly id: string;
  readonly number: number;
  readonly title: string | null;
  readonly badge: string | null;
}

export interface FeedEpisodePage {
  readonly episodes: readonly FeedEpisode[];
  readonly nextCursor: string | null;
}

/** Reads a reply whose integers are `bigint`s: an episode with the number 1.0 has none. */
export function parseEpisodePage(reply: Readonly<Record<string, unknown>>): FeedEpisodePage {
  const episodes = listOf(reply.items, (element) => {
    const { id, no, title, badge } = membersOf(element) ?? {};
    if (typeof id !== "string" || typeof no !== "bigint") return null;
    return { id, number: Number(no), title: textOrNull(title), badge: textOrNull(badge) };
  });
  return { episodes, nextCursor: cursorOf(reply) };
}

function cursorOf({ next_cursor: cursor }: Readonly<Record<string, unknown>>): string | null {
  return textOrNull(cursor) || null;
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}
