/*
 * Checks how a theme becomes a palette and how colours of the default design are moved onto a
 * brand. Most cases go through paletteOf, which parses a plain object and returns the palette
 * along with the warnings it raised; the last test uses the default palette directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type Color, cssColor, luminanceOf, toHsl } from "../base/color.ts";
import { JsonObject } from "../formats/json.ts";
import {
  brandHueOffset,
  defaultPalette,
  type NBrandPalette,
  parseBrandPalette,
  readableOnBrand,
  tintToBrand,
} from "./brand-palette.ts";

function paletteOf(theme: Record<string, unknown>): { palette: NBrandPalette; warnings: string[] } {
  const warnings: string[] = [];
  return { palette: parseBrandPalette(new Map(Object.entries(theme)), warnings), warnings };
}

/**
 * The first brand has the default primary, so the colour comes back unchanged. The red one turns
 * the hue by about 145 degrees.
 */
const tints: [brand: string, color: Color, expected: string][] = [
  ["#3E89FC", 0xff5e9bff, "#5e9bff"],
  ["#E53935", 0xff5e9bff, "#ff645e"],
  ["#E53935", 0xff3e89fc, "#fc423e"],
  // Almost grey: the hue stays and the saturation fades.
  ["#777B80", 0xff5e9bff, "#abaeb2"],
];
for (const [primary, color, expected] of tints) {
  test(`${cssColor(color)} on the brand ${primary} is ${expected}`, () => {
    assert.equal(cssColor(tintToBrand(paletteOf({ primary }).palette, color)), expected);
  });
}

test("the tint keeps the alpha", () => {
  // The unsigned shift leaves just the top byte, which is the alpha.
  assert.equal(tintToBrand(paletteOf({ primary: "#E53935" }).palette, 0x383c50aa) >>> 24, 0x38);
  assert.equal(brandHueOffset(paletteOf({ primary: "#E53935" }).palette).toFixed(2), "145.05");
});

test("a brand with only a primary colour gets a whole palette, with white text readable on its actions", () => {
  const { palette, warnings } = paletteOf({ primary: "#FFC107" });
  assert.deepEqual(warnings, []);
  assert.equal(palette.accent, palette.primary);
  // White mixed with 8 percent of the primary: green is 255 - 62 × 0.08, about 250, which is fa.
  assert.equal(cssColor(palette.onDark), "#fffaeb");
  assert.equal(cssColor(palette.backgroundDark), "#1f1701");
  // White has luminance 1, so this is its contrast with the colour. A ratio of 4.5 needs a
  // luminance of at most about 0.183.
  for (const color of palette.gradientAction) assert.ok(1.05 / (luminanceOf(color) + 0.05) >= 4.5);
});

/**
 * The order of the warnings counts too: on_dark is read before gradient_action. Without a usable
 * primary the other keys are not read, so the bad accent "x" adds no line.
 */
const themes: [theme: Record<string, unknown>, warnings: string[]][] = [
  [{}, []],
  [{ accent: "#112233" }, ["theme.primary missing; using the default palette"]],
  [
    { primary: new JsonObject([["red", 5n]]) },
    ['theme.primary is not #RRGGBB ({"red":5}); ignored', "theme.primary missing; using the default palette"],
  ],
  [
    { primary: "red", accent: "x" },
    ["theme.primary is not #RRGGBB (red); ignored", "theme.primary missing; using the default palette"],
  ],
  [
    { primary: "#112233", gradient_action: ["#112233"], on_dark: 5 },
    ["theme.on_dark is not #RRGGBB (5); ignored", "theme.gradient_action is not a list of >= 2 #RRGGBB; ignored"],
  ],
];
for (const [theme, expected] of themes) {
  test(`the theme ${JSON.stringify(theme)} warns ${expected.length} times`, () => {
    const { palette, warnings } = paletteOf(theme);
    assert.deepEqual(warnings, expected);
    assert.equal(palette.isDefault, theme.primary !== "#112233");
  });
}

test("colours are lightened until they can be read on the dark background", () => {
  const readable = readableOnBrand(defaultPalette, 0xff2b3fd6);
  assert.ok((luminanceOf(readable) + 0.05) / (luminanceOf(defaultPalette.backgroundDark) + 0.05) >= 4.5);
  assert.equal(toHsl(readable).hue.toFixed(0), toHsl(0xff2b3fd6).hue.toFixed(0));
  // White passes at once, so it must come back exactly as it went in.
  assert.equal(readableOnBrand(defaultPalette, 0xffffffff), 0xffffffff);
});
