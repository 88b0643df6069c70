const THUMB_HEIGHT = 48;
const MARK_HEIGHT = 24;

/** How far along its way the thumb stands for an item, from 0 to 1. */
export function thumbPlace(index: number, itemCount: number): number {
  return Math.min(Math.max(index / Math.max(itemCount - 1, 1), 0), 1);
}

/** The item for a place on the track: the middle of the thumb stays under the finger. */
export function itemUnder(y: number, height: number, itemCount: number): number {
  const place = (y - THUMB_HEIGHT / 2) / Math.max(height - THUMB_HEIGHT, 1);
  return Math.round(Math.min(Math.max(place, 0), 1) * Math.max(itemCount - 1, 0));
}

export type ScrollMark = readonly [index: number, label: string];

/** The marks without those that would cover the one before. */
export function shownMarks(marks: readonly ScrollMark[], height: number, itemCount: number): readonly ScrollMark[] {
  let free = 0;
  return marks.filter(([index]) => {
    const top = thumbPlace(index, itemCount) * Math.max(height - THUMB_HEIGHT, 0);
    if (top < free) return false;
    free = top + MARK_HEIGHT;
    return true;
  });
}
