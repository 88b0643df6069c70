import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserPageLink } from "./browser-page-link.ts";

type Page = Pick<BrowserPageLink, "context" | "tabs" | "task">;

/**
 * A context for as long as its person stays where they are now: on this screen and, if that is the browser page, with
 * this document of this tab. The browser page itself never goes, so its own context says of everything that comes late
 * that it is still wanted.
 */
export function contextOfNow(page: Page, context = page.context): UiContext {
  const { navigator, rootNavigator, route, overlays, tickersEnabled } = context;
  const screen = rootNavigator.routes.at(-1);
  // Other screens hide what the tabs do.
  const isStillThere = screen?.isFirst ? watchPage(page) : () => true;
  return {
    get mounted() {
      return context.mounted && rootNavigator.routes.at(-1) === screen && isStillThere();
    },
    navigator,
    rootNavigator,
    route,
    overlays,
    tickersEnabled,
    read: (key) => context.read(key),
  };
}

/** Pages change their own addresses, and load themselves again: neither leads anybody elsewhere. */
function watchPage(page: Page): () => boolean {
  const { tabs, task } = page;
  const tab = tabs.current;
  if (!tab) return () => true;
  const url = tabs.urlOf(tab);
  const isYetToLoad = tab.state.value.url === "" && !tabs.isShowingNewTabPage(tab);
  const loads = tab.loads + (isYetToLoad ? 1 : 0);
  const isSamePage = () => tab.loads <= loads || tabs.urlOf(tab) === url;
  const isBusyElsewhere = () => page.task !== null && page.task !== task;
  return () => tabs.current === tab && isSamePage() && !isBusyElsewhere();
}
