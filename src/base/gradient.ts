import type { Color } from "./color.ts";

/** A point of a box: (-1, -1) is its top left corner, (0, 0) its middle, (1, 1) its bottom right corner. */
export type Alignment = readonly [x: number, y: number];

/**
 * A gradient between two points of the box that it fills, so its angle follows the box's shape. Beyond the
 * points it continues with its first and last colour.
 */
export interface LinearGradient {
  readonly begin: Alignment;
  readonly end: Alignment;
  readonly colors: readonly Color[];
  /** One position from 0 to 1 for each colour; null spreads them evenly. */
  readonly stops: readonly number[] | null;
  /** The colour of texts on it, where they aren't white. */
  readonly texts?: Color;
}
