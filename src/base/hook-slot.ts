/**
 * A place for one function that its owner installs and others call: how rooms that may not import each
 * other still meet.
 */
export class HookSlot<F extends (...args: never[]) => unknown> {
  #hook: F | null = null;

  /** Null until an owner has installed it. */
  get current(): F | null {
    return this.#hook;
  }

  /** The newest one counts. The returned function removes it again, unless another has replaced it. */
  install(hook: F): () => void {
    this.#hook = hook;
    return () => {
      if (this.#hook === hook) this.#hook = null;
    };
  }
}
