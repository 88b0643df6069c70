import { type InputHTMLAttributes, type KeyboardEvent, type ReactNode, type Ref, useId } from "react";
import type { ValueNotifier } from "../../../toolkit/change-notifier.ts";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import { useValue } from "../../../toolkit/use-value.ts";
import { runAction } from "../../press.tsx";
import styles from "./text-field.module.css";

export type KeyboardKind = "text" | "email" | "url" | "number" | "phone";

const inputModes = { text: "text", email: "email", url: "url", number: "numeric", phone: "tel" } as const;

/** One line of text in a form. The owner keeps the text in `controller`, reads it there and may change it. */
export function NTextField(props: {
  controller: ValueNotifier<string>;
  label?: string | null;
  /** Stands in the field while it is empty. */
  hint?: string | null;
  /** Stands under the field unless there is an error. */
  note?: string | null;
  error?: string | null;
  /** Names the field to people who can't see it, where no label does. */
  semanticLabel?: string;
  /** Hides the text behind dots. */
  obscure?: boolean;
  keyboard?: KeyboardKind;
  /** What the browser may fill in, such as "one-time-code". */
  autofill?: InputHTMLAttributes<HTMLInputElement>["autoComplete"];
  /** What the keyboard's action key does; "next" moves on to the next field. */
  inputAction?: "next" | "done" | "go" | "search" | "send";
  onSubmitted?: ((text: string) => unknown) | null;
  maxLength?: number;
  trailing?: ReactNode;
  /** Without it nothing can be typed; the focus stays. */
  enabled?: boolean;
  autofocus?: boolean;
  ref?: Ref<HTMLInputElement>;
}) {
  const { controller, label, hint, note, error, obscure = false, keyboard = "text", inputAction = "done" } = props;
  const { onSubmitted, enabled = true } = props;
  const text = useValue(controller);
  const id = useId();
  const below = error || note;

  const submit = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
    const field = event.currentTarget;
    event.preventDefault();
    if (!enabled) return;
    if (inputAction === "next") fieldAfter(field)?.focus();
    // A phone's keyboard has done its work and would hide the answer; a desktop keeps its place.
    else if (!deviceFacts.value.hasMouse) field.blur();
    runAction(() => onSubmitted?.(controller.value));
  };
  return (
    <div className={`${styles.field} ${error ? styles.wrong : ""} ${enabled ? "" : styles.disabled}`}>
      <div className={styles.box}>
        <label className={styles.entry}>
          {label && <span className={`${styles.label} ${text || hint ? styles.raised : ""}`}>{label}</span>}
          <input
            ref={props.ref}
            value={text}
            onChange={(event) => {
              controller.value = event.target.value;
            }}
            onKeyDown={submit}
            type={obscure ? "password" : "text"}
            inputMode={inputModes[keyboard]}
            placeholder={hint ?? undefined}
            // Browsers offer to keep passwords that are merely "off", and would open a private space for anybody.
            autoComplete={props.autofill ?? (props.obscure ? "one-time-code" : "off")}
            autoCorrect="off"
            autoCapitalize={obscure || keyboard !== "text" ? "none" : undefined}
            spellCheck={!obscure && keyboard === "text"}
            enterKeyHint={inputAction}
            maxLength={props.maxLength}
            readOnly={!enabled}
            aria-disabled={!enabled || undefined}
            // biome-ignore lint/a11y/noAutofocus: a dialog that asks for a text starts with its field.
            autoFocus={props.autofocus}
            aria-label={props.semanticLabel}
            aria-invalid={Boolean(error)}
            aria-describedby={below ? id : undefined}
          />
        </label>
        {props.trailing}
      </div>
      {below && (
        <span id={id} className={styles.below} role={error ? "alert" : undefined}>
          {below}
        </span>
      )}
    </div>
  );
}

function fieldAfter(field: HTMLElement): HTMLElement | undefined {
  const fields = [...document.querySelectorAll<HTMLElement>("input:enabled, textarea:enabled")];
  return fields.slice(fields.indexOf(field) + 1).find((other) => other.checkVisibility() && !other.closest("[inert]"));
}
