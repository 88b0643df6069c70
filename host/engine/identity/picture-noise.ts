/** What was read of a picture, in pixels. */
export interface ReadArea {
  readonly left: number;
  readonly top: number;
  readonly columns: number;
  readonly rows: number;
}

/** A number from 0 to 2^32 that follows from the seed and a place. */
export type Noise = (seed: number, place: number) => number;

/**
 * Makes what changes the pixels that were read: a few of them, by a step that nobody sees.
 *
 * A picture mustn't suffer from it, and everything that reads it must agree. So it hangs on the place in the picture
 * alone; only pixels change that differ from the one before them, never a flat area; and what was changed once, read and
 * written back, doesn't change again.
 *
 * Runs in pages, before their own scripts.
 */
export function openPictureNoise(noise: Noise) {
  const { imul, round } = Math;

  /** `before` gives the column to the left of the area: seldom needed, since most reads begin at the edge. */
  return (
    colors: Uint32Array,
    { left, top, columns, rows }: ReadArea,
    seed: number,
    before: () => ArrayLike<number>,
  ): void => {
    const end = left + columns;
    let edge: ArrayLike<number> | null = null;
    for (let y = 0; y < rows; y++) {
      const row = y * columns - left;
      for (let start = left & ~7; start < end; start += 8) {
        const value = noise(seed, imul(top + y, 65537) + start);
        // Never the first of eight: the pixel before it always stays.
        const x = start + 1 + ((value >>> 24) % 7);
        if (x < left || x >= end) continue;
        const color = colors[row + x]!;
        const alpha = color >>> 24;
        if (alpha === 0) continue;
        if (x === left) edge ??= before();
        if (color === (x === left ? edge![y] : colors[row + x - 1])) continue;
        const shift = (value % 3) * 8;
        const old = (color >>> shift) & 255;
        if (old === 0 || old === 255) continue;
        // Half-clear pixels are kept in fewer steps: it takes one of those.
        const step = (round((old * alpha) / 255) & 254) | ((value >>> 8) & 1);
        if (step <= alpha) colors[row + x] = (color & ~(255 << shift)) | (round((step * 255) / alpha) << shift);
      }
    }
  };
}
