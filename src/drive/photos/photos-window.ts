import { ScrollScale } from "../../kit/content/lists/scroll-scale.ts";
import { ChangeNotifier, ValueNotifier } from "../../toolkit/change-notifier.ts";
import { type Clock, systemClock, type Timer } from "../../toolkit/clock.ts";
import type { PhotoGridLayout } from "./photos-layout.ts";

/** While the grid is scrolled, this is how often its speed is checked: nobody can look at photos that fly past. */
const LOOK_MS = 120;

/** The rows that are in the document. Their places are `shift` less than those in the grid. */
export interface DrawnPhotoRows {
  readonly first: number;
  readonly last: number;
  readonly shift: number;
}

const none: DrawnPhotoRows = { first: 0, last: -1, shift: 0 };

/** Keeps a grid of photos and the element that scrolls it in step. */
export class PhotoGridWindow extends ChangeNotifier {
  /** The first row that can be seen. */
  readonly topRow = new ValueNotifier(0);
  /** The rows that were drawn when somebody could last look at them: not those that one only flies past. */
  readonly seen = new ValueNotifier(none);
  readonly #clock: Clock;
  readonly #scale = new ScrollScale();
  #element: { scrollTop: number } | null = null;
  #layout: PhotoGridLayout | null = null;
  #viewport = 0;
  #drawn = none;
  #nextLook: Timer | null = null;
  #lastLookAt = 0;

  constructor(clock: Clock = systemClock) {
    super();
    this.#clock = clock;
    this.onDispose(() => this.#nextLook?.cancel());
  }

  /** The same object until it changes. */
  get drawn(): DrawnPhotoRows {
    return this.#drawn;
  }

  /** To be called after each drawing, before it is shown. */
  layOut(element: { scrollTop: number }, layout: PhotoGridLayout, viewport: number): void {
    const old = this.#layout;
    if (layout === old && viewport === this.#viewport) return;
    const top = this.topRow.value;
    const before = this.#scale.offset;
    this.#element = element;
    this.#layout = layout;
    this.#viewport = viewport;
    this.#scale.resize(layout.height, viewport);
    if (old && this.#scale.offset > 0) {
      const named = layout.names.indexOf(old.names[old.sectionOfRow(top)]!);
      const section = named < 0 ? Math.min(old.sectionOfRow(top), layout.firstRow.length - 1) : named;
      const index = old.firstIndexOf(top);
      const place = layout.offsetOfRow(index < 0 ? layout.firstRow[section]! : layout.rowOf(section, index));
      // Photos that come above don't push away what one looks at.
      if (old.columns !== layout.columns) this.#scrollTo(place);
      else if (place !== old.offsetOfRow(top)) this.#scrollTo(place + before - old.offsetOfRow(top));
    }
    this.#update();
    this.seen.value = this.#drawn;
  }

  /** Called when the element has scrolled. */
  follow(): void {
    if (!this.#layout) return;
    this.#scale.follow(this.#element!.scrollTop);
    this.#update();
    this.#nextLook ??= this.#clock.after(LOOK_MS, () => this.#lookAgain());
  }

  jumpTo(row: number): void {
    if (!this.#layout) return;
    this.#scrollTo(this.#layout.offsetOfRow(row));
    this.#update();
    this.seen.value = this.#drawn;
  }

  #scrollTo(offset: number): void {
    this.#element!.scrollTop = this.#scale.moveTo(offset);
  }

  #lookAgain(): void {
    this.#nextLook = null;
    const { offset } = this.#scale;
    const way = Math.abs(offset - this.#lastLookAt);
    this.#lastLookAt = offset;
    if (way < this.#viewport) this.seen.value = this.#drawn;
    if (way > 0) {
      this.#nextLook = this.#clock.after(LOOK_MS, () => this.#lookAgain());
      return;
    }
    const top = this.#scale.settle();
    if (Math.abs(top - this.#element!.scrollTop) > 1) this.#element!.scrollTop = top;
    this.#update();
  }

  #update(): void {
    const layout = this.#layout!;
    const { shift, offset } = this.#scale;
    this.topRow.value = layout.rowAtOffset(offset);
    // One more screen on each side: the browser scrolls by itself, and comes there before we hear of it.
    const first = layout.rowAtOffset(Math.max(offset - this.#viewport, 0));
    const last = Math.min(layout.rowAtOffset(offset + 2 * this.#viewport), layout.totalRows - 1);
    const old = this.#drawn;
    if (old.first === first && old.last === last && old.shift === shift) return;
    this.#drawn = { first, last, shift };
    this.notify();
  }
}
