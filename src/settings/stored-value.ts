import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { SettingsTable } from "./settings-table.ts";
import { ShownAhead } from "./shown-ahead.ts";

/** How a value stands in the settings table. */
export interface StoredForm<T> {
  readonly key: string;
  /** The value until one is stored, and when the stored one can't be read. */
  readonly empty: T;
  /** May throw for a damaged text: then `empty` counts. */
  read(text: string): T;
  write(value: T): string;
  /** Joins a value that was set before the table was there with the one that the table has. */
  join(kept: T, stored: T): T;
}

/**
 * A value of a small store that lives in the settings table. It shows at once; when it can't be stored, the old one is
 * back and the promise fails.
 */
export class StoredValue<T> extends ChangeNotifier {
  readonly #form: StoredForm<T>;
  #table: SettingsTable | null = null;
  #kept: ShownAhead<{ readonly value: T }>;

  constructor(form: StoredForm<T>) {
    super();
    this.#form = form;
    this.#kept = this.#keep(form.empty);
  }

  /** The same object until it is replaced. */
  get value(): T {
    return this.#kept.values.value;
  }

  async load(table: SettingsTable): Promise<void> {
    const { key, empty, join } = this.#form;
    const stored = this.#read(await table.getSetting(key));
    const early = this.value;
    this.#table = table;
    this.#kept = this.#keep(stored);
    if (early === empty) this.notify();
    else logFailure(this.replace(join(early, stored)), `${key} not stored: `);
  }

  /** Settles when the value is stored. Before the table is there it is only kept. */
  async replace(value: T): Promise<void> {
    const table = this.#table;
    if (!table) return this.#kept.show({ value });
    const { key, write } = this.#form;
    await this.#kept.change({ value }, async () => table.setSetting(key, write(value)));
  }

  #keep(value: T): ShownAhead<{ readonly value: T }> {
    return new ShownAhead({ value }, () => this.notify());
  }

  #read(text: string | null): T {
    if (text === null) return this.#form.empty;
    try {
      return this.#form.read(text);
    } catch {
      return this.#form.empty;
    }
  }
}
