import { useState } from "react";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { errorText } from "../../toolkit/error-reporter.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/action-button.tsx";
import { type KeyboardKind, NTextField } from "../content/text-field.tsx";
import { controlLabelsOf } from "../control-labels.ts";
import { Dialog, showDialog } from "./dialogs.tsx";
import styles from "./prompts.module.css";

/** Asks for one line of text. Answers it as typed, or undefined when the question was dismissed. */
export function promptForText(
  context: UiContext,
  label: string,
  title: string,
  { initialText = "" }: { initialText?: string } = {},
): Promise<string | undefined> {
  releaseKeyboard();
  return showDialog<string>(context, (close) => (
    <TextPrompt label={label} title={title} initialText={initialText} close={close} />
  ));
}

function TextPrompt(props: { label: string; title: string; initialText: string; close: (text?: string) => void }) {
  const { label, title, initialText, close } = props;
  const labels = controlLabelsOf(useUiContext());
  const [controller] = useState(() => new ValueNotifier(initialText));
  return (
    <Dialog
      isForm
      title={title}
      actions={
        <>
          <NActionButton label={labels.cancel} textOnly size="compact" onPressed={() => close()} />
          <NActionButton label={labels.ok} filled size="compact" onPressed={() => close(controller.value)} />
        </>
      }
    >
      <div className={styles.fields}>
        <span aria-hidden="true">{label}</span>
        <NTextField controller={controller} semanticLabel={label} autofocus />
      </div>
    </Dialog>
  );
}

export interface PromptField {
  readonly label: string;
  readonly initialText: string;
  readonly keyboard?: KeyboardKind;
}

/** Says what is wrong with the texts, or null when they can be taken. */
export type PromptValidator = (texts: readonly string[]) => Promise<string | null> | string | null;

/**
 * Asks for several texts at once and lets go of them only when `validator` finds nothing wrong. Answers them
 * as typed, or undefined when the question was dismissed.
 */
export function promptForTexts(
  context: UiContext,
  fields: readonly PromptField[],
  title: string,
  { validator }: { validator?: PromptValidator } = {},
): Promise<readonly string[] | undefined> {
  releaseKeyboard();
  return showDialog<readonly string[]>(context, (close) => (
    <TextsPrompt fields={fields} title={title} validator={validator} close={close} />
  ));
}

function TextsPrompt(props: {
  fields: readonly PromptField[];
  title: string;
  validator: PromptValidator | undefined;
  close: (texts?: readonly string[]) => void;
}) {
  const { fields, title, validator, close } = props;
  const context = useUiContext();
  const labels = controlLabelsOf(context);
  const [controllers] = useState(() => fields.map((field) => new ValueNotifier(field.initialText)));
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);

  async function submit() {
    if (busy) return;
    const texts = controllers.map((controller) => controller.value);
    setBusy(true);
    let problem: string | null;
    try {
      problem = (await validator?.(texts)) ?? null;
    } catch (thrown) {
      problem = errorText(thrown);
    }
    if (!context.mounted) return;
    if (problem === null) close(texts);
    else {
      setBusy(false);
      setError(problem);
    }
  }

  return (
    <Dialog
      isForm
      title={title}
      actions={
        <>
          <NActionButton label={labels.cancel} textOnly size="compact" onPressed={busy ? null : () => close()} />
          <NActionButton label={labels.ok} filled size="compact" busy={busy} onPressed={submit} />
        </>
      }
    >
      <div className={styles.fields}>
        {fields.map((field, i) => (
          <NTextField
            key={field.label}
            controller={controllers[i]!}
            label={field.label}
            keyboard={field.keyboard}
            inputAction={i < fields.length - 1 ? "next" : "done"}
            error={i === fields.length - 1 ? error : null}
            enabled={!busy}
          />
        ))}
      </div>
    </Dialog>
  );
}

/** A field on the page below would bring the keyboard back as soon as the question is answered. */
function releaseKeyboard(): void {
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && focused.matches("input, textarea, [contenteditable]")) focused.blur();
}
