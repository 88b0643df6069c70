import type { UiContext } from "../../toolkit/ui-context.ts";

/** The dialogs with which services ask the person. Closing one without an answer counts as a no. */
export interface PromptScreen {
  /** The context of the browser page, which may have gone by the time of an answer. */
  readonly context: UiContext;
  showMessage(message: string, title: string): Promise<void>;
  confirm(
    message: string,
    labels?: { title?: string | null; confirmLabel?: string | null; cancelLabel?: string | null },
  ): Promise<boolean>;
  promptForText(label: string, title: string, initialText: string): Promise<string | undefined>;
  choose<T>(
    options: readonly (readonly [value: T, label: string])[],
    current: T,
    title: string,
  ): Promise<T | undefined>;
  showToast(text: string, tone: "normal" | "error"): void;
}
