import type { PageFrames } from "./page-frames.node.ts";
import type { PageTab } from "./page-tab.ts";

/** Tells the tab when Chromium shows its page: another page may have called up the window, and the app knows nothing. */
export function followAppearing(frames: PageFrames, tab: Promise<PageTab>): void {
  frames.addAgent("appearing", watchAppearing, async (_, frame) => {
    if (frame.parentId === null) (await tab).pageAppeared();
  });
}

/** Runs in the page. */
function watchAppearing(tell: (text: string) => void) {
  // A window that was put away stays hidden when it is called up, and only gets the focus.
  const isAhead = () => document.visibilityState === "visible" || document.hasFocus();
  const look = () => isAhead() && tell("");
  if (window === top) {
    document.addEventListener("visibilitychange", look);
    addEventListener("focus", (event) => event.target === window && look());
    // The page that was called up may have gone elsewhere at the same moment.
    look();
  }
  return { isAhead };
}
