import type { FieldSuggestions } from "../../../src/platform/engine/view/view-messages.ts";
import type { PageFrame } from "../page/page-frames.node.ts";
import type { TabPage } from "../page/tab-page.node.ts";

/** A list that opens later than this after the person's last touch wasn't asked for. */
const TOUCH_MS = 5000;
/** A frame repeats what it suggests. One that is silent for this long has gone. */
const SILENCE_MS = 1000;

/** Shows what the field with the focus suggests at its place in the view. */
export class SuggestionsPlace {
  readonly #show: (suggestions: FieldSuggestions | null) => void;
  #frame: PageFrame | null = null;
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
    this.#frame = null;
    this.#shown = "";
  }

  async follow(suggestions: FieldSuggestions | null, frame: PageFrame, page: TabPage): Promise<void> {
    const { surface } = page;
    if (!suggestions) {
      if (frame === this.#frame) this.clear();
      return;
    }
    if (!this.#frame && performance.now() - surface.touchedAt > TOUCH_MS) return;
    const turn = ++this.#turn;
    const corner = frame.parentId === null ? { x: 0, y: 0 } : await cornerOf(frame, page);
    // Something newer may have come meanwhile.
    if (turn !== this.#turn || !corner) return;
    const pixel = 1 / surface.inputScale;
    const { x, y, width, height } = suggestions.field;
    const field = {
      x: (corner.x + x) * pixel,
      y: (corner.y + y) * pixel,
      width: width * pixel,
      height: height * pixel,
    };
    this.#frame = frame;
    clearTimeout(this.#silence);
    if (frame.parentId !== null) this.#silence = setTimeout(() => this.clear(), SILENCE_MS);
    const placed = { ...suggestions, field };
    if (JSON.stringify(placed) === this.#shown) return;
    this.#shown = JSON.stringify(placed);
    this.#show(placed);
  }
}

/** Where a frame's document lies in what is seen of its page; null when that can't be told any more. */
async function cornerOf(frame: PageFrame, { frames }: TabPage): Promise<{ x: number; y: number } | null> {
  const parentOf = ({ parentId }: PageFrame) => (parentId === null ? null : frames.get(parentId));
  const corner = { x: 0, y: 0 };
  try {
    for (let inner = frame; inner.parentId !== null; ) {
      const outer = parentOf(inner);
      if (!outer) return null;
      const owner = await outer.session.send("DOM.getFrameOwner", { frameId: inner.id });
      const { model } = await outer.session.send("DOM.getBoxModel", owner);
      corner.x += model.content[0]!;
      corner.y += model.content[1]!;
      // Chromium has counted from the outermost frame in the same process.
      inner = outer;
      for (let next = parentOf(inner); next?.session === inner.session; next = parentOf(inner)) inner = next;
    }
  } catch {
    // The frame has just gone.
    return null;
  }
  const seen = frames.top && (await frames.ask(frames.top, "[visualViewport.offsetLeft, visualViewport.offsetTop]"));
  const [left = 0, top = 0] = (seen ?? []) as number[];
  return { x: corner.x - left, y: corner.y - top };
}
