import { reportError } from "./error-reporter.ts";

export type Listener = () => void;
export type Unsubscribe = () => void;

/** Something with a current value that tells when it has changed. */
export interface ValueListenable<T> {
  readonly value: T;
  subscribe(listener: Listener): Unsubscribe;
}

/**
 * The base of every service that screens follow.
 *
 * Listeners are called synchronously and in the order in which they subscribed, so whatever they read
 * must be true before `notify` is called. `subscribe` is bound: React takes it as it is.
 */
export class ChangeNotifier {
  readonly #listeners = new Set<{ readonly call: Listener }>();
  readonly #releases: (() => void)[] = [];
  #disposed = false;
  #version = 0;

  /** Grows with every notification: tells whether one was missed. */
  get version(): number {
    return this.#version;
  }

  get disposed(): boolean {
    return this.#disposed;
  }

  get hasListeners(): boolean {
    return this.#listeners.size > 0;
  }

  readonly subscribe = (listener: Listener): Unsubscribe => {
    // An entry of its own for each subscription: the same function may subscribe twice.
    const entry = { call: listener };
    this.#listeners.add(entry);
    return () => this.#listeners.delete(entry);
  };

  /** Tells all listeners; one that fails is reported and doesn't keep the others from hearing it. */
  notify(): void {
    this.#version++;
    for (const entry of Array.from(this.#listeners)) {
      if (!this.#listeners.has(entry)) continue;
      try {
        entry.call();
      } catch (error) {
        reportError(error, "change listener");
      }
    }
  }

  /** Keeps what must be released when this object ends; on a disposed one it is released at once. */
  protected onDispose(release: () => void): void {
    if (this.#disposed) release();
    else this.#releases.push(release);
  }

  /** Releases everything in reverse order. Calling it again does nothing. */
  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.#listeners.clear();
    for (const release of this.#releases.splice(0).reverse()) release();
  }
}

/** Holds one value and notifies when it is replaced by a different one. */
export class ValueNotifier<T> extends ChangeNotifier implements ValueListenable<T> {
  #value: T;

  constructor(value: T) {
    super();
    this.#value = value;
  }

  get value(): T {
    return this.#value;
  }

  set value(value: T) {
    if (Object.is(value, this.#value)) return;
    this.#value = value;
    this.notify();
  }
}
