import type { Glyph } from "../kit/glyphs.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";

/** One row of the panel below a search box. */
export interface SuggestionItem {
  /** Unique in the panel. */
  readonly id: string;
  readonly text: string;
  readonly onTap: () => unknown;
  /** What was typed: it is shown in bold where the text contains it. */
  readonly highlight?: string;
  readonly subtitle?: string;
  readonly image?: PictureSource | null;
  /** Leaves room for a picture even without one. */
  readonly showThumbnail?: boolean;
  readonly rank?: number;
  /** Stands in place of the picture. */
  readonly icon?: Glyph;
}

export interface SuggestionSection {
  readonly title?: string;
  readonly chips?: readonly string[];
  readonly onChipTap?: (text: string) => unknown;
  readonly items?: readonly SuggestionItem[];
}

/** The rows that the arrow keys go through. */
export function countSuggestionItems(sections: readonly SuggestionSection[]): number {
  return sections.reduce((count, { items = [] }) => count + items.length, 0);
}
