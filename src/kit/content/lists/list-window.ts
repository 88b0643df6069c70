import { ChangeNotifier } from "../../../toolkit/change-notifier.ts";
import { type Clock, systemClock, type Timer } from "../../../toolkit/clock.ts";
import type { DriveFileList } from "./drive-file-list.ts";
import { ScrollScale } from "./scroll-scale.ts";

/** How long the list must stand still before what it shows is read. */
const REST_MS = 120;
/** Where the items of a list with rows of one height stand. All lengths are in pixels. */
export interface ListLayout {
  readonly count: number;
  readonly columns: number;
  /** From the top of a row to the top of the next one. */
  readonly rowExtent: number;
  readonly headerHeight: number;
  readonly paddingTop: number;
  readonly paddingBottom: number;
  /** How much of the list can be seen at once. */
  readonly viewport: number;
}

/** The rows that are in the document. Their places are `shift` less than those in the list. */
export interface DrawnRows {
  readonly first: number;
  readonly last: number;
  readonly shift: number;
}

/**
 * Keeps a long list and the element that scrolls it in step: which rows are drawn, which items the list must
 * have, and what stays in place when something above changes.
 */
export class ListWindow<T> extends ChangeNotifier {
  readonly #clock: Clock;
  readonly #scale = new ScrollScale();
  #source: DriveFileList<T> | null = null;
  #element: { scrollTop: number } | null = null;
  #layout: ListLayout | null = null;
  #drawn: DrawnRows = { first: 0, last: -1, shift: 0 };
  /**
   * The item that a jump was meant to bring to the top: it counts as the first one, even where the list ends too soon.
   */
  #anchor: number | null = null;
  #reported = "";
  #rest: Timer | null = null;

  constructor(clock: Clock = systemClock) {
    super();
    this.#clock = clock;
  }

  /** The same object until it changes. */
  get drawn(): DrawnRows {
    return this.#drawn;
  }

  /** Shows this list from now on, at the place where it was last. */
  attach(source: DriveFileList<T>, element: { scrollTop: number }): () => void {
    this.#source = source;
    this.#element = element;
    this.#layout = null;
    const jump = (index: number) => this.#jumpTo(index);
    source.jumpHook = jump;
    return () => {
      this.#rest?.cancel();
      source.paused = false;
      if (source.jumpHook === jump) source.jumpHook = null;
    };
  }

  /** To be called after each drawing, before it is shown; with null while there are no items. */
  layOut(layout: ListLayout | null): void {
    const source = this.#source!;
    const old = this.#layout;
    this.#layout = layout;
    if (!layout) {
      this.#reported = "";
      return;
    }
    const { offset } = this.#scale;
    this.#scale.resize(contentHeight(layout), layout.viewport);
    const sameRows =
      old?.columns === layout.columns && old.rowExtent === layout.rowExtent && old.paddingTop === layout.paddingTop;
    if (!sameRows) {
      const target = source.pendingJump ?? source.firstVisible.value;
      source.pendingJump = null;
      if (target !== 0) this.#jumpTo(target);
    } else if (layout.headerHeight !== old.headerHeight && offset > old.headerHeight + old.paddingTop) {
      this.#scrollTo(offset + layout.headerHeight - old.headerHeight);
    }
    this.#update();
    // New items in the window are read, unless the person is still scrolling past them.
    if (this.#report() && !source.paused) source.resume();
  }

  /** The element has scrolled. */
  follow(): void {
    if (!this.#layout) return;
    this.#scale.follow(this.#element!.scrollTop);
    this.#report();
    this.#source!.paused = true;
    this.#rest?.cancel();
    this.#rest = this.#clock.after(REST_MS, () => this.#settle());
    this.#update();
  }

  #settle(): void {
    const top = this.#scale.settle();
    if (Math.abs(top - this.#element!.scrollTop) > 1) this.#element!.scrollTop = top;
    this.#update();
    this.#source!.resume();
  }

  #jumpTo(index: number): void {
    if (!this.#layout) {
      this.#source!.pendingJump = index;
      return;
    }
    const { columns, rowExtent } = this.#layout;
    const row = Math.floor(index / columns);
    this.#anchor = index;
    // The first row brings the header along.
    this.#scrollTo(row === 0 ? 0 : above(this.#layout) + row * rowExtent);
    this.#report();
    this.#update();
  }

  #scrollTo(offset: number): void {
    this.#element!.scrollTop = this.#scale.moveTo(offset);
  }

  /** Tells the source which items can be seen. Answers whether they have changed. */
  #report(): boolean {
    const layout = this.#layout!;
    const { count, columns, rowExtent, viewport } = layout;
    const start = this.#scale.offset - above(layout);
    const lastIndex = Math.max(count - 1, 0);
    let first = clamp(Math.floor(start / rowExtent) * columns, 0, lastIndex);
    const last = clamp(Math.ceil((start + viewport) / rowExtent) * columns - 1, first, lastIndex);
    if (this.#anchor !== null && this.#anchor >= first && this.#anchor < first + columns) first = this.#anchor;
    else this.#anchor = null;
    this.#source!.setWindow(first, last);
    const reported = `${first} ${last}`;
    const isNews = reported !== this.#reported;
    this.#reported = reported;
    return isNews;
  }

  #update(): void {
    const layout = this.#layout!;
    const { count, columns, rowExtent, viewport } = layout;
    const start = this.#scale.offset - above(layout);
    const lastRow = Math.ceil(count / columns) - 1;
    // One more screen on each side: the browser scrolls by itself, and shows these rows before it reports the
    // scrolling.
    const first = clamp(Math.floor((start - viewport) / rowExtent), 0, lastRow);
    const last = clamp(Math.ceil((start + 2 * viewport) / rowExtent) - 1, first, lastRow);
    const { shift } = this.#scale;
    const old = this.#drawn;
    if (old.first === first && old.last === last && old.shift === shift) return;
    this.#drawn = { first, last, shift };
    this.notify();
  }
}

/** Where the first row begins. */
export function above({ headerHeight, paddingTop }: ListLayout): number {
  return headerHeight + paddingTop;
}

export function contentHeight(layout: ListLayout): number {
  return above(layout) + Math.ceil(layout.count / layout.columns) * layout.rowExtent + layout.paddingBottom;
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(value, min), max);
}
