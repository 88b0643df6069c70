/*
 * Computes the drawing values of a skin from its CSS table and keeps them per skin and brightness.
 * `skinTokensFor` picks the table, lets `applyBrandToSkin` recolour it and passes it to
 * `readSkin`, whose result becomes the fields of `NSkinTokens`. There the text colour, accent and
 * wall are read first, since the defaults of later values derive from them. Blobs are weakened
 * before the reading background is mixed, and that background then decides how far faint and
 * accent texts must move. The current palette is read both here and in `fitBlobs`, so the cache
 * holds for one palette object only.
 */
import {
  alphaOf,
  black,
  type Color,
  fromHsl,
  luminanceOf,
  toHsl,
  transparent,
  white,
  withAlphaByte,
  withOpacity,
} from "../../base/color.ts";
import type { LinearGradient } from "../../base/gradient.ts";
import { recordOf } from "../../base/record.ts";
import { currentPalette, defaultPalette, type NBrandPalette } from "../../brand/brand-palette.ts";
import { NBackdropGrid } from "../appearance.ts";
import { applyBrandToSkin } from "./brand-skin.ts";
import {
  compositeOver,
  cssEm,
  cssPercent,
  emptySkinShadow,
  type NSkinShadow,
  parseBoxShadows,
  parseCssColor,
  parseFontStack,
  parseLinearGradient,
} from "./css-values.ts";
import { type SkinProperties, skinTable } from "./skin-table.ts";
import { type NSkinBackground, parseCssBackground, solidBackground } from "./svg-background.ts";

/**
 * What panels, menus and the armor's screens draw with, read from a skin's CSS values. A skin's **wall** is what lies
 * behind everything, its **blobs** are large coloured lights on the wall.
 */
export class NSkinTokens extends recordOf<ReturnType<typeof readSkin>>() {
  /** Bars that lie over the skin's backdrop. */
  get barSurface(): Color {
    return withOpacity(this.modal, 0.85);
  }

  /** The panel colour where nothing may shine through much. */
  get opaqueSurface(): Color {
    // The limit is 234.6, so an alpha of 235 or more is kept as it is.
    return alphaOf(this.modal) >= 0.92 * 255 ? this.modal : withOpacity(this.modal, 0.92);
  }

  /**
   * `wallColors` puts its opaque base first and gives at least that one.
   */
  get wallBaseColor(): Color {
    return wallColors(this.wall, this.isDark)[0]!;
  }

  /** The panel colour as it looks on the wall: opaque. */
  get derivedColor(): Color {
    return compositeOver(this.modal, this.wallBaseColor);
  }
}

const cache = new Map<string, NSkinTokens>();
let cachedFor: NBrandPalette | null = null;

export function skinTokensFor(id: string, isDark: boolean): NSkinTokens {
  const palette = currentPalette.value;
  // Compared by identity: a new palette object empties the cache even if its colours are equal.
  if (palette !== cachedFor) {
    cache.clear();
    cachedFor = palette;
  }
  // An unknown id falls back to the first skin. The key uses the id that was found, so both share
  // one entry.
  const skin = skinTable.find((entry) => entry.id === id) ?? skinTable[0]!;
  const key = `${skin.id} ${isDark}`;
  const tokens = cache.get(key) ?? parseSkinTokens(applyBrandToSkin(palette, isDark ? skin.dark : skin.light), isDark);
  cache.set(key, tokens);
  return tokens;
}

/** Never fails: a value that is missing or can't be read gives way to one that follows from the others. */
export function parseSkinTokens(properties: SkinProperties, isDark: boolean): NSkinTokens {
  return new NSkinTokens(readSkin(properties, isDark));
}

/**
 * The type of `NSkinTokens` is taken from what this returns, so a field added below appears on the
 * class too.
 */
function readSkin(properties: SkinProperties, isDark: boolean) {
  const css = (name: string) => {
    const value = properties[name];
    return typeof value === "string" ? value : null;
  };
  const color = (name: string, fallback: Color) => parseCssColor(css(name) ?? "") ?? fallback;
  // A number written as a text, such as "12", isn't accepted and gives the fallback.
  const number = (name: string, fallback: number) => {
    const value = properties[name];
    return typeof value === "number" ? value : fallback;
  };
  const shadow = (name: string): NSkinShadow => parseBoxShadows(css(name) ?? "") ?? emptySkinShadow;
  const gradient = (name: string, fallback: Color): LinearGradient => {
    // A property may hold a plain colour instead of a gradient; it then fills both ends.
    const flat = color(name, fallback);
    return parseLinearGradient(css(name) ?? "") ?? { begin: [-1, 0], end: [1, 0], colors: [flat, flat], stops: null };
  };

  const text = color("--text", isDark ? white : black);
  const accent = color("--acc", text);
  const wall = parseCssBackground(css("--wall") ?? "") ?? solidBackground(color("--chrome", text));
  // A shade that brings a picture is dropped at the end and counts as none.
  const shade = parseCssBackground(css("--bg-shade") ?? "");
  const modal = color("--modal", color("--glass", text));
  const accentSoft = color("--acc-soft", withOpacity(accent, 0.15));
  // Walls without a colour of their own are judged on black or white.
  const base = wall.color ?? (isDark ? black : white);
  const blobOpacity = number("--blob-op", 0.5);
  const blobs = fitBlobs(
    ["--blob1", "--blob2", "--blob3"].map((name) => color(name, transparent)),
    base,
    isDark,
    blobOpacity,
  );
  // Texts lie on a panel over the wall and its blobs.
  const backdrop = blobs.reduce((below, blob) => compositeOver(faded(blob, blobOpacity), below), base);
  // Uses the same opacity as `barSurface`. The contrast of `text3` and `accentText` is measured
  // against this mix, the latter with the soft accent on top.
  const readingBackground = compositeOver(withOpacity(modal, 0.85), backdrop);

  return {
    isDark,
    wall,
    blobs,
    blobOpacity,
    chromeRing: color("--chrome-ring", text),
    text,
    text2: color("--text2", text),
    text3: ensureContrast(color("--text3", text), readingBackground, isDark),
    accent,
    accentText: ensureContrast(color("--acc-text", accent), compositeOver(accentSoft, readingBackground), isDark),
    accentSoft,
    onAccent: color("--on-acc", white),
    accentGradient: gradient("--acc-grad", accent),
    glow: color("--glow", accent),
    hover: color("--hover", withOpacity(text, 0.07)),
    glass: color("--glass", withOpacity(text, 0.05)),
    glassBorder: color("--glass-brd", withOpacity(text, 0.12)),
    cardShadow: shadow("--card-shadow"),
    segmentBackground: color("--seg-bg", withOpacity(text, 0.07)),
    segmentOn: color("--seg-on", accent),
    segmentOnText: color("--seg-on-fg", text),
    segmentOnShadow: shadow("--seg-on-shadow"),
    ok: color("--ok", accent),
    danger: color("--danger", accent),
    blur2: number("--blur2", 0),
    radiusControl: number("--r-ctl", 9),
    radiusCard: number("--r-card", 16),
    radiusIcon: number("--r-icon", 14),
    radiusPill: number("--r-pill", 999),
    /** The surface of panels. */
    modal,
    modalShadow: shadow("--modal-shadow"),
    sideBorder: color("--side-brd", withOpacity(text, 0.08)),
    inputBorder: color("--input-brd", withOpacity(text, 0.12)),
    radiusModal: number("--r-modal", 20),
    radiusButton: number("--r-btn", 10),
    /** From 0, no motion, to 3; the built-in skins all move normally. */
    motionLevel: 2,
    grain: clamp(number("--grain", 0), 0, 1),
    star: color("--star", white),
    displayFontFamily: parseFontStack(css("--font-display") ?? "")[0] ?? null,
    /** In em. */
    displayLetterSpacing: cssEm(properties["--display-ls"], -0.02),
    saturation: cssPercent(properties["--sat"]),
    backdropGrid: readGrid(properties, text),
    shade: shade?.picture ? null : shade,
  };
}

function readGrid(properties: SkinProperties, text: Color): NBackdropGrid {
  const kind = String(properties["--bg-grid"] ?? "")
    .trim()
    .toLowerCase();
  if (kind !== "dots" && kind !== "lines") return NBackdropGrid.none;
  const numberOr = (name: string, fallback: number) => {
    const value = properties[name];
    return typeof value === "number" ? value : fallback;
  };
  // The gap is limited first because it is the upper bound of the width: with a gap of 16, a width
  // of 20 becomes 16.
  const gap = clamp(numberOr("--bg-grid-gap", 16), 2, 256);
  const color = parseCssColor(String(properties["--bg-grid-color"] ?? "")) ?? withOpacity(text, 0.06);
  return new NBackdropGrid(kind, gap, clamp(numberOr("--bg-grid-w", 1), 0, gap), color);
}

/** Makes the blobs so weak that they never compete with the content above them. */
function fitBlobs(blobs: readonly Color[], base: Color, isDark: boolean, opacity: number): readonly Color[] {
  const palette = currentPalette.value;
  const brandColors = [palette.primary, palette.secondary, palette.accent];
  const limit = isDark ? 1.6 : 1.2;
  return blobs.map((blob, i) => {
    // Also covers blobs that the skin doesn't name, which would otherwise be given a brand colour.
    if (alphaOf(blob) === 0) return blob;
    const isDefaultBrand = palette.primary === defaultPalette.primary;
    // With another brand the blob takes the palette's colours in turn, and only its alpha survives
    // from the skin.
    const colored = isDefaultBrand ? blob : withAlphaByte(brandColors[i % 3]!, alphaOf(blob));
    const hsl = toHsl(colored);
    const softened = fromHsl({ ...hsl, saturation: hsl.saturation * 0.75 });
    // Each blob is measured alone over the base, at the opacity with which it will be drawn.
    const isWeakEnough = (factor: number) =>
      contrastRatio(compositeOver(faded(softened, factor * opacity), base), base) <= limit;
    if (opacity <= 0 || isWeakEnough(1)) return softened;
    // Halves the range while `low` stays weak enough and `high` too strong. If 0.5 is too strong,
    // 0.25 is tried next; after 20 steps the two are about a millionth apart.
    let [low, high] = [0, 1];
    for (let step = 0; step < 20; step++) {
      const middle = (low + high) / 2;
      if (isWeakEnough(middle)) low = middle;
      else high = middle;
    }
    // `low` is the side known to keep the limit. The general opacity isn't multiplied in, because
    // `blobOpacity` is handed out separately and would count twice.
    return faded(softened, low);
  });
}

/** Moves a text's lightness until it can be read on `background`, or can't move any further. */
export function ensureContrast(color: Color, background: Color, isDark: boolean, least = 5): Color {
  // Goes one way only, lighter in the dark and darker in the light. 100 steps of 0.01 cover the
  // whole range, but on a background of middling lightness the result can still end below `least`.
  let hsl = toHsl(color);
  for (let step = 0; step < 100; step++) {
    // A translucent text is judged as it looks on the background, not by its bare colour.
    if (contrastRatio(compositeOver(fromHsl(hsl), background), background) >= least) break;
    const lightness = clamp(hsl.lightness + (isDark ? 0.01 : -0.01), 0, 1);
    if (lightness === hsl.lightness) break;
    hsl = { ...hsl, lightness };
  }
  return fromHsl(hsl);
}

/**
 * The order of the two doesn't matter. Equal colours give 1, luminances of 1 and 0 give 1.05 /
 * 0.05 = 21, and the added 0.05 keeps the divisor above zero.
 */
export function contrastRatio(a: Color, b: Color): number {
  const [la, lb] = [luminanceOf(a), luminanceOf(b)];
  return (Math.max(la, lb) + 0.05) / (Math.min(la, lb) + 0.05);
}

/** The wall's own colour, followed by the colours of its layers as they look over that one. */
export function wallColors(wall: NSkinBackground, isDark: boolean): readonly Color[] {
  const layers = [...wall.radials, ...wall.linears, ...(wall.picture?.gradient ? [wall.picture.gradient] : [])];
  const colors = layers.flatMap((layer) => layer.colors);
  // Without its own colour the wall takes the first layer colour with an alpha of at least 253,
  // else black or white.
  const solid = wall.color ?? colors.find((color) => alphaOf(color) >= 0.99 * 255) ?? (isDark ? black : white);
  const base = withAlphaByte(solid, 255);
  // The base must stay first, as `wallBaseColor` reads index 0. Layers are laid over the base one
  // by one, not over each other, and equal results appear once.
  return [...new Set([base, ...colors.map((color) => withAlphaByte(compositeOver(color, base), 255))])];
}

/**
 * Multiplies the alpha that is there instead of setting it: 200 with a factor of 0.5 becomes 100.
 */
function faded(color: Color, factor: number): Color {
  return withAlphaByte(color, alphaOf(color) * factor);
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}
