/*
 * Wraps content in a scroller and shows at either edge whether more lies beyond, and separately
 * measures content for an owner that needs its height. Each scroll turns the element's
 * measurements into three flags, from which the hints are drawn. Pressed chevrons and the end of a
 * scroll both ask `scroll-steps.ts` for a target and move there through `scrollTo`, so the
 * resulting scroll updates the flags again.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { type Color, cssColor } from "../../../base/color.ts";
import { reducedMotion } from "../../../theme/motion.ts";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { useScroll } from "../../use-scroll.tsx";
import styles from "./scroll-hints.module.css";
import { pagedOffset, snappedOffset } from "./scroll-steps.ts";

export type NScrollHintStyle = "chevron" | "line";

/**
 * Scrolls its content and shows at the upper and lower edge whether there is more of it: as thin lines, or as
 * chevrons that page on. With a `snapStep` the content comes to rest on whole steps.
 */
export function NScrollHints(props: { color: Color; style: NScrollHintStyle; snapStep?: number; children: ReactNode }) {
  const { color, style, snapStep = 0, children } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const [shows, setShows] = useState({ top: false, bottom: false, overflows: false });
  const chevrons = style === "chevron";

  // Half a pixel of tolerance keeps fractional offsets from showing a hint at an end. `overflows`
  // stays true once it was, so the class that depends on it can't switch back and forth. Handing
  // back `old` when nothing differs spares a render on most scroll events.
  useScroll(scroller, ({ scrollTop, scrollHeight, clientHeight }) => {
    const max = scrollHeight - clientHeight;
    setShows((old) => {
      const next = { top: scrollTop > 0.5, bottom: scrollTop < max - 0.5, overflows: old.overflows || max > 0.5 };
      const same = old.top === next.top && old.bottom === next.bottom && old.overflows === next.overflows;
      return same ? old : next;
    });
  });

  useEffect(() => {
    const element = scroller.current!;
    if (snapStep <= 0) return;
    // The smooth scroll to the target ends in another `scrollend`. That one finds the content on
    // its step and gets null, which stops the cycle: with steps of 48, a rest at 130 leads to 144,
    // and 144 leads nowhere.
    const snap = () => {
      const target = snappedOffset(element.scrollTop, element.scrollHeight - element.clientHeight, snapStep);
      if (target !== null) scrollTo(element, target);
    };
    element.addEventListener("scrollend", snap);
    return () => element.removeEventListener("scrollend", snap);
  }, [snapStep]);

  const page = (direction: 1 | -1) => {
    const element = scroller.current!;
    const max = element.scrollHeight - element.clientHeight;
    scrollTo(element, pagedOffset(element.scrollTop, max, element.clientHeight, direction, snapStep));
  };

  const hint = (direction: 1 | -1, shown: boolean) => {
    if (!chevrons) return shown && <span className={`${styles.line} ${direction < 0 ? styles.top : styles.bottom}`} />;
    return (
      // Keyboards and screen readers reach the content without this button.
      <button
        type="button"
        tabIndex={-1}
        aria-hidden="true"
        className={`${styles.chevron} ${direction < 0 ? styles.top : styles.bottom} ${shown ? styles.shown : ""}`}
        onClick={() => page(direction)}
      >
        <NIcon glyph={direction < 0 ? glyphs.chevronUp : glyphs.chevronDown} />
      </button>
    );
  };
  return (
    <div className={styles.frame} style={{ color: cssColor(color) }}>
      <div ref={scroller} className={`${styles.scroller} ${chevrons && shows.overflows ? styles.roomy : ""}`}>
        <div className={styles.content}>{children}</div>
      </div>
      {hint(-1, shows.top)}
      {hint(1, shows.bottom)}
    </div>
  );
}

function scrollTo(element: HTMLElement, top: number): void {
  element.scrollTo({ top, behavior: reducedMotion() ? "instant" : "smooth" });
}

/** Tells its owner how high its content is, before the frame in which that has changed is shown. */
export function NHeightReporter({ onHeight, children }: { onHeight: (height: number) => void; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  const latest = useRef(onHeight);
  // Declared before the measuring effect, so the newest callback is in place when that one
  // reports, and a changed `onHeight` needs no new observer.
  useLayoutEffect(() => {
    latest.current = onHeight;
  });
  useLayoutEffect(() => {
    // Null differs from every height, so even a height of 0 is reported once.
    let reported: number | null = null;
    const report = () => {
      const { height } = element.current!.getBoundingClientRect();
      if (height === reported) return;
      reported = height;
      latest.current(height);
    };
    // Measured at once, so the owner can lay out before the first paint. The observer's own first
    // call then finds the same height and is dropped.
    report();
    const observer = new ResizeObserver(report);
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={element} className={styles.reporter}>
      {children}
    </div>
  );
}
