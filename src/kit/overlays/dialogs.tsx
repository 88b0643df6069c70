import { type KeyboardEvent, type ReactNode, useId } from "react";
import { fontFamily, type TextStyle } from "../../theme/text-theme.ts";
import { rem } from "../../theme/theme-css.ts";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { measureText } from "../../toolkit/measure-text.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NCountdownButton } from "../content/controls/countdown-button.tsx";
import { controlLabelsOf } from "../control-labels.ts";
import { useTheme } from "../use-theme.tsx";
import styles from "./dialogs.module.css";
import { takeFirstFocus } from "./first-focus.tsx";
import { type PopupBuilder, pushPopup } from "./popup.tsx";

/** Shows a message that must be read. Settles when it has been closed, in whatever way. */
export async function showMessageDialog(context: UiContext, message: string, title: string): Promise<void> {
  await showDialog(context, (close) => <MessageDialog message={message} title={title} close={close} />);
}

function MessageDialog({ message, title, close }: { message: string; title: string; close: () => void }) {
  const { ok } = controlLabelsOf(useUiContext());
  return (
    <Dialog
      title={title}
      onEnter={() => close()}
      actions={<NActionButton label={ok} filled size="compact" onPressed={() => close()} />}
    >
      <p className={styles.message}>{message}</p>
    </Dialog>
  );
}

export interface ConfirmOptions {
  readonly title?: string | null;
  readonly cancelLabel?: string | null;
  readonly confirmLabel?: string | null;
  /** Stands under the message. */
  readonly details?: ReactNode;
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
  const build: PopupBuilder<boolean> = (close) => <ConfirmDialog message={message} options={options} close={close} />;
  return (await showDialog(context, build)) ?? false;
}

function ConfirmDialog(props: { message: string; options: ConfirmOptions; close: (answer: boolean) => void }) {
  const { message, options, close } = props;
  const labels = controlLabelsOf(useUiContext());
  const theme = useTheme();
  const confirmLabel = options.confirmLabel ?? labels.ok;
  const seconds = options.countdownSeconds;
  return (
    <Dialog
      title={options.title}
      actions={
        <>
          <NActionButton
            label={options.cancelLabel ?? labels.cancel}
            textOnly
            size="compact"
            onPressed={() => close(false)}
          />
          {seconds ? (
            <div style={{ width: countingWidth(confirmLabel, seconds, theme.text.labelLarge) }}>
              <NCountdownButton
                label={confirmLabel}
                tone="danger"
                seconds={seconds}
                countingLabel={options.countingLabel}
                onPressed={() => close(true)}
              />
            </div>
          ) : (
            <NActionButton label={confirmLabel} filled size="compact" onPressed={() => close(true)} />
          )}
        </>
      }
    >
      <p className={styles.message}>{message}</p>
      {options.details && <div className={styles.details}>{options.details}</div>}
    </Dialog>
  );
}

/** The button keeps this width, so that the dialog doesn't change its size while the label counts. */
function countingWidth(label: string, seconds: number, style: TextStyle): number {
  const text = `${label} (${seconds})`;
  const { size, weight, letterSpacing } = style;
  const widest = Math.max(
    measureText(text, { fontSize: rem(size), fontWeight: weight, letterSpacing, fontFamily }).width,
    measureText(text, { fontSize: rem(16), fontWeight: 600, letterSpacing, fontFamily }).width,
  );
  const limit = Math.max(deviceFacts.value.width - 120, 120);
  return Math.min(Math.max(widest + 56, 120), limit);
}

/** Shows a dialog over the whole app. Pressing beside it or going back dismisses it without an answer. */
export function showDialog<R>(context: UiContext, builder: PopupBuilder<R>): Promise<R | undefined> {
  const barrier = { color: "var(--dialog-barrier)", dismissible: true, label: controlLabelsOf(context).dismiss };
  return pushPopup(context, context.rootNavigator, { barrier }, builder);
}

/** The frame of every dialog: title and content, which scroll when they are long, and the buttons below. */
export function Dialog(props: {
  title?: string | null | undefined;
  /** Whether it has fields to fill in. */
  isForm?: boolean;
  /** For a dialog with a single answer: the Enter key gives it, too. */
  onEnter?: () => void;
  actions: ReactNode;
  children: ReactNode;
}) {
  const { title, isForm = false, onEnter, actions, children } = props;
  const id = useId();
  const names = {
    role: isForm ? "dialog" : "alertdialog",
    "aria-labelledby": title ? `${id}title` : `${id}content`,
    "aria-describedby": title && !isForm ? `${id}content` : undefined,
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // A key that has been held since before the dialog opened wasn't meant for it.
    if (!onEnter || event.key !== "Enter" || event.target !== event.currentTarget || event.repeat) return;
    // Or the key would also press the element that has the focus afterwards.
    event.preventDefault();
    onEnter();
  };
  return (
    <div className={styles.place}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its role is among the names. */}
      <div ref={takeFirstFocus} className={styles.dialog} tabIndex={-1} onKeyDown={onKeyDown} {...names}>
        <div className={styles.scroller}>
          {title && (
            <h2 id={`${id}title`} className={styles.title}>
              {title}
            </h2>
          )}
          <div id={`${id}content`}>{children}</div>
        </div>
        <div className={styles.actions}>{actions}</div>
      </div>
    </div>
  );
}
