import { JobLimit } from "../toolkit/job-limit.ts";

/**
 * Values that are shown before they are stored.
 *
 * Changes show at once and are written one after the other: two quick ones could otherwise end in the wrong order and
 * leave the older choice stored. A value that can't be stored changes back, unless it was changed again in the
 * meantime: people see now that it wasn't kept, not after the next start.
 */
export class ShownAhead<T extends object> {
  #values: T;
  #stored: T;
  /** The newest change of each field. */
  readonly #newest = new Map<string, Partial<T>>();
  readonly #writes = new JobLimit(1);
  readonly #onChanged: () => void;

  constructor(stored: T, onChanged: () => void) {
    this.#values = this.#stored = stored;
    this.#onChanged = onChanged;
  }

  get values(): T {
    return this.#values;
  }

  /** Settles when `write` has; fails like it, with the old values back. */
  change(changes: Partial<T>, write: () => Promise<void>): Promise<void> {
    this.show(changes);
    return this.#writes.run(async () => {
      try {
        await write();
        this.#stored = { ...this.#stored, ...changes };
      } catch (error) {
        const isNewest = ([field]: [string, unknown]) => this.#newest.get(field) === changes;
        this.#values = { ...this.#values, ...Object.fromEntries(Object.entries(this.#stored).filter(isNewest)) };
        this.#onChanged();
        throw error;
      }
    });
  }

  /** Changes values without storing them. */
  show(changes: Partial<T>): void {
    for (const field of Object.keys(changes)) this.#newest.set(field, changes);
    this.#values = { ...this.#values, ...changes };
    this.#onChanged();
  }
}
