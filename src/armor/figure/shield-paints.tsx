import { type Color, white, withOpacity } from "../../base/color.ts";
import { keepNewest } from "../../toolkit/keep-newest.ts";
import { towardBlack, towardWhite } from "./figure-colors.ts";
import { linearGradient, radialGradient } from "./figure-pen.tsx";

/** The paints of everything that shines in the theme's colour. */
export type ShieldPaints = ReturnType<typeof buildShieldPaints>;

function buildShieldPaints(accent: Color) {
  const light = (t: number, opacity = 1) => withOpacity(towardWhite(accent, t), opacity);
  const dark = (t: number, opacity = 1) => withOpacity(towardBlack(accent, t), opacity);
  const floorLineTint = light(0.5);
  return {
    coreTint: light(0.12),
    coreStrictTint: light(0.48),
    bodyGlowTint: light(0.18),
    floorLineTint,
    ringTint: light(0.48),
    orbitTint: light(0.48),
    /** The air around the figure, in a circle of radius 1. */
    aura: radialGradient(0, 0, 1, [
      [0, light(0.06, 0.3)],
      [0.5, dark(0.1, 0.12)],
      [1, dark(0.2, 0)],
    ]),
    /** The light on the ground, in a circle of radius 1. */
    floor: radialGradient(0, 0, 1, [
      [0, light(0.3, 0.3)],
      [0.6, light(0.1, 0.08)],
      [1, light(0.1, 0)],
    ]),
    floorLine: linearGradient(30, 0, 370, 0, [
      [0, withOpacity(floorLineTint, 0)],
      [0.5, withOpacity(floorLineTint, 0.35)],
      [1, withOpacity(floorLineTint, 0)],
    ]),
    coreGlow: radialGradient(0, 0, 36, [
      [0, light(0.68, 0.95)],
      [0.22, light(0.06, 0.6)],
      [0.6, dark(0.12, 0.16)],
      [1, dark(0.2, 0)],
    ]),
    coreSphere: radialGradient(-1.584, -2.112, 9.24, [
      [0, white],
      [0.2, light(0.78)],
      [0.5, light(0.1)],
      [0.85, dark(0.12)],
      [1, dark(0.45)],
    ]),
  };
}

const MAX_ACCENTS = 4;
/** The paints that were used last stand last. */
const cache = new Map<Color, ShieldPaints>();

export function shieldPaintsFor(accent: Color): ShieldPaints {
  const paints = cache.get(accent) ?? buildShieldPaints(accent);
  cache.delete(accent);
  keepNewest(cache, accent, paints, MAX_ACCENTS);
  return paints;
}
