import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "../page/page-frames.node.ts";
import type { PageNavigation } from "../page/page-navigation.node.ts";
import { announceReader } from "./announce-reader.injected.ts";
import { askPdfReader, isPdfReader, READER } from "./pdf-reader.node.ts";

/** Gives a page that is a PDF document its title: Chromium knows none, only its reader does. */
export function followPdfTitle(target: PageTarget, frames: PageFrames, navigation: PageNavigation): void {
  const takeTitle = async (frame: PageFrame) => {
    if (!isPdfReader(frame) || frame.parentId !== target.id) return;
    // At first the reader knows the name in the address, and those in the document and from the server at its end.
    for (const isWhole of [false, true]) {
      const title = await askPdfReader(frame, "title", isWhole);
      if (title && frames.get(frame.id) === frame) navigation.entitle(title);
    }
  };
  frames.addAgent("pdf", announceReader, (_, frame) => void takeTitle(frame), READER);
}
