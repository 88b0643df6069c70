import { type ReactNode, useId, useLayoutEffect, useRef, useState } from "react";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { controlLabelsOf } from "../control-labels.ts";
import { glyphs } from "../glyphs.ts";
import { takeFirstFocus } from "./first-focus.tsx";
import styles from "./floating-sheet.module.css";
import { type PopupBuilder, pushPopup } from "./popup.tsx";

/** Shows a panel that floats over the whole app. `showAdaptiveSheet` chooses it where it fits. */
export function showFloatingSheet<R = void>(
  context: UiContext,
  builder: PopupBuilder<R>,
  title: string | null = null,
): Promise<R | undefined> {
  const barrier = { color: "var(--n-scrim)", dismissible: true, label: controlLabelsOf(context).dismiss };
  return pushPopup<R>(context, context.rootNavigator, { barrier }, (close) => (
    <NDesktopSheet title={title}>{builder(close)}</NDesktopSheet>
  ));
}

/**
 * A card in the middle of the window. When its content turns out to be too long for that, the card moves to the side
 * and takes the whole height; its content keeps its state.
 */
function NDesktopSheet({ title, children }: { title: string | null; children: ReactNode }) {
  const context = useUiContext();
  const scroller = useRef<HTMLDivElement>(null);
  const [docked, setDocked] = useState(false);
  const titleId = useId();
  useLayoutEffect(() => {
    const element = scroller.current!;
    const observer = new ResizeObserver(() => {
      // Both heights are rounded, so they may differ by 1.
      if (element.scrollHeight > element.clientHeight + 1) setDocked(true);
    });
    observer.observe(element);
    observer.observe(element.firstElementChild!);
    return () => observer.disconnect();
  }, []);
  return (
    <div className={`${styles.place} ${docked ? styles.docked : ""}`}>
      <div
        ref={takeFirstFocus}
        className={styles.sheet}
        role="dialog"
        aria-modal="true"
        aria-labelledby={title ? titleId : undefined}
        aria-label={title ? undefined : controlLabelsOf(context).options}
        tabIndex={-1}
      >
        <div className={styles.header}>
          <h2 id={titleId} className={styles.title}>
            {title}
          </h2>
          <NToolbarButton
            icon={glyphs.x}
            label={controlLabelsOf(context).close}
            onPressed={() => context.navigator.maybePop()}
          />
        </div>
        <div ref={scroller} className={styles.scroller}>
          <div className={styles.content}>{children}</div>
        </div>
      </div>
    </div>
  );
}
