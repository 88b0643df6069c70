import type { Color } from "../../base/color.ts";
import type { NHue } from "../../brand/brand-palette.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import type { NFileKind } from "../kit-enumerations.ts";
import { sheetThemeOf } from "../overlays/sheet-theme.ts";

/** The icon of each kind of file, as a code point of the icon font. */
export const fileKindIcons: Readonly<Record<NFileKind, number>> = {
  folder: 0xe0d7,
  image: 0xe0f6,
  video: 0xe1a5,
  audio: 0xe122,
  document: 0xe0cc,
  archive: 0xe30d,
  other: 0xe0c0,
};

const hues: Readonly<Partial<Record<NFileKind, NHue>>> = {
  folder: "blue",
  image: "cyan",
  video: "purple",
  audio: "pink",
  document: "blue",
};

export function fileKindHue(kind: NFileKind): NHue | null {
  return hues[kind] ?? null;
}

/** Skins without accent hues show all kinds alike. */
export function fileKindColor(context: UiContext, kind: NFileKind): Color {
  const { accents, iconColor } = sheetThemeOf(context);
  const hue = fileKindHue(kind);
  return (hue && accents[hue]) ?? iconColor;
}

/** How many pixels wide a picture is decoded for a thumbnail: in steps, so that similar ones share it. */
export function thumbDecodeWidth(size: number, pixelRatio: number): number {
  return Math.min(Math.max(Math.ceil((size * pixelRatio) / 16) * 16, 16), 2048);
}
