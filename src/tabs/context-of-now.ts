import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserPageLink } from "./browser-page-link.ts";

type Page = Pick<BrowserPageLink, "context" | "tabs" | "task">;

/**
 * A context that is `mounted` only while the person stays where they are now: on this screen and, if that is the
 * browser page, with this document of this tab. For answers that may come too late: the context of the browser page
 * itself is always mounted, and would show them wherever the person is by then.
 */
export function contextOfNow(page: Page, context = page.context): UiContext {
  const { navigator, rootNavigator, route, overlays, tickersEnabled } = context;
  const screen = rootNavigator.routes.at(-1);
  // What tabs do below another screen doesn't concern its person.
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

/** Whether the tab still shows the same page: also when the page changes its own address or loads itself again. */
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
