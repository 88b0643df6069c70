/*
 * Shows a popover in the top layer and places it once from the anchor's box, again only when the
 * anchor ref or the spacing changes.
 */
import { type ReactNode, type RefObject, useLayoutEffect, useRef } from "react";
import { reducedMotion } from "../../../theme/motion.ts";
import { useTheme } from "../../use-theme.tsx";
import styles from "./hover-card.module.css";

/** A card above the whole app, centred below `anchor`. It takes no presses. */
export function HoverCard({ anchor, children }: { anchor: RefObject<HTMLElement | null>; children: ReactNode }) {
  const { spaceXs, spaceS } = useTheme().tokens;
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const card = element.current!;
    // Must come before the measuring: a popover that is not shown has no box, so offsetWidth would
    // be 0.
    card.showPopover();
    const { left, width, bottom } = anchor.current!.getBoundingClientRect();
    const furthest = innerWidth - card.offsetWidth - spaceS;
    // The outer max wins, so a card too wide for the window keeps its left margin and runs over on
    // the right.
    card.style.left = `${Math.max(Math.min(left + (width - card.offsetWidth) / 2, furthest), spaceS)}px`;
    card.style.top = `${bottom + 12 - spaceXs}px`;
    const rise = reducedMotion() ? 0 : 1.5 * spaceXs;
    card.animate(
      { opacity: [0, 1], transform: [`translateY(${rise}px)`, "none"] },
      { duration: 200, easing: "cubic-bezier(0, 0, 0.58, 1)" },
    );
  }, [anchor, spaceXs, spaceS]);
  return (
    <div ref={element} popover="manual" className={styles.card}>
      {children}
    </div>
  );
}
