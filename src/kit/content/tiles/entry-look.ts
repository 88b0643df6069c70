import { type Color, mixColors, white } from "../../../base/color.ts";
import { brandTinted, currentPalette } from "../../../brand/brand-palette.ts";
import { cubicBezier } from "../../../toolkit/curves.ts";
import type { MotionStyle } from "../../../toolkit/ui-context.ts";

export type NEntryArt = "sparkle" | "gift" | "download" | "history" | "star" | "plain";

const seedColors: readonly Color[] = [
  0xffff5c93, 0xff8f6bff, 0xffff7a45, 0xffff4d6a, 0xffe8337a, 0xff5a6cff, 0xffff6a3d, 0xff13b28a,
];

/** The two colours of a launcher tile. Those of tiles without an art of their own follow from their place (`seed`). */
export function entryColors(art: NEntryArt, seed: number | null): readonly [Color, Color] {
  const { primary, secondary } = currentPalette.value;
  switch (art) {
    case "sparkle":
      return [mixColors(primary, white, 0.33), secondary];
    case "gift":
      return [0xffffc06a, 0xffff5a3c];
    case "download":
      return [0xff5ae0a0, 0xff0e9f6e];
    case "history":
      return [0xff7cc8ff, 0xff3a63e8];
    default: {
      if (art === "star" || seed === null) return [mixColors(primary, white, 0.45), primary];
      const first = brandTinted(seedColors[seed % seedColors.length]!);
      return [first, mixColors(first, brandTinted(0xff3a0018), 0.22)];
    }
  }
}

const INTRO_SECONDS = 1.3;
const ease = cubicBezier(0.22, 1, 0.36, 1);

/**
 * How the glyph of a tile stands at a moment of its intro (0 to 1): each art has its own movement, and most
 * are wiped in from the lower left. Lengths are in units of the tile.
 */
export function entryMotion(art: NEntryArt, busy: boolean, intro: number): MotionStyle {
  if (intro >= 1) return {};
  const time = Math.max(intro, 0) * INTRO_SECONDS;
  const mask = art === "download" && !busy ? {} : wipe(ease(part(time, 0, 0.9)));
  if (busy) return { ...mask, transform: `scale(${1 + 0.18 * Math.sin(Math.PI * part(time, 0, 1))})` };
  switch (art) {
    case "sparkle": {
      const swing = Math.sin(Math.PI * part(time, 0.5, 0.8));
      return { ...mask, transform: `rotate(${-0.3 * swing}rad) scale(${1 + 0.2 * swing})` };
    }
    case "gift": {
      const x = part(time, 0.4, 0.8);
      const jump = x < 0.4 ? x / 0.4 : (1 - x) / 0.6;
      // Around its lower left corner.
      const turn = `translate(-50%, 50%) rotate(${-0.15 * jump}rad) translate(50%, -50%)`;
      return { ...mask, transform: `${shift(-4 * jump)} ${turn}` };
    }
    case "download": {
      const x = part(time, 0, 0.9);
      if (x >= 0.6) return { transform: shift(2 * (1 - (x - 0.6) / 0.4)) };
      const fallen = ease(x / 0.6);
      return { opacity: fallen, transform: shift(10 * fallen - 8) };
    }
    case "history":
      return { ...mask, transform: `rotate(${ease(part(time, 0, 1)) - 1}turn)` };
    case "star": {
      const swing = Math.sin(Math.PI * part(time, 0, 1));
      return { ...mask, transform: `rotate(${0.314 * swing}rad) scale(${1 + 0.18 * swing})` };
    }
    case "plain":
      return mask;
  }
}

/** How much of a stretch of time has passed, 0 to 1. */
function part(time: number, start: number, length: number): number {
  return Math.min(Math.max((time - start) / length, 0), 1);
}

function shift(units: number): string {
  return `translateY(calc(${units} * var(--unit)))`;
}

function wipe(revealed: number): MotionStyle {
  if (revealed >= 1) return {};
  const sharp = Math.min(Math.max(1.2 * revealed - 0.2, 0), 1);
  const soft = Math.min(sharp + 0.2, 1);
  return { "mask-image": `linear-gradient(to top right, white ${sharp * 100}%, transparent ${soft * 100}%)` };
}
