import { stringifyJson } from "../formats/json.ts";
import type { Files } from "../platform/files.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { Clock, Timer } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";

/** Answers the document as it is now; null when there is nothing to write. */
export type JsonSupplier = () => unknown;

const DEBOUNCE_MS = 2_000;
const LONGEST_WAIT_MS = 10_000;

export interface JsonFileStoreOptions {
  readonly files: Pick<Files, "writeAtomic">;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
  /** Hears of writes that failed; the file then keeps its old content, and the next write tries again. */
  readonly onError?: (error: unknown) => void;
}

/** Files that are there but couldn't be read in this run: nobody knows what a save would destroy. */
const unread = new Set<string>();

/**
 * Keeps one JSON document in one file.
 *
 * A burst of changes costs one write: 2 s after the last change, 10 s after the first at the latest, and at
 * once when the app is paused. The document is taken when the write runs, so it is never older than needed.
 */
export class JsonFileStore {
  readonly #path: string;
  readonly #options: JsonFileStoreOptions;
  #supplier: JsonSupplier | null = null;
  #debounce: Timer | null = null;
  #longestWait: Timer | null = null;
  #stopListening: (() => void) | null = null;
  #lastWrite: Promise<unknown> = Promise.resolve();
  /** Settles when the last write has been handed to the files, which keep the order themselves. */
  #lastBegun: Promise<unknown> = Promise.resolve();

  constructor(path: string, options: JsonFileStoreOptions) {
    this.#path = path;
    this.#options = options;
  }

  /** Announces a change. */
  schedule(supplier: JsonSupplier): void {
    const { clock, lifecycle } = this.#options;
    const write = () => this.flush();
    this.#supplier = supplier;
    this.#debounce?.cancel();
    this.#debounce = clock.after(DEBOUNCE_MS, write);
    this.#longestWait ??= clock.after(LONGEST_WAIT_MS, write);
    this.#stopListening ??= lifecycle.onPause(write);
  }

  /** Writes now. Settles, always without an error, when this write and all earlier ones have ended. */
  async flush(supplier: JsonSupplier | null = this.#supplier): Promise<void> {
    this.#supplier = supplier;
    this.cancelTimers();
    // A hidden app may be ended before an earlier write answers: this one only waits until that has been sent.
    const turn = this.#options.lifecycle.isVisible ? this.#lastWrite : this.#lastBegun;
    const begun = turn.then(() => ({ ended: this.#write(supplier) }));
    this.#lastBegun = begun;
    const written = Promise.all([this.#lastWrite, begun.then(({ ended }) => ended)]);
    this.#lastWrite = written;
    // When the app pauses in the meantime, its pause lasts until this write has ended.
    const stopListening = this.#options.lifecycle.onPause(async () => void (await written));
    await written;
    stopListening();
  }

  /** Gives up a change that was announced and isn't written yet. */
  cancelTimers(): void {
    this.#debounce?.cancel();
    this.#longestWait?.cancel();
    this.#stopListening?.();
    this.#debounce = this.#longestWait = this.#stopListening = null;
  }

  async #write(supplier: JsonSupplier | null): Promise<void> {
    try {
      const document = supplier?.() ?? null;
      if (document !== null && unread.has(this.#path)) throw new Error("not saved over a file that couldn't be read");
      if (document !== null) await this.#options.files.writeAtomic(this.#path, stringifyJson(document));
    } catch (error) {
      this.#options.onError?.(error);
    }
  }
}

/**
 * The content of a JSON file; null when it is missing, unreadable or no JSON. A damaged file is put aside with the
 * ending ".damaged", so that the next save doesn't take its place.
 */
export async function readJsonFile(files: Files, path: string): Promise<unknown> {
  try {
    const text = await files.readText(path);
    unread.delete(path);
    if (text === null) return null;
    try {
      return JSON.parse(text);
    } catch {
      await files.rename(path, `${path}.damaged`);
    }
  } catch (error) {
    unread.add(path);
    debugPrint(`${path} stays as it is: ${errorText(error)}`);
  }
  return null;
}
