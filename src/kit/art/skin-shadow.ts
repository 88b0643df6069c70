import { cssColor } from "../../base/color.ts";
import type { NSkinShadow } from "../../theme/skins/css-values.ts";

/** The ring and the lit edges inside of a box, as a value of `box-shadow` for a layer in front of its content. */
export function cssInsetEdges({ ringColor, ringWidth, topEdgeColor, bottomEdgeColor }: NSkinShadow): string {
  const edges: string[] = [];
  if (bottomEdgeColor !== null) edges.push(`inset 0 -1px ${cssColor(bottomEdgeColor)}`);
  if (topEdgeColor !== null) edges.push(`inset 0 1px ${cssColor(topEdgeColor)}`);
  if (ringColor !== null && ringWidth > 0) edges.push(`inset 0 0 0 ${ringWidth}px ${cssColor(ringColor)}`);
  return edges.length > 0 ? edges.join(", ") : "none";
}
