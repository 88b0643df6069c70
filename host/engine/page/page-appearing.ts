import type { PageFrames } from "./page-frames.node.ts";
import type { PageTab } from "./page-tab.ts";
import { watchAppearing } from "./watch-appearing.injected.ts";

/**
 * Tells the tab when Chromium shows its page: another page may have brought its window to the front, and the app knows
 * nothing.
 */
export function followAppearing(frames: PageFrames, tab: Promise<PageTab>): void {
  frames.addAgent("appearing", watchAppearing, async (_, frame) => {
    if (frame.parentId === null) (await tab).pageAppeared();
  });
}
