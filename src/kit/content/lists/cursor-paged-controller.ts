import { PagedListController } from "./paged-list-controller.ts";

/** A list that a server gives in pages, each of which names the beginning of the next. */
export function cursorPagedController<T>(
  load: (cursor: string | null) => Promise<{ readonly items: readonly T[]; readonly nextCursor: string | null }>,
): PagedListController<T> {
  const cursors = new Map<number, string | null>();
  let refreshes = 0;
  return new PagedListController(async (page) => {
    if (page === 1) refreshes++;
    const own = refreshes;
    const { items, nextCursor } = await load(page === 1 ? null : (cursors.get(page) ?? null));
    // The cursor of a page that was asked for before a refresh doesn't fit the new list.
    if (own === refreshes) cursors.set(page + 1, nextCursor);
    return { items, hasMore: nextCursor !== null };
  });
}
