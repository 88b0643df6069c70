/*
 * Holds the colours for each way of handling a trait, and the arithmetic that blends and shades
 * them. The average counts a colour by its weight times its alpha, so an invisible one lends no
 * hue.
 */
import {
  alphaOf,
  black,
  blueOf,
  type Color,
  colorOf,
  greenOf,
  mixColors,
  redOf,
  transparent,
  white,
  withAlphaByte,
  withOpacity,
} from "../../base/color.ts";
import type { FpMode } from "../armor-vocabulary.ts";

/** What the plates' lights say: how the trait behind each is handled. */
export const haloColors: Readonly<Record<FpMode, Color>> = { noise: 0xff7b6bff, unify: 0xff16c6e0, pass: transparent };
/**
 * Unlike in the halo, `pass` is opaque here, so its dark colour does count in a weighted mix.
 */
export const glowColors: Readonly<Record<FpMode, Color>> = { noise: 0xffcfc6ff, unify: 0xffa9f1fb, pass: 0xff2a2f38 };

/** The average colour. A transparent one makes the others paler, not darker. */
export function mixByWeights<Name extends string>(
  weights: Readonly<Record<NoInfer<Name>, number>>,
  colors: Readonly<Record<Name, Color>>,
): Color {
  let [total, alpha, red, green, blue] = [0, 0, 0, 0, 0];
  for (const name of Object.keys(colors) as Name[]) {
    const [weight, color] = [weights[name], colors[name]];
    if (weight <= 0) continue;
    // With weights of 0.5 for `noise` and `pass`, the halo keeps the hue of `noise` but half its
    // alpha.
    const share = weight * alphaOf(color);
    total += weight;
    alpha += share;
    red += share * redOf(color);
    green += share * greenOf(color);
    blue += share * blueOf(color);
  }
  // Without a visible colour of positive weight `alpha` stays 0, and dividing by it would give
  // NaN.
  return alpha > 0 ? colorOf(red / alpha, green / alpha, blue / alpha, alpha / total) : transparent;
}

export const whiteWithOpacity = (opacity: number): Color => withOpacity(white, opacity);
export const towardWhite = (color: Color, t: number): Color => mixColors(color, white, t);
export const towardBlack = (color: Color, t: number): Color => mixColors(color, black, t);
/** "#RRGGBB" with an alpha byte. */
export const translucent = (rgb: number, alpha: number): Color => withAlphaByte(rgb, alpha);
