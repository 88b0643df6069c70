/*
 * Draws a gradient cover from a title's colours and, unless told not to, fits the title into it.
 * The text needs two steps: `CoverTitle` first renders an empty frame that `useBox` can measure,
 * then `fitTitle` picks the padding, text style, line limit and whether the subtitle has room.
 * `fontOf` serves both measuring and drawing, so the two must agree for the fit to hold.
 */
import { type CSSProperties, useRef } from "react";
import { cssColor } from "../../../base/color.ts";
import type { AppTheme } from "../../../theme/app-theme.ts";
import { fontFamily, type TextStyle } from "../../../theme/text-theme.ts";
import { rem } from "../../../theme/theme-css.ts";
import { measureText } from "../../../toolkit/measure-text.tsx";
import type { PictureSize } from "../../../toolkit/picture-cache.ts";
import { useBox } from "../../use-box.tsx";
import { useTextScale, useTheme } from "../../use-theme.tsx";
import { coverColors } from "./covers.ts";
import styles from "./title-cover.module.css";

/**
 * Passed on whole from the cover to `CoverTitle` and `fitTitle`; the two reserve flags change only
 * the padding, never what is drawn at the edges.
 */
interface CoverText {
  readonly title: string;
  readonly subtitle?: string | null | undefined;
  /** Leave room for what lies over the cover's upper or lower edge. */
  readonly reserveTop?: boolean;
  readonly reserveBottom?: boolean;
}

/** Stands in for a picture that a title doesn't have: two colours of its own, and its name unless `showText` is off. */
export function NTitleCover({ showText = true, ...text }: CoverText & { showText?: boolean }) {
  const [first, last] = coverColors(text.title).map(cssColor);
  return (
    <span className={styles.cover} style={{ background: `linear-gradient(to bottom right, ${first}, ${last})` }}>
      {showText && <CoverTitle {...text} />}
    </span>
  );
}

/**
 * The frame is rendered even before there is a box, because its ref is what gets measured. It is
 * hidden from screen readers, so whatever holds the cover has to name the title.
 */
function CoverTitle(text: CoverText) {
  const theme = useTheme();
  const textScale = useTextScale();
  const frame = useRef<HTMLSpanElement>(null);
  const box = useBox(frame);
  // Stays null until the frame has a size, and so no text is drawn in a style that might then
  // change.
  const fit = box && fitTitle(text, box, theme, textScale);
  return (
    <span ref={frame} className={styles.frame} style={fit?.insets} aria-hidden="true">
      {fit && (
        <span className={styles.title} style={{ ...fontOf(fit.style), WebkitLineClamp: fit.lines }}>
          {text.title}
        </span>
      )}
      {fit?.withSubtitle && <span className={styles.subtitle}>{text.subtitle}</span>}
    </span>
  );
}

/** The largest style in which the whole title has its place. */
function fitTitle(text: CoverText, box: PictureSize, { text: styles, tokens }: AppTheme, textScale: number) {
  const { spaceXs, spaceS, spaceM } = tokens;
  // The room for a label at an edge: with `spaceS` 8, `spaceXs` 4, a line height of 16 and a text
  // scale of 1.5, that is 8 + 8 + 24 = 40 pixels.
  const pill = spaceS + 2 * spaceXs + styles.labelSmall.lineHeight * textScale;
  const [top, bottom] = [text.reserveTop ? pill : spaceM, text.reserveBottom ? pill : spaceM];
  const insets: CSSProperties = { padding: `${top}px ${spaceM}px ${bottom}px` };
  // A box narrower than its own padding gives 0 here and not a negative width.
  const width = Math.max(box.width - 2 * spaceM, 0);
  const height = Math.max(box.height - top - bottom, 0);
  // The order matters: the first style that fits wins, so they must run from the largest to the
  // smallest.
  for (const style of [styles.titleMedium, styles.titleSmall, styles.labelMedium]) {
    const size = measureText(text.title, fontOf(style), width);
    // Both limits count: a title of three lines is refused even where the height would hold it.
    if (size.lines > 2 || size.height > height) continue;
    const subtitleHeight = spaceXs + styles.labelSmall.lineHeight * textScale;
    // `lines` is the upper limit and not the measured count, so a title of one line gets 2 as
    // well. The subtitle needs its full height: 60 pixels hold a title of 40 and a subtitle of 20,
    // but 59 do not.
    return { insets, style, lines: 2, withSubtitle: Boolean(text.subtitle) && height >= size.height + subtitleHeight };
  }
  const style = styles.labelMedium;
  // No style held the whole title, so the smallest is cut to the lines that fit, at least one and
  // at most two. A height of 40 with lines of 16 gives 2; a height of 10 still gives 1.
  const lines = Math.min(Math.max(Math.floor(height / (style.lineHeight * textScale)), 1), 2);
  return { insets, style, lines, withSubtitle: false };
}

function fontOf({ size, lineHeight, letterSpacing }: TextStyle) {
  return { fontFamily, fontSize: rem(size), fontWeight: 700, lineHeight: rem(lineHeight), letterSpacing };
}
