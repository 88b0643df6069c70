import { type Color, mixColors } from "../../../base/color.ts";
import { currentPalette } from "../../../brand/brand-palette.ts";
import { fnv1a } from "../../../formats/hashes.ts";
import type { PictureSize } from "../../../toolkit/picture-cache.ts";

const STEP = 32;

/**
 * How large a picture must be decoded to cover a box of CSS pixels. The size goes in steps, so that boxes of
 * nearly the same size share one picture in memory. `scale` is for pictures that are drawn enlarged.
 */
export function coverResized(box: PictureSize, pixelRatio: number, scale = 1): PictureSize | undefined {
  const pixels = (length: number) => Math.ceil((length * pixelRatio * scale) / STEP) * STEP;
  const cover = { width: pixels(box.width), height: pixels(box.height) };
  const isBox = [cover.width, cover.height].every((length) => Number.isFinite(length) && length > 0);
  return isBox ? cover : undefined;
}

const NIGHT: Color = 0xff3a0018;

/** The two colours of a title that has no picture: the same ones for the same title, everywhere. */
export function coverColors(title: string): readonly [Color, Color] {
  const { primary, secondary, accent } = currentPalette.value;
  const colors = [
    primary,
    secondary,
    accent,
    mixColors(primary, secondary, 0.5),
    mixColors(secondary, accent, 0.5),
    mixColors(primary, accent, 0.5),
  ];
  const hash = fnv1a(Array.from({ length: title.length }, (_, at) => title.charCodeAt(at)));
  const first = hash % 6;
  const second = (Math.floor(hash / 6) + first + 1) % 6;
  return [colors[first]!, mixColors(mixColors(colors[first]!, colors[second]!, 0.5), NIGHT, 0.22)];
}
