import { useState } from "react";
import { NSpinner } from "../../art/spinner.tsx";
import type { PressAction } from "../../press.tsx";
import { NActionButton } from "../controls/action-button.tsx";
import styles from "./list-footer.module.css";

/**
 * The end of a list that loads more while it is scrolled: a spinner, a message, or what went wrong with a
 * button to try again. A busy footer that can try again offers it when loading takes too long.
 */
export function NListFooter(props: {
  /** Without one it shows the spinner. */
  message?: string | null;
  retryLabel?: string | null;
  onRetry?: PressAction | null;
  busy?: boolean;
}) {
  const { message, retryLabel, onRetry, busy = false } = props;
  const [revealed, setRevealed] = useState(false);
  const spins = !message || (busy && !revealed);
  return (
    <div className={styles.footer}>
      {spins ? (
        <NSpinner size={20} onTimeout={onRetry ? () => setRevealed(busy) : undefined} />
      ) : (
        <>
          <span className={styles.message}>{message}</span>
          {onRetry && (
            <NActionButton
              label={retryLabel ?? ""}
              size="compact"
              onPressed={() => {
                setRevealed(false);
                return onRetry();
              }}
            />
          )}
        </>
      )}
    </div>
  );
}
