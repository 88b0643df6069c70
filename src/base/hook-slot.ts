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

  /** Replaces an earlier hook. The returned function removes this one again, unless another has replaced it. */
  install(hook: F): () => void {
    this.#hook = hook;
    return () => {
      if (this.#hook === hook) this.#hook = null;
    };
  }
}

/** Like `HookSlot`, for places that several owners join. */
export class HookList<F extends (...args: never[]) => unknown> {
  #hooks: readonly F[] = [];

  /** In the order in which they were installed. */
  get all(): readonly F[] {
    return this.#hooks;
  }

  /** Adds a hook; the returned function removes it again. */
  install(hook: F): () => void {
    this.#hooks = [...this.#hooks, hook];
    return () => {
      this.#hooks = this.#hooks.filter((other) => other !== hook);
    };
  }
}
