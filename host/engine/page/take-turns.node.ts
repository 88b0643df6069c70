import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrames } from "./page-frames.node.ts";
import { takeTurns } from "./take-turns.injected.ts";

/** Keeps the page and its workers from keeping Chromium busy: see `takeTurns`. To be called before the page begins. */
export function takeTurnsWithOthers(target: PageTarget, frames: PageFrames): void {
  frames.addAgent("lookAgain", takeTurns, () => {});
  const lookAgain = () => {
    for (const frame of frames.all) {
      // Frames of the same process stand still together.
      if (frames.get(frame.parentId ?? "")?.session !== frame.session) void frames.ask(frame, "lookAgain()");
    }
  };
  target.session.onEnd(target.browser.onBusy(lookAgain));

  target.onWorker((worker, kind) => {
    // Service workers can't wait for Chromium.
    if (kind === "service_worker") return;
    worker.send("Runtime.evaluate", { expression: `"use strict"; (${takeTurns})(); 0` }).catch(() => {});
  });
}
