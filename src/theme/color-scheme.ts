/*
 * Holds a fixed table of surface colours for each skin family and brightness and turns an entry
 * into the colour roles of a theme. `surfaceSetFor` picks the entry and, except for mono, moves it
 * onto the brand. The theme builder hands the result to `colorSchemeFor`, which adds the brand's
 * accents, while `bar` and `card` go to the tokens instead. Both functions read the current
 * palette when called, so a result doesn't follow a later change of brand: the theme cache is
 * emptied for that. `lerpColorScheme` serves the steps between two themes.
 */
import { type Color, mixColors } from "../base/color.ts";
import { currentPalette, tintToBrand } from "../brand/brand-palette.ts";
import type { Brightness } from "../toolkit/device-facts.ts";
import type { NStyle } from "./skin-id.ts";

/** The surfaces of one skin family in light or dark, from which tokens and colour scheme are made. */
export interface SurfaceSet {
  readonly surface: Color;
  readonly onSurface: Color;
  readonly onSurfaceVariant: Color;
  readonly containerLowest: Color;
  readonly containerLow: Color;
  readonly container: Color;
  readonly containerHigh: Color;
  readonly containerHighest: Color;
  /**
   * Translucent in nebula, so what lies below shows through: 0x38 of 0xff is about 22 %. The other
   * families have opaque ones.
   */
  readonly outline: Color;
  readonly outlineVariant: Color;
  /**
   * Like `card`, it reaches the theme through the tokens only and isn't a role of the scheme.
   * Nebula's are translucent: 0xcc is 80 %.
   */
  readonly bar: Color;
  readonly card: Color;
}

/** The colours by their role, as screens and the kit name them. */
export interface ColorScheme extends Omit<SurfaceSet, "bar" | "card"> {
  /**
   * This role and those below aren't in the table: `colorSchemeFor` takes them from the palette or
   * sets them itself, for mono too.
   */
  readonly primary: Color;
  readonly onPrimary: Color;
  readonly secondary: Color;
  readonly onSecondary: Color;
  readonly tertiary: Color;
  readonly onTertiary: Color;
  readonly error: Color;
  readonly onError: Color;
  readonly shadow: Color;
  readonly scrim: Color;
}

/** Designed for the default palette: `surfaceSetFor` moves all but mono onto the brand. */
const surfaces: Readonly<Record<`${NStyle} ${Brightness}`, SurfaceSet>> = {
  "nebula light": {
    surface: 0xffeef2fe,
    onSurface: 0xff000d21,
    onSurfaceVariant: 0xff566180,
    containerLowest: 0xffffffff,
    containerLow: 0xfff8f9ff,
    container: 0xfff2f4fe,
    containerHigh: 0xffe8ecfb,
    containerHighest: 0xffdee3f7,
    outline: 0x383c50aa,
    outlineVariant: 0x213c50aa,
    bar: 0xccf8f9ff,
    card: 0x9effffff,
  },
  "nebula dark": {
    surface: 0xff000d21,
    onSurface: 0xffebf1fd,
    onSurfaceVariant: 0xff8d96a5,
    containerLowest: 0xff000a1a,
    containerLow: 0xff041128,
    container: 0xff0a1830,
    containerHigh: 0xff112039,
    containerHighest: 0xff182943,
    outline: 0x2eebf1fd,
    outlineVariant: 0x1aebf1fd,
    bar: 0xc7030c1e,
    card: 0x8c102044,
  },
  "aurora light": {
    surface: 0xfff5f6fc,
    onSurface: 0xff14163a,
    onSurfaceVariant: 0xff5f6488,
    containerLowest: 0xffffffff,
    containerLow: 0xfff9f9fe,
    container: 0xffeff0fa,
    containerHigh: 0xffe8e9f7,
    containerHighest: 0xffe0e2f3,
    outline: 0xffcdd0e6,
    outlineVariant: 0xffe3e5f2,
    bar: 0xffffffff,
    card: 0xffffffff,
  },
  "aurora dark": {
    surface: 0xff070a22,
    onSurface: 0xffebf1fd,
    onSurfaceVariant: 0xffa4aacf,
    containerLowest: 0xff04061a,
    containerLow: 0xff0c1030,
    container: 0xff121739,
    containerHigh: 0xff1a2046,
    containerHighest: 0xff222953,
    outline: 0xff323a66,
    outlineVariant: 0xff232a50,
    bar: 0xff0c1030,
    card: 0xff111638,
  },
  "mono light": {
    surface: 0xffffffff,
    onSurface: 0xff18181b,
    onSurfaceVariant: 0xff71717a,
    containerLowest: 0xffffffff,
    containerLow: 0xfffafafa,
    container: 0xfff4f4f5,
    containerHigh: 0xffededef,
    containerHighest: 0xffe4e4e7,
    outline: 0xffd4d4d8,
    outlineVariant: 0xffe4e4e7,
    bar: 0xffffffff,
    card: 0xffffffff,
  },
  "mono dark": {
    surface: 0xff0e0f11,
    onSurface: 0xffececee,
    onSurfaceVariant: 0xff9a9ba2,
    containerLowest: 0xff09090b,
    containerLow: 0xff141518,
    container: 0xff18191c,
    containerHigh: 0xff1f2024,
    containerHighest: 0xff27282d,
    outline: 0xff3a3b40,
    outlineVariant: 0xff2a2b30,
    bar: 0xff0e0f11,
    card: 0xff0e0f11,
  },
};

export function surfaceSetFor(family: NStyle, brightness: Brightness): SurfaceSet {
  // The record's key type demands an entry for each pair, so a new family doesn't compile until it
  // has both its light and dark surfaces.
  const designed = surfaces[`${family} ${brightness}`];
  // Returns the shared table entry itself, untinted; the other families get a new object.
  if (family === "mono") return designed;
  const palette = currentPalette.value;
  const tinted = mapColors(designed, (color) => tintToBrand(palette, color));
  // For these the brand has colours of its own, which replace the tinted ones.
  if (brightness === "dark") {
    // Aurora keeps its tinted surface in the dark; only the text colour is replaced there.
    const surface = family === "nebula" ? palette.backgroundDark : tinted.surface;
    return { ...tinted, surface, onSurface: palette.onDark };
  }
  // Light nebula writes its text in the colour that is its background in the dark. Light aurora is
  // tinted throughout.
  return family === "nebula" ? { ...tinted, onSurface: palette.backgroundDark } : tinted;
}

export function colorSchemeFor(set: SurfaceSet, brightness: Brightness): ColorScheme {
  const palette = currentPalette.value;
  // Taken out here because the spread would otherwise carry both into the scheme at run time,
  // where `mapColors` would mix them too.
  const { bar: _bar, card: _card, ...roles } = set;
  return {
    ...roles,
    primary: palette.primary,
    onPrimary: 0xffffffff,
    secondary: palette.secondary,
    onSecondary: 0xffffffff,
    tertiary: palette.accent,
    onTertiary: 0xff1a0624,
    error: brightness === "dark" ? 0xffff6b7a : 0xffd92d43,
    onError: brightness === "dark" ? 0xff2a0008 : 0xffffffff,
    shadow: 0xff000000,
    scrim: 0xff000000,
  };
}

/** A record of colours with each one replaced. */
function mapColors<T extends { readonly [K in keyof T]: Color }>(
  record: T,
  change: (color: Color, key: keyof T) => Color,
): T {
  const keys = Object.keys(record) as (keyof T)[];
  // The cast holds because each key of the record is put back with a colour.
  return Object.fromEntries(keys.map((key) => [key, change(record[key], key)])) as T;
}

/**
 * Roles are paired by key, and those of `from` decide which ones the result has. `lerpTheme`
 * answers the ends itself, so from there `t` lies strictly between 0 and 1.
 */
export function lerpColorScheme(from: ColorScheme, to: ColorScheme, t: number): ColorScheme {
  return mapColors<ColorScheme>(from, (color, role) => mixColors(color, to[role], t));
}
