import { reportError } from "./error-reporter.ts";

/** Events without a memory: what is added while nobody listens is gone. */
export interface EventStream<T> {
  /** Calls `listener` for every event added from now on, until the returned function is called. */
  listen(listener: (event: T) => void): () => void;
}

/**
 * The sending side of an `EventStream`.
 *
 * Listeners hear an event in a later microtask, in the order in which they subscribed: whoever adds one
 * finishes its own step first. The hooks run when the first listener comes and when the last one goes.
 */
export class BroadcastStream<T> implements EventStream<T> {
  readonly #listeners = new Set<{ readonly call: (event: T) => void }>();
  readonly #hooks: { onFirstListener?: () => void; onLastCancel?: () => void };

  constructor(hooks: { onFirstListener?: () => void; onLastCancel?: () => void } = {}) {
    this.#hooks = hooks;
  }

  get hasListeners(): boolean {
    return this.#listeners.size > 0;
  }

  listen(listener: (event: T) => void): () => void {
    const entry = { call: listener };
    this.#listeners.add(entry);
    if (this.#listeners.size === 1) this.#hooks.onFirstListener?.();
    return () => {
      if (this.#listeners.delete(entry) && this.#listeners.size === 0) this.#hooks.onLastCancel?.();
    };
  }

  add(event: T): void {
    for (const entry of this.#listeners) {
      queueMicrotask(() => {
        if (!this.#listeners.has(entry)) return;
        try {
          entry.call(event);
        } catch (error) {
          reportError(error, "event listener");
        }
      });
    }
  }
}
