import type { Color } from "../../../base/color.ts";
import type { NHue } from "../../../brand/brand-palette.ts";
import type { UiContext } from "../../../toolkit/ui-context.ts";
import { glyphs } from "../../glyphs.ts";
import { sheetThemeOf } from "../../overlays/sheet-theme.ts";

export type NFileKind = "folder" | "image" | "video" | "audio" | "document" | "archive" | "other";

/** The icon of each kind of file, as a code point of the icon font. */
export const fileKindIcons: Readonly<Record<NFileKind, number>> = {
  folder: glyphs.folder,
  image: glyphs.image,
  video: glyphs.video,
  audio: glyphs.music,
  document: glyphs.fileText,
  archive: glyphs.fileArchive,
  other: glyphs.file,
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
