const MOST = 4;
/** A name needs at least this width to be readable. */
const NARROWEST = 24;

/** Which parts of a way are shown: its beginning and its end, or less where there is no room for them. */
export function splitCrumbs<T>(
  crumbs: readonly T[],
  width: number,
  { separator, overflow }: { readonly separator: number; readonly overflow: number },
): { readonly head: readonly T[]; readonly hidden: readonly T[]; readonly tail: readonly T[] } {
  const collapses = crumbs.length > MOST;
  const shown = collapses ? 3 : crumbs.length;
  const between = (shown - 1) * separator + (collapses ? separator + overflow : 0);
  if (crumbs.length < 2 || shown * NARROWEST <= width - between) {
    if (!collapses) return { head: [], hidden: [], tail: crumbs };
    return { head: crumbs.slice(0, 1), hidden: crumbs.slice(1, -2), tail: crumbs.slice(-2) };
  }
  const hidden = width < overflow + separator + NARROWEST ? [] : crumbs.slice(0, -1);
  return { head: [], hidden, tail: crumbs.slice(-1) };
}
