import type { PageSurface } from "../view/page-surface.node.ts";
import type { PageFrames } from "./page-frames.node.ts";
import { watchPrinting } from "./watch-printing.injected.ts";

/** Chromium has no printer here and says nothing: the person learns why their ticket isn't printed. */
export function refusePrinting(frames: PageFrames, surface: PageSurface): void {
  frames.addAgent("printing", watchPrinting, () => surface.refuse("printing"));
}
