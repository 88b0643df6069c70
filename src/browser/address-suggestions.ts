/*
 * Merges bookmarks and history into one short list for the address field, using a map keyed by URL
 * whose insertion order becomes the order of the list. Only the bookmarks are matched against the
 * text here; history entries are taken as they come.
 */
import type { Bookmark } from "../data/bookmark.ts";
import type { HistoryEntry } from "../data/history-entry.ts";

export const MAX_SUGGESTIONS = 8;
const MAX_BOOKMARKS = 3;

export interface AddressSuggestion {
  readonly kind: "bookmark" | "history";
  readonly title: string;
  readonly url: string;
}

/** What the typed text may mean: the newest bookmarks that contain it, then what the history has found for it. */
export function suggestionsFor(
  typed: string,
  bookmarks: readonly Pick<Bookmark, "title" | "url">[],
  visited: readonly Pick<HistoryEntry, "title" | "url">[],
): AddressSuggestion[] {
  const text = typed.trim().toLowerCase();
  const suggestions = new Map<string, AddressSuggestion>();
  const add = (kind: AddressSuggestion["kind"], { title, url }: { title: string; url: string }) => {
    // The first entry for a URL stays, so a page already added as a bookmark isn't repeated from
    // the history.
    if (!suggestions.has(url)) suggestions.set(url, { kind, title: title || url, url });
  };
  for (const bookmark of bookmarks) {
    if (suggestions.size === MAX_BOOKMARKS) break;
    const { title, url } = bookmark;
    if (title.toLowerCase().includes(text) || url.toLowerCase().includes(text)) add("bookmark", bookmark);
  }
  for (const entry of visited) add("history", entry);
  return [...suggestions.values()].slice(0, MAX_SUGGESTIONS);
}
