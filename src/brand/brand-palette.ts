/*
 * Turns a brand's theme into a full palette and derives the app's colours from it. Parsing fills
 * each gap from colours already read, and the result is meant to be stored in currentPalette.
 * Functions that take a palette work on that one alone, while brandTinted, actionGradientFor and
 * accentSwatchesFor read currentPalette when called, so results kept from before a change still
 * show the old brand.
 */
import {
  black,
  type Color,
  fromHsl,
  luminanceOf,
  mixColors,
  parseOpaqueColor,
  toHsl,
  white,
  withLightness,
  withOpacity,
} from "../base/color.ts";
import type { LinearGradient } from "../base/gradient.ts";
import { recordOf } from "../base/record.ts";
import { describeJson } from "../formats/json.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";

/**
 * Names a slot, not a fixed colour: on a red brand, "blue" is red, because accentSwatchesFor fills
 * it from the primary colour.
 */
export type NHue = "blue" | "purple" | "pink" | "cyan";

interface PaletteFields {
  readonly primary: Color;
  readonly secondary: Color;
  readonly accent: Color;
  readonly onDark: Color;
  readonly backgroundDark: Color;
  /** At least two colours each. */
  readonly gradientBrand: readonly Color[];
  /**
   * Colours that the pack lists are taken as written; only derived ones are darkened for white
   * text.
   */
  readonly gradientAction: readonly Color[];
}

/** The brand's colours, from which every colour of the app's own themes is made. */
export class NBrandPalette extends recordOf<PaletteFields>() {
  /**
   * Compares values, so a pack that spells out the default colours counts as default. One that
   * gives only the default primary does not, since its secondary and accent then equal the
   * primary.
   */
  get isDefault(): boolean {
    const same = (a: readonly Color[], b: readonly Color[]) => a.length === b.length && a.every((c, i) => c === b[i]);
    return (
      this.primary === defaultPalette.primary &&
      this.secondary === defaultPalette.secondary &&
      this.accent === defaultPalette.accent &&
      this.onDark === defaultPalette.onDark &&
      this.backgroundDark === defaultPalette.backgroundDark &&
      same(this.gradientBrand, defaultPalette.gradientBrand) &&
      same(this.gradientAction, defaultPalette.gradientAction)
    );
  }
}

export const defaultPalette = new NBrandPalette({
  primary: 0xff3e89fc,
  secondary: 0xff8865fc,
  accent: 0xffde78fc,
  onDark: 0xffebf1fd,
  backgroundDark: 0xff000d21,
  gradientBrand: [0xff5fdbff, 0xff3e89fc, 0xff8865fc, 0xffde78fc],
  gradientAction: [0xff2b3fd6, 0xff5b3fe8, 0xff8d4df0],
});

/** The palette of this process; the installation of the brand pack sets it before the first theme is built. */
export const currentPalette = new ValueNotifier<NBrandPalette>(defaultPalette);

/**
 * Reads the brand pack's theme colours. Only the primary colour is needed: the others follow from it.
 * Each value that can't be used adds a line to `warnings`.
 */
export function parseBrandPalette(theme: ReadonlyMap<string, unknown>, warnings: string[]): NBrandPalette {
  const color = (key: string): Color | null => {
    const value = theme.get(key);
    const parsed = parseOpaqueColor(value);
    // A missing key and an explicit null are both silent; only a value that can't be parsed warns.
    if (parsed === null && value !== undefined && value !== null) {
      warnings.push(`theme.${key} is not #RRGGBB (${describeJson(value)}); ignored`);
    }
    return parsed;
  };
  const colors = (key: string): Color[] | null => {
    const value = theme.get(key);
    if (value === undefined || value === null) return null;
    // Anything but a list becomes an empty one and fails the length check below. A single bad
    // colour rejects the whole list, so a gradient is never partly the pack's.
    const parsed = Array.isArray(value) ? value.map(parseOpaqueColor) : [];
    if (parsed.length > 1 && !parsed.includes(null)) return parsed as Color[];
    warnings.push(`theme.${key} is not a list of >= 2 #RRGGBB; ignored`);
    return null;
  };

  const primary = color("primary");
  if (primary === null) {
    // An empty theme is a normal case and stays silent. A malformed primary gives two warnings,
    // its own and this one.
    if (theme.size > 0) warnings.push("theme.primary missing; using the default palette");
    return defaultPalette;
  }
  // The fallbacks form a chain: a pack with a secondary but no accent uses the secondary for both.
  const secondary = color("secondary") ?? primary;
  const accent = color("accent") ?? secondary;
  return new NBrandPalette({
    primary,
    secondary,
    accent,
    onDark: color("on_dark") ?? mixColors(white, primary, 0.08),
    backgroundDark: color("background_dark") ?? mixColors(black, primary, 0.12),
    gradientBrand: colors("gradient_brand") ?? [primary, secondary, accent],
    gradientAction: colors("gradient_action") ?? [primary, secondary, accent].map(darkenedForWhiteText),
  });
}

function darkenedForWhiteText(color: Color): Color {
  const hsl = toHsl(color);
  let lightness = hsl.lightness;
  let darkened = color;
  // Contrast with white, where 4.5 is the usual minimum for text. A colour that already passes is
  // returned untouched, without a trip through HSL. The lightness limit ends the loop and keeps
  // the value above 0.03.
  while (1.05 / (luminanceOf(darkened) + 0.05) < 4.5 && lightness > 0.05) {
    lightness -= 0.02;
    darkened = fromHsl({ ...hsl, lightness });
  }
  return darkened;
}

/** By how many degrees the brand turns the hues that were designed for the default palette. */
export function brandHueOffset(palette: NBrandPalette): number {
  if (palette.primary === defaultPalette.primary) return 0;
  // Adding 360 before the remainder keeps the result from being negative: for #E53935, 1.36 -
  // 216.32 + 360 gives about 145.05.
  return (toHsl(palette.primary).hue - toHsl(defaultPalette.primary).hue + 360) % 360;
}

/**
 * Moves a colour that was designed for the default palette onto a brand: its hue turns with the primary
 * colour's, or, for an almost grey brand, its saturation fades.
 */
export function tintToBrand(palette: NBrandPalette, color: Color): Color {
  if (palette.primary === defaultPalette.primary) return color;
  const hsl = toHsl(color);
  const { saturation } = toHsl(palette.primary);
  // The hue of an almost grey colour says little, so it is not used. For #777B80, with a
  // saturation of about 0.036 against the default's 0.969, a fully saturated colour drops to about
  // 0.038.
  if (saturation < 0.12) {
    return fromHsl({ ...hsl, saturation: (hsl.saturation * saturation) / toHsl(defaultPalette.primary).saturation });
  }
  const offset = brandHueOffset(palette);
  // A primary of the same hue but another lightness also gives 0, and the colour then skips the
  // conversion.
  return offset === 0 ? color : fromHsl({ ...hsl, hue: (hsl.hue + offset) % 360 });
}

export function brandTinted(color: Color): Color {
  return tintToBrand(currentPalette.value, color);
}

/** The colour, lightened until it can be read on the palette's dark background. */
export function readableOnBrand(palette: NBrandPalette, color: Color): Color {
  const background = luminanceOf(palette.backgroundDark) + 0.05;
  const hsl = toHsl(color);
  let { lightness } = hsl;
  let candidate = color;
  // The ratio assumes that the candidate is the lighter of the two. A pack may set a background
  // too light for 4.5 to be reached; the lightness limit then ends the loop.
  while ((luminanceOf(candidate) + 0.05) / background < 4.5 && lightness < 0.95) {
    lightness += 0.02;
    candidate = fromHsl({ ...hsl, lightness: Math.min(lightness, 1) });
  }
  return candidate;
}

export function actionGradientFor(): LinearGradient {
  const colors = currentPalette.value.gradientAction;
  // Only three colours have a matching list of stops; a pack's gradient of another length gets
  // null.
  return { begin: [-1, -0.2], end: [1, 0.2], colors, stops: colors.length === 3 ? [0, 0.55, 1] : null };
}

export interface NAccentSwatches {
  readonly gradients: Readonly<Record<NHue, LinearGradient>>;
  readonly textColors: Readonly<Record<NHue, Color>>;
}

/**
 * The alphas belong to the gradient's first colour. The text colours are used only with the
 * default palette.
 */
const swatches: readonly [hue: NHue, darkAlpha: number, lightAlpha: number, darkText: Color, lightText: Color][] = [
  ["blue", 0.3, 0.2, 0xff8db9ff, 0xff2b5fd6],
  ["purple", 0.32, 0.22, 0xffb7a3ff, 0xff5b3fe8],
  ["pink", 0.3, 0.24, 0xffebaefd, 0xff9b3dc0],
  ["cyan", 0.26, 0.3, 0xff9be7ff, 0xff0e7da6],
];

export function accentSwatchesFor(dark: boolean): NAccentSwatches {
  const palette = currentPalette.value;
  // Without gradient_brand its first colour is the primary, so cyan and blue share a base.
  const bases: Record<NHue, Color> = {
    blue: palette.primary,
    purple: palette.secondary,
    pink: palette.accent,
    cyan: palette.gradientBrand[0]!,
  };
  // The cast hides gaps: a new NHue also needs a row in swatches, or its entries stay undefined
  // without a compile error.
  const gradients = {} as Record<NHue, LinearGradient>;
  const textColors = {} as Record<NHue, Color>;
  for (const [hue, darkAlpha, lightAlpha, darkText, lightText] of swatches) {
    const base = bases[hue];
    gradients[hue] = {
      begin: [-1, -1],
      end: [1, 1],
      colors: [withOpacity(base, dark ? darkAlpha : lightAlpha), withOpacity(base, dark ? 0.1 : 0.07)],
      stops: null,
    };
    // The fixed text colours suit only the default palette; any other gets its own base at a
    // lightness that contrasts with the mode.
    if (palette.isDefault) textColors[hue] = dark ? darkText : lightText;
    else textColors[hue] = withLightness(base, dark ? 0.78 : 0.4);
  }
  return { gradients, textColors };
}
