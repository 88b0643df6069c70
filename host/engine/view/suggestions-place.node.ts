import type { FieldSuggestions } from "../../../src/platform/engine/view/view-messages.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";
import { placeInView } from "./place-in-view.node.ts";

/** A list that opens later than this after the person's last touch wasn't asked for. */
const TOUCH_MS = 5000;
/** A frame repeats what it suggests. One that is silent for this long has gone. */
const SILENCE_MS = 1000;

/** Shows what the field with the focus suggests at its place in the view. */
export class SuggestionsPlace {
  readonly #show: (suggestions: FieldSuggestions | null) => void;
  #frame: PageFrame | null = null;
  /** The document whose list is yet to be placed. */
  #next: PageFrame | null = null;
  #shown = "";
  #turn = 0;
  #silence: ReturnType<typeof setTimeout> | undefined;

  constructor(show: (suggestions: FieldSuggestions | null) => void) {
    this.#show = show;
  }

  /** The document whose field suggests something now. */
  get frame(): PageFrame | null {
    return this.#frame;
  }

  clear(): void {
    this.#turn++;
    clearTimeout(this.#silence);
    if (this.#frame) this.#show(null);
    this.#frame = this.#next = null;
    this.#shown = "";
  }

  async follow(suggestions: FieldSuggestions | null, frame: PageFrame, page: TabPage): Promise<void> {
    if (!suggestions) {
      if (frame === this.#frame || frame === this.#next) this.clear();
      return;
    }
    if (!this.#frame && performance.now() - page.surface.touchedAt > TOUCH_MS) return;
    const turn = ++this.#turn;
    this.#next = frame;
    const field = await placeInView(suggestions.field, frame, page);
    // Something newer may have come meanwhile.
    if (turn !== this.#turn) return;
    if (!field) {
      if (frame === this.#frame) this.clear();
      return;
    }
    this.#frame = frame;
    clearTimeout(this.#silence);
    if (frame.parentId !== null) this.#silence = setTimeout(() => this.clear(), SILENCE_MS);
    const placed = { ...suggestions, field };
    if (JSON.stringify(placed) === this.#shown) return;
    this.#shown = JSON.stringify(placed);
    this.#show(placed);
  }
}
