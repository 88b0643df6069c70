/*
 * Works out the columns, margin and tile proportions of a poster grid from an element's measured
 * width, the theme's spacing and the text scale.
 */
import { type RefObject, useState } from "react";
import { useWidth } from "../../kit/shells/use-width.tsx";
import { useTextScale, useTheme } from "../../kit/use-theme.tsx";
import type { AppTheme } from "../../theme/app-theme.ts";

const FEWEST_COLUMNS = 3;
const TILE_WIDTH = 130;

/** How the posters of films stand in the room that an element has. */
export function useVideoGrid(frame: RefObject<HTMLElement | null>) {
  const theme = useTheme();
  const textScale = useTextScale();
  const [width, setWidth] = useState(0);
  useWidth(frame, setWidth);
  return videoGridLayout(width, theme, textScale);
}

function videoGridLayout(width: number, { tokens, text }: AppTheme, textScale: number) {
  const { spaceL: margin, spaceM: gap, spaceS } = tokens;
  // One gap is added because n tiles have only n - 1 gaps between them: with margin 16 and gap 12,
  // a width of 600 gives floor(580 / 142) = 4.
  const columns = Math.max(FEWEST_COLUMNS, Math.floor((width - 2 * margin + gap) / (gap + TILE_WIDTH)));
  const tile = (width - 2 * margin - gap * (columns - 1)) / columns;
  const texts = (2 * text.bodyMedium.lineHeight + text.bodySmall.lineHeight) * textScale;
  return { columns, margin, childAspectRatio: tile / (tile * 1.5 + spaceS + texts) };
}
