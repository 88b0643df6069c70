/*
 * Merges bookmarks and visited pages into one list of suggestions, keyed by address.
 */
import type { Bookmark } from "./bookmark.ts";
import type { HistoryEntry } from "./history-entry.ts";

export const MAX_SUGGESTIONS = 8;
export const MAX_BOOKMARKS = 3;

export interface AddressSuggestion {
  readonly kind: "bookmark" | "history";
  readonly title: string;
  readonly url: string;
}

/** Bookmarks come first, and no address comes twice. */
export function mergeSuggestions(
  bookmarks: readonly Pick<Bookmark, "title" | "url">[],
  visited: readonly Pick<HistoryEntry, "title" | "url">[],
): AddressSuggestion[] {
  const suggestions = new Map<string, AddressSuggestion>();
  const add = (kind: AddressSuggestion["kind"], { title, url }: { title: string; url: string }) => {
    // The first one added keeps the address, so a visited page never replaces its bookmark.
    if (!suggestions.has(url)) suggestions.set(url, { kind, title: title || url, url });
  };
  for (const bookmark of bookmarks) add("bookmark", bookmark);
  for (const entry of visited) add("history", entry);
  // A map keeps the order of insertion, so the cut takes history entries before it takes
  // bookmarks.
  return [...suggestions.values()].slice(0, MAX_SUGGESTIONS);
}
