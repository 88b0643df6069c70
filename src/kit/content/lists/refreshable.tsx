import { type ReactNode, type RefObject, useRef, useState } from "react";
import { easeOut } from "../../../toolkit/curves.ts";
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { useAnimation, useMotion } from "../../../toolkit/use-animation.tsx";
import { controlLabelsOf } from "../../control-labels.ts";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { runAction } from "../../press.tsx";
import { usePull } from "../../pull.tsx";
import { CircularProgress } from "../controls/circular-progress.tsx";
import styles from "./refreshable.module.css";

/**
 * Scrolls its content, and refreshes it when it is pulled down beyond its beginning. For keyboards and screen readers
 * there is a button, which appears when it gets the focus.
 */
export function Refreshable(props: {
  scroller: RefObject<HTMLDivElement | null>;
  /** Settles when the content is up to date, or can't be. */
  onRefresh: () => Promise<void>;
  children: ReactNode;
}) {
  const { scroller, onRefresh, children } = props;
  const context = useUiContext();
  const frame = useRef<HTMLDivElement>(null);
  const indicator = useRef<HTMLButtonElement>(null);
  const [atTop, setAtTop] = useState(true);
  const [refreshing, setRefreshing] = useState(false);
  const distance = useRef(0);
  /** How far the content is pulled down: from 1 on, letting go refreshes it. */
  const pulled = useAnimation({ durationMs: 200 });
  useMotion(indicator, pulled, (value) => ({
    opacity: Math.min(value, 1),
    transform: `translateY(${value * 52 - 52}px) rotate(${value * 0.75}turn)`,
  }));

  async function run() {
    setRefreshing(true);
    void pulled.animateTo(1, { durationMs: 120, curve: easeOut });
    try {
      await onRefresh();
    } finally {
      if (context.mounted) void pulled.animateTo(0, { durationMs: 200 }).then(() => setRefreshing(false));
    }
  }

  // Only while the content can be pulled: a listener for touches makes the browser wait before it scrolls.
  usePull(
    frame,
    atTop && !refreshing
      ? {
          canMove: (direction) => direction > 0,
          move(by) {
            distance.current = Math.max(distance.current + by, 0);
            pulled.value = 1.5 * (1 - Math.exp(-distance.current / 110));
          },
          end() {
            distance.current = 0;
            if (pulled.value >= 1) runAction(run);
            else void pulled.animateTo(0, { durationMs: 200, curve: easeOut });
          },
        }
      : null,
  );
  return (
    <div ref={frame} className={styles.frame}>
      <div
        ref={scroller}
        className={styles.scroller}
        onScroll={(event) => event.target === event.currentTarget && setAtTop(event.currentTarget.scrollTop <= 0)}
      >
        {children}
      </div>
      <div className={styles.place}>
        <button
          ref={indicator}
          type="button"
          className={styles.indicator}
          aria-label={controlLabelsOf(context).refresh}
          aria-busy={refreshing}
          onClick={() => !refreshing && runAction(run)}
          onFocus={() => {
            pulled.value = 1;
          }}
          onBlur={() => !refreshing && void pulled.animateTo(0, { durationMs: 200 })}
        >
          {refreshing ? <CircularProgress size={24} strokeWidth={2.5} /> : <NIcon glyph={glyphs.refreshCw} size={20} />}
        </button>
      </div>
    </div>
  );
}
