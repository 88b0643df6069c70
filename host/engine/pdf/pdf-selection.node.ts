import { setTimeout } from "node:timers/promises";
import type { EditCommand, PageSelection } from "../../../src/platform/engine/view/view-messages.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import { askPdfReader, isPdfReader } from "./pdf-reader.node.ts";

/** Chromium may take a finger for a resting one somewhat later than the app, and selects the word then. */
const SELECTED_MS = 500;
const LOOK_MS = 50;

/** Tells of the word that Chromium's reader of PDF documents selects itself under a resting finger. */
export class PdfSelection {
  readonly #tell: (selection: PageSelection | null) => void;
  /** The reader with the finger, until the next touch. */
  #reader: PageFrame | null = null;
  #isTold = false;

  constructor(tell: (selection: PageSelection | null) => void) {
    this.#tell = tell;
  }

  /** A finger rests at this place in the view, on a document whose parent is `frame`. */
  async hold(frame: PageFrame | null, place: { x: number; y: number }): Promise<void> {
    if (!isPdfReader(frame)) return;
    this.#reader = frame;
    const end = performance.now() + SELECTED_MS;
    while (!(await askPdfReader(frame, "hasSelection"))) {
      if (performance.now() > end) return;
      await setTimeout(LOOK_MS);
    }
    if (this.#reader !== frame) return;
    this.#isTold = true;
    // The reader doesn't say where the word lies.
    this.#tell({ start: null, end: null, place, hasText: true, editable: false });
  }

  /** The page was touched again. */
  forget(): void {
    this.#reader = null;
    if (this.#isTold) this.#tell(null);
    this.#isTold = false;
  }

  /** This command of the person's was carried out on the selection. */
  edited(command: EditCommand): void {
    if (!this.#reader || command !== "copy") return;
    void askPdfReader(this.#reader, "unselect");
    this.forget();
  }
}
