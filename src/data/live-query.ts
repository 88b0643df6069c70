import { StandardCodec } from "../platform/standard-codec.ts";
import { reportError } from "../toolkit/error-reporter.ts";
import type { WatchableQueries, WatchCalls, WatchListener } from "./database-calls.ts";

type ResultListener<T> = (result: T) => void;
type ErrorListener = (error: Error) => void;

/**
 * A query that is followed instead of run once.
 *
 * Each listener gets a result soon and a new one whenever a committed write has changed it. After a failure
 * the query stays alive, and the next write tries again.
 */
export class LiveQuery<T> {
  readonly #start: (onResult: ResultListener<T>, onError: ErrorListener) => () => void;

  constructor(start: (onResult: ResultListener<T>, onError: ErrorListener) => () => void) {
    this.#start = start;
  }

  /** Calls the listener until the returned function is called. */
  listen(
    onResult: ResultListener<T>,
    onError: ErrorListener = (error) => reportError(error, "live query"),
  ): () => void {
    return this.#start(onResult, onError);
  }

  /** Only the current result. */
  first(): Promise<T> {
    const { promise, resolve, reject } = Promise.withResolvers<T>();
    const stop = this.listen(resolve, reject);
    return promise.finally(stop);
  }

  map<U>(convert: (result: T) => U): LiveQuery<U> {
    return new LiveQuery((onResult, onError) => this.listen((result) => onResult(convert(result)), onError));
  }
}

const codec = new StandardCodec({ maps: "objects" });

/** The page's open watches: hands each result that the database worker sends to its listener. */
export class OpenWatches implements WatchListener {
  readonly #calls: WatchCalls;
  readonly #watches = new Map<bigint, { onResult: ResultListener<never>; onError: ErrorListener }>();
  #lastId = 0n;

  constructor(calls: WatchCalls) {
    this.#calls = calls;
  }

  query<K extends keyof WatchableQueries>(
    name: K,
    ...args: Parameters<WatchableQueries[K]>
  ): LiveQuery<ReturnType<WatchableQueries[K]>> {
    return new LiveQuery((onResult, onError) => {
      const id = ++this.#lastId;
      this.#watches.set(id, { onResult, onError });
      this.#calls.watch(id, name, args).catch((error: Error) => this.#fail(id, error));
      return () => {
        // The worker may have ended, and with it the watch.
        if (this.#watches.delete(id)) this.#calls.unwatch(id).catch(() => {});
      };
    });
  }

  async deliver(id: bigint, result: Uint8Array): Promise<boolean> {
    try {
      this.#watches.get(id)?.onResult(codec.decode(result) as never);
    } catch (error) {
      reportError(error, "live query");
    }
    return this.#watches.has(id);
  }

  async fail(id: bigint, message: string): Promise<boolean> {
    this.#fail(id, new Error(message));
    return this.#watches.has(id);
  }

  #fail(id: bigint, error: Error): void {
    this.#watches.get(id)?.onError(error);
  }
}
