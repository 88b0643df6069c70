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
    const place = await placeInView(suggestions.field, frame, page);
    // Something newer may have come meanwhile.
    if (turn !== this.#turn) return;
    if (!place) {
      if (frame === this.#frame) this.clear();
      return;
    }
    const pixel = 1 / surface.inputScale;
    const field = {
      x: place.x * pixel,
      y: place.y * pixel,
      width: place.width * pixel,
      height: place.height * pixel,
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

type Box = FieldSuggestions["field"];

/**
 * Where a frame's field is seen in the view; null when it isn't. Each frame around it hides what lies outside of its own
 * box: those further in may be as large as their page likes.
 */
async function placeInView(field: Box, frame: PageFrame, { frames }: TabPage): Promise<Box | null> {
  if (frame.parentId === null) return field;
  const parentOf = ({ parentId }: PageFrame) => (parentId === null ? null : frames.get(parentId));
  let place: Box | null = field;
  /** Chromium counts from the outermost frame in the same process. */
  let isCountedFromInner = true;
  try {
    for (let inner = frame; inner.parentId !== null; ) {
      const outer = parentOf(inner);
      if (!outer) return null;
      const owner = await outer.session.send("DOM.getFrameOwner", { frameId: inner.id });
      const { model } = await outer.session.send("DOM.getBoxModel", owner);
      const [x, y, right, , , bottom] = model.content as [number, number, number, number, number, number];
      if (isCountedFromInner) place = { ...place, x: place.x + x, y: place.y + y };
      place = overlap(place, { x, y, width: right - x, height: bottom - y });
      if (!place) return null;
      isCountedFromInner = parentOf(outer)?.session !== outer.session;
      inner = outer;
    }
  } catch {
    // The frame has just gone.
    return null;
  }
  const seen = frames.top && (await frames.ask(frames.top, "[visualViewport.offsetLeft, visualViewport.offsetTop]"));
  const [left = 0, top = 0] = (seen ?? []) as number[];
  return { ...place, x: place.x - left, y: place.y - top };
}

function overlap(one: Box, other: Box): Box | null {
  const x = Math.max(one.x, other.x);
  const y = Math.max(one.y, other.y);
  const width = Math.min(one.x + one.width, other.x + other.width) - x;
  const height = Math.min(one.y + one.height, other.y + other.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}
