import { cssColor, mixColors } from "../base/color.ts";
import type { LinearGradient } from "../base/gradient.ts";

/**
 * The gradient as a style sheet writes it for a box of this size.
 *
 * A style sheet measures its gradient line from corner to corner for a given angle; ours runs between two
 * points of the box, so both the angle and the places of the colours depend on the box.
 */
export function cssGradient(gradient: LinearGradient, width: number, height: number): string {
  const { begin, end, colors } = gradient;
  const dx = ((end[0] - begin[0]) * width) / 2;
  const dy = ((end[1] - begin[1]) * height) / 2;
  const length = Math.hypot(dx, dy);
  if (length === 0) return cssColorImage(gradient);
  const [ux, uy] = [dx / length, dy / length];
  const cssLength = Math.abs(width * ux) + Math.abs(height * uy);
  const startFromCenter = ((begin[0] * width) / 2) * ux + ((begin[1] * height) / 2) * uy;
  const stops = stopsOf(gradient).map((stop, i) => {
    const place = 0.5 + (startFromCenter + stop * length) / cssLength;
    return `${cssColor(colors[i]!)} ${round(place * 100)}%`;
  });
  return `linear-gradient(${round((Math.atan2(dx, -dy) * 180) / Math.PI)}deg, ${stops.join(", ")})`;
}

/** Like `cssGradient`, but right for every box; null unless the gradient runs straight from one edge to the other. */
export function cssGradientForAnyBox(gradient: LinearGradient): string | null {
  const { begin, end } = gradient;
  const across = begin[1] === end[1] && Math.abs(begin[0]) === 1 && begin[0] === -end[0];
  const down = begin[0] === end[0] && Math.abs(begin[1]) === 1 && begin[1] === -end[1];
  return across || down ? cssGradient(gradient, 100, 100) : null;
}

export function horizontalGradient(colors: readonly number[]): LinearGradient {
  return { begin: [-1, 0], end: [1, 0], colors, stops: null };
}

export function lerpGradient(from: LinearGradient, to: LinearGradient, t: number): LinearGradient {
  const mix = (a: number, b: number) => a + (b - a) * t;
  const stops = [...new Set([...stopsOf(from), ...stopsOf(to)])].sort((a, b) => a - b);
  return {
    begin: [mix(from.begin[0], to.begin[0]), mix(from.begin[1], to.begin[1])],
    end: [mix(from.end[0], to.end[0]), mix(from.end[1], to.end[1])],
    colors: stops.map((stop) => mixColors(colorAt(from, stop), colorAt(to, stop), t)),
    stops,
  };
}

function colorAt(gradient: LinearGradient, place: number): number {
  const stops = stopsOf(gradient);
  const after = stops.findIndex((stop) => stop >= place);
  if (after < 0) return gradient.colors.at(-1)!;
  if (after === 0 || stops[after] === place) return gradient.colors[after]!;
  const before = stops[after - 1]!;
  return mixColors(gradient.colors[after - 1]!, gradient.colors[after]!, (place - before) / (stops[after]! - before));
}

function stopsOf({ colors, stops }: LinearGradient): readonly number[] {
  return stops ?? colors.map((_, i) => i / (colors.length - 1));
}

function cssColorImage({ colors }: LinearGradient): string {
  const color = cssColor(colors.at(-1)!);
  return `linear-gradient(${color}, ${color})`;
}

function round(value: number): number {
  return Math.round(value * 1000) / 1000;
}
