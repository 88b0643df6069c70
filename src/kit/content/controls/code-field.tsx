import { type Ref, useEffect, useState } from "react";
import type { ValueNotifier } from "../../../toolkit/change-notifier.ts";
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { useOwned, useSelected } from "../../../toolkit/use-value.ts";
import { runAction } from "../../press.tsx";
import { CircularProgress } from "./circular-progress.tsx";
import styles from "./code-field.module.css";
import { NCountdown } from "./countdown.ts";
import { NTextField } from "./text-field.tsx";

/** Takes a code that was sent to the person, and asks for a new one no sooner than it may. */
export function NCodeField(props: {
  controller: ValueNotifier<string>;
  /** The address that gets the code, as it is being typed. A changed address may get a code at once. */
  sentTo?: ValueNotifier<string>;
  label: string;
  hint?: string | null;
  /** Stands under the field unless there is an error. */
  note?: string | null;
  requestLabel: string;
  resendLabel: (seconds: number) => string;
  /** Sends a code; answers the seconds until the next one may be asked for. The caller shows its failures. */
  onRequestCode: () => Promise<number | null>;
  errorText?: string | null;
  /** Whether a code can be asked for. Typing is always possible. */
  enabled?: boolean;
  onSubmitted?: ((text: string) => unknown) | null;
  textInputAction?: "next" | "done";
  ref?: Ref<HTMLInputElement>;
}) {
  const { sentTo, requestLabel, resendLabel, onRequestCode, enabled = true } = props;
  const context = useUiContext();
  const countdown = useOwned(() => new NCountdown());
  const remaining = useSelected(countdown, () => countdown.remaining);
  const [busy, setBusy] = useState(false);
  useEffect(() => sentTo?.subscribe(() => countdown.remaining >= 1 && countdown.start(0)), [sentTo, countdown]);

  async function requestCode() {
    if (busy || countdown.remaining >= 1) return;
    setBusy(true);
    const address = sentTo?.value;
    try {
      const seconds = await onRequestCode();
      if (context.mounted && seconds !== null && seconds > 0 && sentTo?.value === address) countdown.start(seconds);
    } finally {
      if (context.mounted) setBusy(false);
    }
  }
  return (
    <NTextField
      ref={props.ref}
      controller={props.controller}
      label={props.label}
      hint={props.hint}
      note={props.note}
      error={props.errorText}
      keyboard="number"
      autofill="one-time-code"
      maxLength={16}
      inputAction={props.textInputAction}
      onSubmitted={props.onSubmitted}
      trailing={
        <button
          type="button"
          className={styles.request}
          disabled={!enabled || remaining >= 1}
          aria-busy={busy}
          onClick={() => runAction(requestCode)}
        >
          {busy ? (
            <CircularProgress size={18} label={requestLabel} />
          ) : remaining < 1 ? (
            requestLabel
          ) : (
            resendLabel(remaining)
          )}
        </button>
      }
    />
  );
}
