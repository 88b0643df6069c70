/*
 * Checks how CSS text becomes the values that a skin is drawn from: first single colours,
 * gradients, shadows, font lists and pictures, then whole token sets. Two tests go through the
 * skin table in light and dark mode and hold the results to contrast limits instead of fixed
 * values. The installed brand is state that the tests share and some replace, so a plain one is
 * put back before each of them.
 */
import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { alphaOf, cssColor, withAlphaByte } from "../../base/color.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import {
  compositeOver,
  emptySkinShadow,
  parseBoxShadows,
  parseCssColor,
  parseFontStack,
  parseLinearGradient,
} from "./css-values.ts";
import { skinTable } from "./skin-table.ts";
import { contrastRatio, parseSkinTokens, skinTokensFor } from "./skin-tokens.ts";
import { parseCssBackground, parseSvgPath } from "./svg-background.ts";

beforeEach(() => BrandPack.install(new BrandPack()));

/**
 * Null marks text that is refused. Channels out of range are clamped: 300 becomes ff, -5 becomes
 * 00, and an alpha of 2 counts as opaque. Both .45 and 45% give 114.75 of 255, rounded to 115,
 * which is 73 in hex.
 */
const colors: [text: string, css: string | null][] = [
  [" TRANSPARENT ", "#00000000"],
  ["#abc", "#aabbcc"],
  ["#0B235080", "#0b235080"],
  ["#0B23", null],
  ["rgb(43 63 214/.45)", "#2b3fd673"],
  ["rgba(43, 63, 214, 45%)", "#2b3fd673"],
  ["rgb(300 -5 100%/2)", "#ff00ff"],
  ["rgb(1 2)", null],
  ["hsl(1 2 3)", null],
];
for (const [text, css] of colors) {
  test(`the colour ${text} is ${css}`, () => {
    const color = parseCssColor(text);
    // Transparent black is the number 0, so a failure has to be told apart by comparing with null;
    // a plain truth test would mix up the two.
    assert.equal(color === null ? null : cssColor(color), css);
  });
}

test("gradients spread missing places and fade into their neighbour", () => {
  // The outer colours stand at 0 and 1 and #222 at 0.5, so #111 falls half way between 0 and 0.5,
  // and #333 half way between 0.5 and 1.
  assert.deepEqual(
    parseLinearGradient("linear-gradient(#000,#111,#222 50%,#333,#444)")?.stops,
    [0, 0.25, 0.5, 0.75, 1],
  );
  const wall = parseCssBackground("radial-gradient(1200px 700px at 70% -10%,#0B2350 0%,transparent 60%),#000D21")!;
  assert.deepEqual([wall.color, wall.radials[0]!.centre], [0xff000d21, [0.7, -0.1]]);
  // `transparent` takes the red, green and blue of the colour beside it, with alpha 0. Were it
  // black with alpha 0, a plain mix of the channels would darken the fade.
  assert.deepEqual(wall.radials[0]!.colors, [0xff0b2350, 0x000b2350]);
  assert.equal(parseLinearGradient("linear-gradient(to right,#000,#fff)"), null);
});

test("shadow lists tell rings and lit edges from shadows", () => {
  const shadow = parseBoxShadows(
    "inset 0 1px 0 rgb(255 255 255/.95),inset 0 0 0 1px rgb(255 255 255/.35),0 10px 30px -14px rgb(40 60 120/.35)",
  )!;
  // The inset that is moved down by 1px is the lit top edge, its alpha .95 × 255 = 242, or f2. The
  // inset with no offset and a spread of 1px is the ring.
  assert.deepEqual([shadow.ringWidth, shadow.topEdgeColor, shadow.bottomEdgeColor], [1, 0xf2ffffff, null]);
  assert.deepEqual(shadow.shadows, [{ x: 0, y: 10, blur: 30, spread: -14, color: 0x59283c78 }]);
  assert.equal(parseBoxShadows("var(--lg-edge)"), null);
  assert.equal(parseBoxShadows("none"), null);
});

test("only fonts that a skin brings along count", () => {
  assert.deepEqual(parseFontStack('"Segoe UI","PingFang SC",sans-serif'), []);
  assert.deepEqual(parseFontStack('"Cormorant Garamond","Georgia",serif'), ["Cormorant Garamond", "Georgia"]);
});

test("a picture wall is read with its gradient and waves", () => {
  const { picture } = skinTokensFor("liquid", false).wall;
  // SVG counts places from 0 to 1, gradients here from -1 to 1, by 2 × n - 1: the corner 0,0
  // becomes [-1, -1].
  assert.deepEqual([picture?.width, picture?.gradient?.begin, picture?.gradient?.end], [1440, [-1, -1], [1, 1]]);
  assert.deepEqual(
    picture?.paths.map(({ color }) => cssColor(color)),
    ["#3e89fc59", "#de78fc4d"],
  );
  assert.equal(parseSvgPath("m0 0 l1 1"), null);
  // The second pair after M is read as a line, L1 1. Z then clears the current command, so the 5
  // belongs to none and the whole path is refused.
  assert.equal(parseSvgPath("M0 0 1 1Z 5"), null);
});

test("every skin can be read in both modes", () => {
  for (const { id } of skinTable) {
    for (const isDark of [false, true]) {
      const tokens = skinTokensFor(id, isDark);
      const panel = tokens.derivedColor;
      for (const text of [tokens.text, tokens.text3]) assert.ok(contrastRatio(text, panel) > 4.5, `${id} ${isDark}`);
    }
  }
});

test("the lights behind a page stay weak, also in a glaring brand", () => {
  BrandPack.install(new BrandPack({ theme: new Map([["primary", "#FFEB3B"]]) }));
  for (const { id } of skinTable) {
    for (const isDark of [false, true]) {
      const { blobs, blobOpacity, wall } = skinTokensFor(id, isDark);
      const base = wall.color ?? (isDark ? 0xff000000 : 0xffffffff);
      // A light is judged as it is seen: its own alpha times the opacity of the layer, laid over
      // the wall's colour.
      const shown = compositeOver(withAlphaByte(blobs[0]!, alphaOf(blobs[0]!) * blobOpacity), base);
      assert.ok(contrastRatio(shown, base) < (isDark ? 1.62 : 1.21), `${id} ${isDark}`);
    }
  }
});

test("tokens are made once for a palette, and unknown skins are nebula", () => {
  const light = skinTokensFor("nebula", false);
  // Compares identity, not content: both ids must yield the very same object.
  assert.equal(skinTokensFor("arc", false), light);
  assert.equal(cssColor(light.accent), "#2b6fd5");
  BrandPack.install(new BrandPack({ theme: new Map([["primary", "#E53935"]]) }));
  const red = skinTokensFor("nebula", false);
  assert.deepEqual([cssColor(red.accent), cssColor(red.danger)], ["#e53935", "#dc2626"]);
  assert.equal(cssColor(red.text), "#30100b");
});

test("values that can't be read give way to those that can", () => {
  const tokens = parseSkinTokens({ "--grain": 1.5, "--seg-on": "linear-gradient(#000,#fff)", "--sat": 2 }, true);
  assert.deepEqual([tokens.text, tokens.segmentOn, tokens.grain, tokens.saturation], [0xffffffff, 0xffffffff, 1, 1]);
  assert.equal(tokens.cardShadow, emptySkinShadow);
  assert.equal(alphaOf(parseSkinTokens({ "--modal": "#FFFFFF4D" }, false).opaqueSurface), 235);
});
