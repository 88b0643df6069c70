import { PagedListController } from "./paged-list-controller.ts";

/** A list that a server gives in pages, each of which names the beginning of the next. */
export function cursorPagedController<T>(
  load: (cursor: string | null) => Promise<{ readonly items: readonly T[]; readonly nextCursor: string | null }>,
): PagedListController<T> {
  const cursors = new Map<number, string | null>();
  return new PagedListController(async (page) => {
    const { items, nextCursor } = await load(page === 1 ? null : (cursors.get(page) ?? null));
    cursors.set(page + 1, nextCursor);
    return { items, hasMore: nextCursor !== null };
  });
}
