import { useLayoutEffect, useRef, useState } from "react";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { errorText } from "../../toolkit/error-reporter.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { type KeyboardKind, NTextField } from "../content/controls/text-field.tsx";
import { useProblem } from "../content/controls/use-problem.ts";
import { controlLabelsOf } from "../control-labels.ts";
import { Dialog, showDialog } from "./dialogs.tsx";
import styles from "./prompts.module.css";

/** Says what is wrong with an answer; null when it is accepted. It may also act on the answer, such as save it. */
export type PromptCheck<Answer> = (answer: Answer) => Promise<string | null> | string | null;

/**
 * Asks for one line of text, and closes only when `validator` accepts it. Answers it as typed, or undefined when the
 * question was dismissed. With `suggested`, the first letter that is typed replaces the whole initial text.
 */
export function promptForText(
  context: UiContext,
  label: string,
  title: string,
  {
    initialText = "",
    suggested = false,
    validator,
  }: { initialText?: string; suggested?: boolean; validator?: PromptCheck<string> } = {},
): Promise<string | undefined> {
  releaseKeyboard();
  return showDialog<string>(context, (close) => (
    <TextPrompt {...{ label, title, initialText, suggested, validator, close }} />
  ));
}

function TextPrompt(props: {
  label: string;
  title: string;
  initialText: string;
  suggested: boolean;
  validator: PromptCheck<string> | undefined;
  close: (text?: string) => void;
}) {
  const { label, title, initialText, suggested, validator, close } = props;
  const labels = controlLabelsOf(useUiContext());
  const [controllers] = useState(() => [new ValueNotifier(initialText)] as const);
  const [controller] = controllers;
  const { busy, error, submit } = useSubmit(controllers, () => controller.value, validator, close);
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    if (suggested) field.current?.select();
  }, [suggested]);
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
        <span aria-hidden="true">{label}</span>
        <NTextField
          ref={field}
          controller={controller}
          semanticLabel={label}
          error={error}
          enabled={!busy}
          autofocus
          onSubmitted={submit}
        />
      </div>
    </Dialog>
  );
}

export interface PromptField {
  readonly label: string;
  readonly initialText: string;
  readonly keyboard?: KeyboardKind;
}

export type PromptValidator = PromptCheck<readonly string[]>;

/**
 * Asks for several texts at once, and closes only when `validator` accepts them. Answers them as typed, or undefined
 * when the question was dismissed.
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
  const labels = controlLabelsOf(useUiContext());
  const [controllers] = useState(() => fields.map((field) => new ValueNotifier(field.initialText)));
  const { busy, error, submit } = useSubmit(controllers, () => controllers.map(({ value }) => value), validator, close);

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
            onSubmitted={i === fields.length - 1 ? submit : undefined}
          />
        ))}
      </div>
    </Dialog>
  );
}

/** Closes the prompt with its answer, or says what is wrong with that. */
function useSubmit<Answer>(
  controllers: readonly ValueNotifier<string>[],
  read: () => Answer,
  check: PromptCheck<Answer> | undefined,
  close: (answer: Answer) => void,
) {
  const context = useUiContext();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useProblem(controllers);

  async function submit() {
    if (busy) return;
    const answer = read();
    if (!check) return close(answer);
    setBusy(true);
    let problem: string | null;
    try {
      problem = await check(answer);
    } catch (thrown) {
      problem = errorText(thrown);
    }
    if (!context.mounted) return;
    if (problem === null) return close(answer);
    setBusy(false);
    setError(problem);
  }
  return { busy, error, submit };
}

/** Takes the focus from a field on the page below: it would bring the keyboard back when the question is answered. */
function releaseKeyboard(): void {
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && focused.matches("input, textarea, [contenteditable]")) focused.blur();
}
