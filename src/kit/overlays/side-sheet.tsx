/*
 * Wraps the caller's content in a modal panel with a heading and pushes it as a popup route on the
 * navigator of `context`. The content receives `close`, which pops that route with a result, but
 * only while it is the current one.
 */
import { type ReactNode, useId } from "react";
import { easeOut } from "../../toolkit/curves.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { controlLabelsOf } from "../control-labels.ts";
import { takeFirstFocus } from "./first-focus.tsx";
import { type PopupBuilder, pushPopup } from "./popup.tsx";
import styles from "./side-sheet.module.css";

const TRANSITION_MS = 250;

/** Shows a sheet at the right edge, as high as the page: for screens that are wider than tall. */
export function showSideSheet<R = void>(
  context: UiContext,
  builder: PopupBuilder<R>,
  title: string,
): Promise<R | undefined> {
  const barrier = { color: "var(--sheet-barrier)", dismissible: true, label: controlLabelsOf(context).dismiss };
  // Eased progress 0 puts the sheet 300px to the right, 0.5 puts it at 150px, and 1 in its place.
  const motion = (progress: number) => ({ transform: `translateX(${(1 - easeOut(progress)) * 300}px)` });
  return pushPopup<R>(context, context.navigator, { transitionMs: TRANSITION_MS, motion, barrier }, (close) => (
    <SideSheet title={title}>{builder(close)}</SideSheet>
  ));
}

function SideSheet({ title, children }: { title: string; children: ReactNode }) {
  // Unique for each sheet, so `aria-labelledby` finds its own title even when two are open.
  const id = useId();
  return (
    <div className={styles.place}>
      <div
        ref={takeFirstFocus}
        className={styles.sheet}
        role="dialog"
        aria-modal="true"
        aria-labelledby={id}
        tabIndex={-1}
      >
        <h2 id={id} className={styles.title}>
          {title}
        </h2>
        <div className={styles.content}>{children}</div>
      </div>
    </div>
  );
}
