/** Browsers lay out nothing higher than some 33 million pixels. */
export const highestElement = 16_000_000;
/** A movement of more pixels than this comes from the scroll bar or from a key such as End: no fling is so fast. */
const JUMP = 10_000;

/**
 * Lets lists of any length scroll, pixel by pixel, in an element that isn't too high for the browser.
 *
 * `shift` is how far the content lies above the place where the element has it. It stays the same while one
 * scrolls, so the content moves exactly with the finger. At rest `settle` moves both to where their share of the
 * whole belongs, and there is room again in both directions. Near the ends the shift is that of the end.
 */
export class ScrollScale {
  #content = 0;
  #viewport = 0;
  #top = 0;
  #shift = 0;

  /** Takes up a new height of the content or of the part that can be seen. */
  resize(content: number, viewport: number): void {
    this.#content = content;
    this.#viewport = viewport;
  }

  /** The height of the element that scrolls. */
  get height(): number {
    return Math.min(this.#content, highestElement);
  }

  get shift(): number {
    return this.#shift;
  }

  /** How much of the content lies above what can be seen. */
  get offset(): number {
    return Math.min(Math.max(this.#top + this.#shift, 0), this.#lastOffset);
  }

  /** The element has scrolled. */
  follow(top: number): void {
    if (this.height === this.#content) this.#shift = 0;
    else if (Math.abs(top - this.#top) > JUMP) this.#shift = this.#offsetAt(top) - top;
    this.#top = top;
  }

  /** Moves to `offset` in the content. Answers the place to which the element must be scrolled for that. */
  moveTo(offset: number): number {
    const wanted = Math.min(Math.max(offset, 0), this.#lastOffset);
    this.#top = Math.round(this.#topFor(wanted));
    this.#shift = wanted - this.#top;
    return this.#top;
  }

  /** Makes room in both directions, see above. Answers the place to which the element must be scrolled for that. */
  settle(): number {
    return this.moveTo(this.offset);
  }

  get #lastOffset(): number {
    return Math.max(this.#content - this.#viewport, 0);
  }

  #topFor(offset: number): number {
    return alongThreeParts(offset, this.#lastOffset, Math.max(this.height - this.#viewport, 0));
  }

  #offsetAt(top: number): number {
    return alongThreeParts(top, Math.max(this.height - this.#viewport, 0), this.#lastOffset);
  }
}

/** Maps 0 … `from` onto 0 … `to`: without any change near both ends, evenly in between. */
function alongThreeParts(value: number, from: number, to: number): number {
  if (from === to) return value;
  const end = Math.min(from, to) / 4;
  if (value <= end) return value;
  if (value >= from - end) return to - (from - value);
  return end + ((value - end) * (to - 2 * end)) / (from - 2 * end);
}
