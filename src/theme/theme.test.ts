/*
 * Checks finished themes: colours derived from a brand, the reuse of built themes, the mix between
 * two of them, and which skin is used in the end. Skins with a look of their own are measured for
 * contrast against whatever may lie behind their texts. The last tests cover how gradients and
 * shadows are written as CSS. Brands are installed globally, so each test starts from a plain one
 * and has to install its own before it asks for a theme.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { type Color, cssColor } from "../base/color.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { type AppTheme, darkThemeFor, lerpTheme, lightThemeFor } from "./app-theme.ts";
import { NAppearance } from "./appearance.ts";
import { cssShadows } from "./box-shadow.ts";
import { cssGradient } from "./gradients.ts";
import { allowedSkinIds, resolveSkinId, skinStyleFor } from "./skin-id.ts";
import { compositeOver } from "./skins/css-values.ts";
import { contrastRatio, skinTokensFor, wallColors } from "./skins/skin-tokens.ts";

beforeEach(() => BrandPack.install(new BrandPack()));

/**
 * A null `primary` keeps the plain brand. `read` gets both themes and picks one colour; the
 * expected text has its alpha at the end, and none when the colour is opaque.
 */
const colors: [what: string, primary: string | null, read: (light: AppTheme, dark: AppTheme) => Color, css: string][] =
  [
    ["nebula's surface", null, (light) => light.colors.surface, "#eef2fe"],
    ["nebula's dark surface", null, (_, dark) => dark.colors.surface, "#000d21"],
    ["a translucent bar", null, (_, dark) => dark.tokens.barColor, "#030c1ec7"],
    ["a shadow from the action colours", null, (light) => light.tokens.cardShadows[0]!.color, "#2b3fd61a"],
    ["a red brand's surface", "#E53935", (light) => light.colors.surface, "#fef1ee"],
    ["a red brand's dark surface", "#E53935", (_, dark) => dark.colors.surface, "#1b0706"],
    ["a red brand's dark active colour", "#E53935", (_, dark) => dark.tokens.activeColor, "#ff645e"],
  ];
for (const [what, primary, read, css] of colors) {
  test(`${what} is ${css}`, () => {
    if (primary) BrandPack.install(new BrandPack({ theme: new Map([["primary", primary]]) }));
    assert.equal(cssColor(read(lightThemeFor(), darkThemeFor())), css);
  });
}

test("a theme is built once, and again for another brand", () => {
  const dots = NAppearance.fromNames("fine-dots", "elastic");
  const first = darkThemeFor(dots, "mono");
  // The appearance is made a second time from the same names, so a theme must be found again by
  // what the appearance says, with no need to keep the object.
  assert.equal(darkThemeFor(NAppearance.fromNames("fine-dots", "elastic"), "mono"), first);
  assert.deepEqual([first.tokens.backdropGrid.color, first.tokens.railStretch.amount], [0x0fffffff, 0.45]);
  assert.notEqual(darkThemeFor(undefined, "mono"), first);
  BrandPack.install(new BrandPack({ theme: new Map([["primary", "#E53935"]]) }));
  assert.notEqual(darkThemeFor(dots, "mono"), first);
});

for (const skinId of ["gold", "liquid", "mica"]) {
  test(`${skinId} has a look of its own, and its texts can be read wherever they stand`, () => {
    for (const theme of [lightThemeFor(undefined, skinId), darkThemeFor(undefined, skinId)]) {
      const { colors, tokens, skin, brightness } = theme;
      // The theme of the family that the skin builds on, in the same brightness, serves for
      // comparison: spacing must agree with it, while the surface must differ.
      const family = (brightness === "dark" ? darkThemeFor : lightThemeFor)(undefined, theme.family);
      assert.equal(skinTokensFor(skinId, brightness === "dark"), skin);
      assert.deepEqual([tokens.backdropStyle, family.skin, tokens.spaceM], ["skin", null, family.tokens.spaceM]);
      assert.notEqual(colors.surface, family.colors.surface);

      const wall = [...wallColors(skin!.wall, skin!.isDark)];
      // `wall.map` is finished before `push` adds to the list, so every shape doubles it: each
      // colour stays as it is and also appears covered by the shape. With two shapes, 2 colours
      // become 4 and then 8, which takes in the places where shapes overlap.
      for (const { color } of skin!.wall.picture?.paths ?? [])
        wall.push(...wall.map((below) => compositeOver(color, below)));
      const { accentText } = theme.readableColors!;
      for (const below of wall)
        assert.ok(contrastRatio(accentText, below) >= 4.4, `${brightness} on ${cssColor(below)}`);
      const cards = wall.map((below) => compositeOver(tokens.cardColor, below));
      // The track is compared with a card lying on the surface, because the card's colour may be
      // translucent and has no fixed look by itself.
      const onCard = contrastRatio(colors.containerHighest, compositeOver(tokens.cardColor, colors.surface));
      assert.ok(onCard >= 1.2, `${brightness}: the track of a progress bar can't be seen`);
      // Texts may stand right on the wall, on a card over any of its colours, on a sheet or on the
      // highest container, so both text colours are tried on all of these.
      for (const below of [...wall, ...cards, tokens.sheetColor, colors.containerHighest]) {
        for (const text of [colors.onSurface, colors.onSurfaceVariant]) {
          assert.ok(contrastRatio(text, below) >= 4.5, `${brightness} ${cssColor(text)} on ${cssColor(below)}`);
        }
      }
    }
  });
}

test("on the way to another theme colours mix, and the rest changes half way", () => {
  const [nebula, mono] = [lightThemeFor(), lightThemeFor(undefined, "mono")];
  // The two points lie on either side of the switch: values that can't be mixed still belong to
  // the old theme at 0.49 and to the new one from 0.5 on, the same point at which `ThemeProvider`
  // hands over its object.
  const before = lerpTheme(nebula, mono, 0.49).tokens;
  const after = lerpTheme(nebula, mono, 0.5);
  assert.deepEqual([before.surfaceStyle, after.tokens.surfaceStyle], ["glass", "outlined"]);
  assert.equal(after.tokens.spaceM, 11);
  // Colours are mixed by channel: the red of nebula's #eef2fe, 238, has risen to 247 half way.
  assert.equal(cssColor(after.colors.surface), "#f7f9ff");
  // Only one theme has a shadow, which shrinks.
  assert.deepEqual(after.tokens.cardShadows, [{ x: 0, y: 5, blur: 14, color: 0x1a2b3fd6 }]);
  // The end must be the target itself, not an equal copy: `ThemeProvider` keeps the result of the
  // last step and compares it with the wanted theme by identity.
  assert.equal(lerpTheme(nebula, mono, 1), mono);
});

test("skins that a device may not use give way to the brand's and then to nebula", () => {
  assert.deepEqual(allowedSkinIds(), ["nebula", "aurora", "gold", "liquid", "mica", "mono"]);
  assert.equal(resolveSkinId("arc"), "nebula");
  BrandPack.install(new BrandPack({ defaultSkin: "mica" }));
  // The plain brand led to nebula for the same id; now the brand's own default, mica, comes first,
  // and its family is aurora.
  assert.equal(skinStyleFor(resolveSkinId("arc")), "aurora");
});

/**
 * Points run from -1 to 1 across the box, with 0 in the middle. The angle follows the line in
 * pixels: 300 across and 100 down give 90 + 18.435 degrees. The tilted line is 101.98px long, but
 * CSS stretches its own to 117.67px at that angle, so the colours move in by 6.667% at both ends.
 */
const gradients: [what: string, begin: [number, number], end: [number, number], width: number, css: string][] = [
  ["across", [-1, 0], [1, 0], 300, "linear-gradient(90deg, #ff0000 0%, #0000ff 100%)"],
  ["from corner to corner of a square", [-1, -1], [1, 1], 100, "linear-gradient(135deg, #ff0000 0%, #0000ff 100%)"],
  // The first and the last colour lie in the corners, so the angle depends on the shape of the box.
  ["from corner to corner", [-1, -1], [1, 1], 300, "linear-gradient(108.435deg, #ff0000 0%, #0000ff 100%)"],
  ["a little tilted", [-1, -0.2], [1, 0.2], 100, "linear-gradient(101.31deg, #ff0000 6.667%, #0000ff 93.333%)"],
];
for (const [what, begin, end, width, css] of gradients) {
  test(`a gradient ${what} of ${width} × 100`, () => {
    assert.equal(cssGradient({ begin, end, colors: [0xffff0000, 0xff0000ff], stops: null }, width, 100), css);
  });
}

test("shadows are as soft in a style sheet as they were designed", () => {
  // CSS takes a blur of twice the sigma, so the designed 30 can't be passed on as it is. The
  // colour holds its alpha in front, the CSS text at the end.
  assert.equal(cssShadows([{ x: 0, y: 10, blur: 30, color: 0x73000000 }]), "0px 10px 35.641px #00000073");
  // An empty value wouldn't be valid for `box-shadow`, hence the keyword.
  assert.equal(cssShadows([]), "none");
});
