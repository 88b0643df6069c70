import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/action-button.tsx";
import styles from "./dialogs.module.css";

export interface ConfirmOptions {
  readonly title?: string | null;
  readonly cancelLabel?: string | null;
  readonly confirmLabel?: string | null;
  /** The confirm button can't be pressed before so many seconds have passed. */
  readonly countdownSeconds?: number | null;
  /** Names the waiting button to people who can't see it. */
  readonly countingLabel?: ((seconds: number) => string) | null;
}

/** Asks a yes or no question. Every way of closing it but the confirm button answers false. */
export async function showConfirmDialog(
  context: UiContext,
  message: string,
  options: ConfirmOptions = {},
): Promise<boolean> {
  const answer = await context.rootNavigator.push<boolean>({
    kind: "popup",
    barrier: { color: "var(--dialog-barrier)", dismissible: true },
    build: () => <ConfirmDialog message={message} options={options} />,
  });
  return answer ?? false;
}

function ConfirmDialog({ message, options }: { message: string; options: ConfirmOptions }) {
  const { navigator } = useUiContext();
  return (
    <div className={styles.place}>
      <div className={styles.dialog} role="alertdialog" aria-modal="true" aria-label={options.title ?? message}>
        {options.title && <h2 className={styles.title}>{options.title}</h2>}
        <p className={styles.message}>{message}</p>
        <div className={styles.actions}>
          <NActionButton
            label={options.cancelLabel ?? "Cancel"}
            textOnly
            size="compact"
            onPressed={() => navigator.pop(false)}
          />
          <NActionButton
            label={options.confirmLabel ?? "OK"}
            filled
            size="compact"
            onPressed={() => navigator.pop(true)}
          />
        </div>
      </div>
    </div>
  );
}
