import { ChangeNotifier, ValueNotifier } from "../toolkit/change-notifier.ts";

/** What is wrong, by field; "form" is for what no field is to blame for. */
export type FormErrors<Field extends string> = Partial<Record<Field | "form", string | null>>;

/**
 * What somebody types into a form, what is wrong with it, and whether it is being sent.
 *
 * Editing a field takes away its error and that of the form.
 */
export class AccountForm<Field extends string> extends ChangeNotifier {
  readonly fields: Readonly<Record<Field, ValueNotifier<string>>>;
  #errors: FormErrors<Field> = {};
  #busy = false;
  #refusals = 0;

  constructor(texts: Readonly<Record<Field, string>>) {
    super();
    const names = Object.keys(texts) as Field[];
    this.fields = Object.fromEntries(names.map((name) => [name, new ValueNotifier(texts[name])])) as typeof this.fields;
    for (const name of names) this.fields[name].subscribe(() => this.#onEdited(name));
  }

  get busy(): boolean {
    return this.#busy;
  }

  /** How often the form has been found wrong. */
  get refusals(): number {
    return this.#refusals;
  }

  errorOf(name: Field | "form"): string | null {
    return this.#errors[name] ?? null;
  }

  /** Shows these errors and no others. Answers whether there are none. */
  show(errors: FormErrors<Field>): boolean {
    const isRight = Object.values(errors).every((error) => !error);
    this.#errors = errors;
    if (!isRight) this.#refusals++;
    this.notify();
    return isRight;
  }

  /** Does the work unless some is being done already. A failure becomes the errors that `explain` makes of it. */
  async run(work: () => Promise<unknown>, explain: (error: unknown) => FormErrors<Field>): Promise<void> {
    if (this.#busy) return;
    this.#busy = true;
    this.notify();
    try {
      await work();
    } catch (error) {
      this.#errors = explain(error);
      this.#refusals++;
    } finally {
      this.#busy = false;
      this.notify();
    }
  }

  #onEdited(name: Field): void {
    if (!this.#errors[name] && !this.#errors.form) return;
    this.#errors = { ...this.#errors, [name]: null, form: null };
    this.notify();
  }
}
