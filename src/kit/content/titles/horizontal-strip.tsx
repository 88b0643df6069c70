/*
 * Lays out `itemCount` built items in a row that scrolls sideways, and offers arrow buttons for
 * paging while a mouse is over it. `useScroll` reports the scroller's position, from which `more`
 * records whether anything is hidden at either end. An arrow is drawn only when the mouse hovers
 * and its end has more; pressing it calls `page`, whose scrolling in turn updates `more`. The
 * `scroller` ref is shared by the scroll listener, the mouse drag and the paging, so all of them
 * act on the same element.
 */
import { Fragment, type PointerEvent, type ReactNode, useRef, useState } from "react";
import { reducedMotion } from "../../../theme/motion.ts";
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { controlLabelsOf } from "../../control-labels.ts";
import { type Glyph, glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { useScroll } from "../../use-scroll.tsx";
import { useTheme } from "../../use-theme.tsx";
import styles from "./horizontal-strip.module.css";
import { useMouseDrag } from "./mouse-drag.tsx";

/** A row of items that scrolls sideways. A mouse can drag it, and gets arrows that page on. */
export function NHorizontalStrip(props: {
  height: number;
  itemCount: number;
  itemBuilder: (index: number) => ReactNode;
}) {
  const { height, itemCount, itemBuilder } = props;
  const { tokens } = useTheme();
  const labels = controlLabelsOf(useUiContext());
  const scroller = useRef<HTMLDivElement>(null);
  const [isHovered, setHovered] = useState(false);
  const [more, setMore] = useState({ back: false, forward: false });
  const drag = useMouseDrag(scroller);

  // Turns the scroll position into two booleans, since the arrows need no more than that.
  useScroll(scroller, ({ scrollLeft, scrollWidth, clientWidth }) => {
    // Where texts run from right to left, the offset is negative.
    const offset = Math.abs(scrollLeft);
    // Half a pixel of tolerance absorbs fractional positions. With a content width of 1000, a view
    // of 400 and an offset of 599.6, 0.4 remains, which counts as the end.
    const next = { back: offset > 0.5, forward: scrollWidth - clientWidth - offset > 0.5 };
    // Handing back the old object lets React skip the render, so scrolling redraws the strip only
    // when an arrow appears or goes.
    setMore((old) => (old.back === next.back && old.forward === next.forward ? old : next));
  });

  // 1 pages towards the end of the row and -1 towards its start, whichever way texts run.
  const page = (direction: 1 | -1) => {
    const element = scroller.current!;
    const forward = getComputedStyle(element).direction === "rtl" ? -1 : 1;
    // Moves by slightly less than the visible width, so that items at the edge stay in view as a
    // landmark. From right to left, paging on gives a negative `left`: 1 * -1 * (400 - 24) is
    // -376, if `spaceXl` is 24.
    const left = direction * forward * (element.clientWidth - tokens.spaceXl);
    element.scrollBy({ left, behavior: reducedMotion() ? "instant" : "smooth" });
  };
  // Listening to moves as well as entering lets the arrows go when a finger or pen takes over from
  // the mouse.
  const follow = (event: PointerEvent) => setHovered(event.pointerType === "mouse");
  return (
    <div
      className={styles.strip}
      style={{ height }}
      onPointerEnter={follow}
      onPointerMove={follow}
      onPointerLeave={() => setHovered(false)}
    >
      <div ref={scroller} className={styles.scroller} {...drag}>
        <div className={styles.items}>
          {Array.from({ length: itemCount }, (_, i) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the place is all that is known of an item.
            <Fragment key={i}>{itemBuilder(i)}</Fragment>
          ))}
        </div>
      </div>
      {isHovered && more.back && (
        <Arrow glyph={glyphs.chevronLeft} label={labels.previousPage} side={styles.back!} onPress={() => page(-1)} />
      )}
      {isHovered && more.forward && (
        <Arrow glyph={glyphs.chevronRight} label={labels.nextPage} side={styles.forward!} onPress={() => page(1)} />
      )}
    </div>
  );
}

function Arrow(props: { glyph: Glyph; label: string; side: string; onPress: () => void }) {
  return (
    <button
      type="button"
      className={`${styles.arrow} ${props.side}`}
      title={props.label}
      aria-label={props.label}
      onClick={props.onPress}
    >
      <Ink />
      <NIcon glyph={props.glyph} size={20} />
    </button>
  );
}
