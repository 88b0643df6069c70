import { setImmediate } from "node:timers/promises";
import { StandardCodec } from "../platform/standard-codec.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import type { WatchableQueries, WatchCalls, WatchListener } from "./database-calls.ts";
import type { Subject } from "./sql-connection.node.ts";

export type QueryTable = {
  readonly [K in keyof WatchableQueries]: {
    readonly reads: readonly Subject[];
    readonly run: WatchableQueries[K];
  };
};

interface Watch {
  readonly id: bigint;
  readonly reads: readonly Subject[];
  readonly run: () => unknown;
  stale: boolean;
  /** Whether the page still works on the previous result. */
  delivering: boolean;
  last: Uint8Array | null;
  readonly firstDelivery: PromiseWithResolvers<void>;
}

const codec = new StandardCodec();

/**
 * Runs watched queries again after the writes that concern them, and sends what has changed.
 *
 * A query over a long history takes many times as long as the other calls. So each run waits until the calls
 * that have arrived are answered, and changes that come meanwhile lead to one run, not to one each.
 */
export class LiveQueries implements WatchCalls {
  readonly #queries: QueryTable;
  readonly #page: WatchListener;
  readonly #watches = new Map<bigint, Watch>();
  #running = false;

  constructor(queries: QueryTable, page: WatchListener) {
    this.#queries = queries;
    this.#page = page;
  }

  async watch(id: bigint, name: keyof WatchableQueries, args: unknown[]): Promise<void> {
    const { reads, run } = this.#queries[name];
    const watch: Watch = {
      id,
      reads,
      run: () => (run as (...args: unknown[]) => unknown)(...args),
      stale: true,
      delivering: false,
      last: null,
      firstDelivery: Promise.withResolvers(),
    };
    this.#watches.set(id, watch);
    void this.#refresh();
    await watch.firstDelivery.promise;
  }

  async unwatch(id: bigint): Promise<void> {
    this.#watches.get(id)?.firstDelivery.resolve();
    this.#watches.delete(id);
  }

  changed(subject: Subject): void {
    for (const watch of this.#watches.values()) {
      if (watch.reads.includes(subject)) watch.stale = true;
    }
    void this.#refresh();
  }

  async #refresh(): Promise<void> {
    if (this.#running) return;
    this.#running = true;
    for (;;) {
      await setImmediate();
      const watch = this.#watches.values().find((watch) => watch.stale && !watch.delivering);
      if (!watch) break;
      void this.#serve(watch);
    }
    this.#running = false;
  }

  async #serve(watch: Watch): Promise<void> {
    watch.stale = false;
    watch.delivering = true;
    const isWanted = await this.#deliver(watch).catch(() => false);
    watch.delivering = false;
    watch.firstDelivery.resolve();
    if (!isWanted) this.#watches.delete(watch.id);
    else if (watch.stale) void this.#refresh();
  }

  #deliver(watch: Watch): Promise<boolean> {
    let result: Uint8Array;
    try {
      result = codec.encode(watch.run())!;
    } catch (error) {
      watch.last = null;
      return this.#page.fail(watch.id, errorText(error));
    }
    if (watch.last && Buffer.compare(watch.last, result) === 0) return Promise.resolve(true);
    watch.last = result;
    return this.#page.deliver(watch.id, result);
  }
}
