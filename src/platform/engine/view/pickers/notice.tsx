/*
 * Lays a text over the page as an overlay and settles with null once it is gone, so a caller can
 * return the promise as its own empty answer.
 */
import type { AskContext } from "./open-picker.tsx";
import styles from "./pickers.module.css";

const SHOWN_MS = 5000;

/** Shows a message for some seconds, or until the person goes on. */
export function showNotice({ ui, dress, below }: AskContext, text: string, withdrawn?: AbortSignal): Promise<null> {
  return new Promise((resolve) => {
    const hide = ui.overlays.insert(() =>
      dress(
        <p className={styles.notice} style={{ marginBlockEnd: below }} role="alert">
          {text}
        </p>,
      ),
    );
    const end = () => {
      clearTimeout(timer);
      removeEventListener("pointerdown", end, true);
      removeEventListener("keydown", end, true);
      hide();
      resolve(null);
    };
    const timer = setTimeout(end, SHOWN_MS);
    // Listening on the window while capturing hears a press before the elements below can stop it.
    // Removal in `end` must pass the same `true`.
    addEventListener("pointerdown", end, true);
    addEventListener("keydown", end, true);
    withdrawn?.addEventListener("abort", end);
  });
}
