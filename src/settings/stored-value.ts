import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { SettingsTable } from "./settings-table.ts";

/** How a value stands in the settings table. */
export interface StoredForm<T> {
  readonly key: string;
  /** What there is until something is stored, and when that can't be read. */
  readonly empty: T;
  /** May throw. */
  read(text: string): T;
  write(value: T): string;
  /** What was kept before the table was read, and isn't stored yet, with what the table has. */
  join(kept: T, stored: T): T;
}

/**
 * A value of a small store that lives in the settings table.
 *
 * A new value shows at once and is written in its turn. When it can't be stored, the old one is back and the promise
 * fails: nobody shall find out after the next start that something wasn't kept.
 */
export class StoredValue<T> extends ChangeNotifier {
  readonly #form: StoredForm<T>;
  #table: SettingsTable | null = null;
  #value: T;
  /** As the table has it. */
  #stored: T;
  #writes: Promise<void> = Promise.resolve();

  constructor(form: StoredForm<T>) {
    super();
    this.#form = form;
    this.#value = this.#stored = form.empty;
  }

  /** The same until it is replaced. */
  get value(): T {
    return this.#value;
  }

  async load(table: SettingsTable): Promise<void> {
    const { key, empty, join } = this.#form;
    this.#stored = this.#read(await table.getSetting(key));
    this.#table = table;
    if (this.#value !== empty) {
      logFailure(this.replace(join(this.#value, this.#stored)), `${key} not stored: `);
    } else {
      this.#value = this.#stored;
      this.notify();
    }
  }

  /** Settles when the value is stored. Before the table is there it is only kept. */
  replace(value: T): Promise<void> {
    this.#value = value;
    this.notify();
    const table = this.#table;
    if (!table) return Promise.resolve();
    const { key, write } = this.#form;
    const written = this.#writes.then(async () => {
      try {
        await table.setSetting(key, write(value));
        this.#stored = value;
      } catch (error) {
        this.#takeBack(value);
        throw error;
      }
    });
    this.#writes = written.catch(() => {});
    return written;
  }

  #read(text: string | null): T {
    if (text === null) return this.#form.empty;
    try {
      return this.#form.read(text);
    } catch {
      return this.#form.empty;
    }
  }

  /** A newer value has its own turn. */
  #takeBack(value: T): void {
    if (this.#value !== value) return;
    this.#value = this.#stored;
    this.notify();
  }
}
