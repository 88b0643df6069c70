import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserPageLink } from "./browser-page-link.ts";

/**
 * The browser page's context for as long as its person stays where they are now: on this screen, with this page of this
 * tab. The browser page itself never goes, so its own context says of everything that comes late that it is still wanted.
 */
export function contextOfNow({ context, tabs }: Pick<BrowserPageLink, "context" | "tabs">): UiContext {
  const { navigator, rootNavigator, route, overlays, tickersEnabled } = context;
  const screen = rootNavigator.routes.at(-1);
  const tab = tabs.current;
  // A page that still loads may lead on by itself.
  const isAtRest = tab && !tab.state.value.loading && (tabs.hasPage(tab) || tabs.isShowingNewTabPage(tab));
  const url = isAtRest ? tabs.urlOf(tab) : null;
  return {
    get mounted() {
      if (!context.mounted || rootNavigator.routes.at(-1) !== screen) return false;
      return !tab || (tabs.current === tab && (url === null || tabs.urlOf(tab) === url));
    },
    navigator,
    rootNavigator,
    route,
    overlays,
    tickersEnabled,
    read: (key) => context.read(key),
  };
}
