/*
 * Shows a message over everything and resolves with null when it goes: after a while, at the next
 * press or key, or when the page withdraws it.
 */
import type { UiContext } from "../../../../toolkit/ui-context.ts";
import styles from "./pickers.module.css";

const SHOWN_MS = 5000;

/** Says why a form can't be sent yet, until the person goes on. */
export function showComplaint(ui: UiContext, text: string, withdrawn: AbortSignal): Promise<null> {
  return new Promise((resolve) => {
    const hide = ui.overlays.insert(() => (
      <p className={styles.complaint} role="alert">
        {text}
      </p>
    ));
    const end = () => {
      clearTimeout(timer);
      // Needs the same capture flag as when it was added, or the listener would stay.
      removeEventListener("pointerdown", end, true);
      removeEventListener("keydown", end, true);
      hide();
      resolve(null);
    };
    const timer = setTimeout(end, SHOWN_MS);
    // Capturing on the window hears the press even if an element below stops it.
    addEventListener("pointerdown", end, true);
    addEventListener("keydown", end, true);
    withdrawn.addEventListener("abort", end);
  });
}
