import { parseIsoDate } from "../formats/dates.ts";
import { listOf, membersOf } from "../formats/json.ts";
import { FeedChannel } from "./feed-channel.ts";
import { FeedItem } from "./feed-item.ts";
import type { FeedPage } from "./feed-page.ts";

/** A first page with which the feed can begin before its service has answered. */
export interface FeedCacheEntry {
  readonly savedAt: number;
  readonly channels: readonly FeedChannel[];
  /** The one whose first page follows. */
  readonly channelId: string;
  readonly page: FeedPage;
}

/** Null when nothing can be shown of it. */
export function parseFeedCacheEntry(json: unknown): FeedCacheEntry | null {
  const fields = membersOf(json);
  const savedAt = parseIsoDate(String(fields?.saved_at));
  if (!fields || savedAt === null) return null;
  const channels = listOf(fields.channels, FeedChannel.fromJson);
  const items = listOf(fields.items, FeedItem.fromJson);
  const { channel: channelId, next_cursor: cursor } = fields;
  if (channels.length === 0 || items.length === 0 || typeof channelId !== "string") return null;
  // Never for adults: whoever opens a new tab may not be alone.
  if (channels.some(({ id, adult }) => id === channelId && adult)) return null;
  const nextCursor = typeof cursor === "string" ? cursor || null : null;
  return { savedAt, channels, channelId, page: { items, nextCursor } };
}
