import type { BrandImageSet } from "./brand-pack.ts";

/** The picture of a set that fits a box of that many pixels: the smallest that is large enough, else the largest. */
export function bestFitting(images: BrandImageSet, pixels: number): { size: number; bytes: Uint8Array } | null {
  const sizes = [...images.keys()].sort((a, b) => a - b);
  const size = sizes.find((candidate) => candidate >= pixels) ?? sizes.at(-1);
  return size === undefined ? null : { size, bytes: images.get(size)! };
}
