/*
 * Shows a pressable pill in one of two looks, chosen by whether there is a count. The pill watches
 * the width of its parent to decide between the whole text and the bare number, and compares each
 * new count with the last one to know when to beat.
 */
import { useLayoutEffect, useRef, useState } from "react";
import { reducedMotion } from "../../../theme/motion.ts";
import { GradientFill } from "../../../theme/theme-provider.tsx";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import type { PressAction } from "../../press.tsx";
import { useWidth } from "../../shells/use-width.tsx";
import { fillBehindTexts } from "../../text-fill.ts";
import { useTheme } from "../../use-theme.tsx";
import { NTapArea } from "../controls/tap-area.tsx";
import styles from "./notice-pill.module.css";

/** With less room than this only the number is shown. */
const NARROW = 120;

/** A notice that can be pressed. With a `count` it glows, and beats whenever the number changes. */
export function NNoticePill(props: { text: string; onTap: PressAction; count?: number | null }) {
  // Null means no count at all; 0 is a count and still gets the highlighted look.
  const { text, onTap, count = null } = props;
  const { colors, tokens } = useTheme();
  const element = useRef<HTMLDivElement>(null);
  const parent = useRef<HTMLElement>(null);
  const [isNarrow, setNarrow] = useState(false);
  useLayoutEffect(() => {
    // Effects run in the order they are declared, so this stands before `useWidth` to have the
    // parent in the ref by then.
    parent.current = element.current!.parentElement;
  }, []);
  useWidth(parent, (width) => setNarrow(width < NARROW));

  // Starts with the first count, so the pill doesn't beat when it appears.
  const shownCount = useRef(count);
  useLayoutEffect(() => {
    const changed = count !== shownCount.current;
    // Stored before the early return, so that a change without a beat isn't taken for a new one
    // later. Going from null to 3 beats, from 3 to null doesn't.
    shownCount.current = count;
    if (!changed || count === null || reducedMotion()) return;
    element.current!.animate({ transform: ["scale(1)", "scale(1.08)", "scale(1)"] }, 200);
  }, [count]);

  const isHighlighted = count !== null;
  return (
    <div ref={element} className={styles.pill}>
      <NTapArea
        onTap={onTap}
        focusColor={colors.onPrimary}
        borderRadius={isHighlighted ? 999 : tokens.radiusL}
        cursor="pointer"
        aria-label={text}
        builder={() => (
          <>
            {isHighlighted ? (
              <span className={`${styles.content} ${styles.highlighted}`}>
                {tokens.actionGradient && (
                  <GradientFill gradient={fillBehindTexts(tokens.actionGradient)} className={styles.fill} />
                )}
                <span className={styles.dot} />
                <span className={styles.count}>{isNarrow ? count : text}</span>
              </span>
            ) : (
              <span className={styles.content}>
                <NIcon glyph={glyphs.arrowUp} className={styles.icon} />
                <span className={styles.text}>{text}</span>
              </span>
            )}
            <Ink />
          </>
        )}
      />
    </div>
  );
}
