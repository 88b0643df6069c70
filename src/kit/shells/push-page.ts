import { contextKey, type Navigator, type RouteSpec, type UiContext } from "../../toolkit/ui-context.ts";

/** The pane beside a list, in which the pages that it opens are shown; null where they cover the list. */
export const DetailPaneKey = contextKey<Navigator | null>("detail pane", () => null);

/**
 * Opens a page of the app: every screen does it with this function. From the list of an `NTwoPaneLayout` the page opens
 * in the pane beside the list, in place of the one that was there.
 */
export function pushPage<R = void>(context: UiContext, page: RouteSpec<R>): Promise<R | undefined> {
  const detail = context.read(DetailPaneKey);
  if (detail) return detail.pushAndRemoveUntil(page, (route) => route.isFirst);
  return context.navigator.push(page);
}
