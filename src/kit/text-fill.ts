import { type Color, fromHsl, luminanceOf, toHsl } from "../base/color.ts";
import type { LinearGradient } from "../base/gradient.ts";

/** White texts on anything brighter are hard to read. */
const BRIGHTEST = 1.05 / 4.5 - 0.05;

const fills = new WeakMap<LinearGradient, LinearGradient>();

/** The gradient with its colours dark enough for white texts: a brand may have chosen light ones. */
export function fillBehindTexts(gradient: LinearGradient): LinearGradient {
  const fill = fills.get(gradient) ?? { ...gradient, colors: gradient.colors.map(darkened) };
  fills.set(gradient, fill);
  return fill;
}

function darkened(color: Color): Color {
  const hsl = toHsl(color);
  let result = color;
  for (let { lightness } = hsl; luminanceOf(result) > BRIGHTEST; lightness -= 0.01) {
    result = fromHsl({ ...hsl, lightness });
  }
  return result;
}
