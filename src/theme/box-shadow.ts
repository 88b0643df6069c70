import { type Color, cssColor, mixColors } from "../base/color.ts";

export interface BoxShadow {
  readonly x: number;
  readonly y: number;
  readonly blur: number;
  /** By how much it is larger than its box. */
  readonly spread?: number;
  readonly color: Color;
}

/**
 * Shadows as a style sheet writes them, the first one in front.
 *
 * The same blur number means a softer shadow here than in a style sheet: its sigma is 0.57735 b + 0.5,
 * that of `box-shadow` half its blur.
 */
export function cssShadows(shadows: readonly BoxShadow[]): string {
  if (shadows.length === 0) return "none";
  const blur = (value: number) => (value > 0 ? Math.round((1.1547 * value + 1) * 1000) / 1000 : 0);
  return shadows
    .map(({ x, y, blur: b, spread, color }) => {
      return `${x}px ${y}px ${blur(b)}px ${spread ? `${spread}px ` : ""}${cssColor(color)}`;
    })
    .join(", ");
}

/** Mixes the shadows in pairs. Where one side has more, the surplus ones grow out of the box or shrink into it. */
export function lerpShadows(from: readonly BoxShadow[], to: readonly BoxShadow[], t: number): readonly BoxShadow[] {
  if (from === to) return from;
  return Array.from({ length: Math.max(from.length, to.length) }, (_, i) => {
    const a = from[i] ?? nothingLike(to[i]!);
    const b = to[i] ?? nothingLike(from[i]!);
    const mix = (x: number, y: number) => x + (y - x) * t;
    const spread = a.spread || b.spread ? { spread: mix(a.spread ?? 0, b.spread ?? 0) } : {};
    const color = mixColors(a.color, b.color, t);
    return { x: mix(a.x, b.x), y: mix(a.y, b.y), blur: mix(a.blur, b.blur), ...spread, color };
  });
}

function nothingLike({ color }: BoxShadow): BoxShadow {
  return { x: 0, y: 0, blur: 0, color };
}
