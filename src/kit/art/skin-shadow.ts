import { cssColor } from "../../base/color.ts";
import type { NSkinShadow, SkinBoxShadow } from "../../theme/skins/css-values.ts";

/** The shadows around a box, as a value of `box-shadow`: the box itself stays clear, as glass must. */
export function cssOuterShadows(shadows: readonly SkinBoxShadow[]): string {
  if (shadows.length === 0) return "none";
  // A style sheet means a softer shadow by the same number.
  const blur = (value: number) => (value > 0 ? Math.round((1.1547 * value + 1) * 1000) / 1000 : 0);
  return shadows
    .map(({ x, y, blur: b, spread, color }) => `${x}px ${y}px ${blur(b)}px ${spread}px ${cssColor(color)}`)
    .join(", ");
}

/** The ring and the lit edges inside of a box, as a value of `box-shadow` for a layer in front of its content. */
export function cssInsetEdges({ ringColor, ringWidth, topEdgeColor, bottomEdgeColor }: NSkinShadow): string {
  const edges: string[] = [];
  if (bottomEdgeColor !== null) edges.push(`inset 0 -1px ${cssColor(bottomEdgeColor)}`);
  if (topEdgeColor !== null) edges.push(`inset 0 1px ${cssColor(topEdgeColor)}`);
  if (ringColor !== null && ringWidth > 0) edges.push(`inset 0 0 0 ${ringWidth}px ${cssColor(ringColor)}`);
  return edges.length > 0 ? edges.join(", ") : "none";
}
