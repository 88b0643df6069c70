import { contextKey, type Navigator, type RouteSpec, type UiContext } from "../../toolkit/ui-context.ts";

/** Where the pages that a list opens are shown beside it; null where they cover it. */
export const DetailPaneKey = contextKey<Navigator | null>("detail pane", () => null);

/**
 * Opens a page of the app, the one way for every screen. Opened from the list of an `NTwoPaneLayout` it takes
 * the place of the page beside it.
 */
export function pushPage<R = void>(context: UiContext, page: RouteSpec<R>): Promise<R | undefined> {
  const detail = context.read(DetailPaneKey);
  if (detail) return detail.pushAndRemoveUntil(page, (route) => route.isFirst);
  return context.navigator.push(page);
}
