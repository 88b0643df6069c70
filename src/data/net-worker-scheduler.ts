import { originOfUrl } from "../formats/web-addresses.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { NetFetcher } from "./net-fetcher.ts";
import type { NetFileCache } from "./net-file-cache.ts";
import {
  type NetFetchRequest,
  type NetFetchResponse,
  type NetWorkerCalls,
  type NetWorkerFailureKind,
  QUEUE_LIMIT_MS,
} from "./net-worker.ts";

const MAX_PER_ORIGIN = 6;

/** Runs the requests that the app sends to its background worker. */
export class NetWorkerScheduler implements NetWorkerCalls {
  readonly #fetcher: NetFetcher;
  readonly #cache: NetFileCache;
  readonly #clock: Clock;
  readonly #jobs = new Map<number, AbortController>();
  readonly #queues = new Map<string, OriginQueue>();

  constructor(fetcher: NetFetcher, cache: NetFileCache, clock: Clock) {
    this.#fetcher = fetcher;
    this.#cache = cache;
    this.#clock = clock;
  }

  async get(id: number, request: NetFetchRequest): Promise<NetFetchResponse> {
    const job = new AbortController();
    this.#jobs.set(id, job);
    try {
      return await this.#run(request, job);
    } finally {
      this.#jobs.delete(id);
    }
  }

  async cancel(id: number): Promise<void> {
    const job = this.#jobs.get(id);
    if (job) end(job, "cancelled");
  }

  flush(): Promise<void> {
    return this.#cache.flush();
  }

  async #run(request: NetFetchRequest, job: AbortController): Promise<NetFetchResponse> {
    const { url, timeoutMs, cache } = request;
    const { promise: aborted, reject } = Promise.withResolvers<never>();
    job.signal.addEventListener("abort", () => reject(job.signal.reason));
    // In the queue nobody waits for it.
    aborted.catch(() => {});
    let timer = this.#clock.after(QUEUE_LIMIT_MS, () => end(job, "timeout"));
    try {
      const cached = cache && (await Promise.race([this.#cache.read(cache), aborted]));
      if (cached) return { status: 200, body: cached, fromCache: true };
      const queue = this.#queueOf(url);
      await queue.enter(job.signal);
      try {
        timer.cancel();
        timer = this.#clock.after(timeoutMs, () => end(job, "timeout"));
        const { status, body } = await Promise.race([this.#fetcher.fetch(request, job.signal), aborted]);
        if (cache && status === 200 && body.length > 0) this.#cache.write(cache, body);
        return { status, body, fromCache: false };
      } finally {
        queue.leave();
      }
    } finally {
      timer.cancel();
    }
  }

  #queueOf(url: string): OriginQueue {
    // What is no web address fails when it is fetched.
    const origin = originOfUrl(url) ?? "";
    const queue = this.#queues.get(origin) ?? new OriginQueue();
    this.#queues.set(origin, queue);
    return queue;
  }
}

function end(job: AbortController, kind: NetWorkerFailureKind): void {
  job.abort(new PlatformCallError(kind, ""));
}

/** First come, first served. */
class OriginQueue {
  #inFlight = 0;
  readonly #waiting = new Set<() => void>();

  async enter(signal: AbortSignal): Promise<void> {
    signal.throwIfAborted();
    if (this.#inFlight >= MAX_PER_ORIGIN) {
      await new Promise<void>((resolve, reject) => {
        this.#waiting.add(resolve);
        signal.addEventListener("abort", () => {
          if (this.#waiting.delete(resolve)) reject(signal.reason);
        });
      });
      return;
    }
    this.#inFlight++;
  }

  /** Hands the place to the next one that waits. */
  leave(): void {
    const [next] = this.#waiting;
    if (next) {
      this.#waiting.delete(next);
      next();
    } else this.#inFlight--;
  }
}
