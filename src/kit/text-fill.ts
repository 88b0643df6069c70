/*
 * Shifts the lightness of gradient colours, keeping hue and saturation, until texts stand out from
 * them.
 */
import { type Color, fromHsl, luminanceOf, toHsl, white } from "../base/color.ts";
import type { LinearGradient } from "../base/gradient.ts";
import { contrastRatio } from "../theme/skins/skin-tokens.ts";

/**
 * Keyed by the object itself: the same gradient gets the same fill back, and later changes inside
 * it go unnoticed.
 */
const fills = new WeakMap<LinearGradient, LinearGradient>();

/** The gradient with colours on which its texts can be read, whatever colours the brand has chosen. */
export function fillBehindTexts(gradient: LinearGradient): LinearGradient {
  const { colors, texts = white } = gradient;
  const fill = fills.get(gradient) ?? { ...gradient, colors: colors.map((color) => movedOff(texts, color)) };
  fills.set(gradient, fill);
  return fill;
}

function movedOff(text: Color, color: Color): Color {
  const hsl = toHsl(color);
  // Light texts darken the colour, others lighten it. From a lightness of 0.6 the tries are 0.6,
  // 0.59, 0.58; a colour with enough contrast skips the loop and returns unchanged.
  const step = luminanceOf(text) > 0.2 ? -0.01 : 0.01;
  let result = color;
  for (
    let { lightness } = hsl;
    contrastRatio(text, result) < 4.5 && lightness >= 0 && lightness <= 1;
    lightness += step
  ) {
    result = fromHsl({ ...hsl, lightness });
  }
  return result;
}
