/*
 * Runs one live query over bookmarks and one over the history for the typed text, and merges what
 * each has answered so far.
 */
import { useMemo } from "react";
import { type AddressSuggestion, MAX_BOOKMARKS, MAX_SUGGESTIONS, mergeSuggestions } from "./address-suggestions.ts";
import type { AppDatabase } from "./app-database.ts";
import { LiveQuery } from "./live-query.ts";
import { useLiveQuery } from "./use-live-query.tsx";

/**
 * Shared, so its identity is stable. It must answer with an empty list, or `useLiveQuery` would
 * keep showing the previous matches.
 */
const nothing = new LiveQuery<never[]>((onResult) => {
  onResult([]);
  return () => {};
});

/** Pages that a person knows and that match what they type; none while `typed` is null. */
export function useAddressSuggestions(
  database: AppDatabase,
  owner: bigint,
  typed: string | null,
): readonly AddressSuggestion[] {
  const bookmarks = useLiveQuery(
    useMemo(
      () => (typed === null ? nothing : database.searchBookmarks(owner, typed, MAX_BOOKMARKS)),
      [database, owner, typed],
    ),
  );
  const visited = useLiveQuery(
    useMemo(() => (typed === null ? nothing : database.searchHistory(typed, MAX_SUGGESTIONS)), [database, typed]),
  );
  // Either query may answer first; the other counts as empty until then.
  return useMemo(() => mergeSuggestions(bookmarks ?? [], visited ?? []), [bookmarks, visited]);
}
