/*
 * Takes each request through the cache, then a queue for its origin, then the fetcher. Every
 * request has its own abort controller, which both its timers and `cancel` use, so all three end
 * it the same way, with the kind of failure as the error's code. Good bodies go to the cache
 * without delaying the answer.
 */
import { originOfUrl } from "../formats/web-addresses.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import type { Clock } from "../toolkit/clock.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import { unlessAborted } from "../toolkit/unless-aborted.ts";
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
  readonly #queues = new Map<string, JobLimit>();

  constructor(fetcher: NetFetcher, cache: NetFileCache, clock: Clock) {
    this.#fetcher = fetcher;
    this.#cache = cache;
    this.#clock = clock;
  }

  async get(id: number, request: NetFetchRequest): Promise<NetFetchResponse> {
    const job = new AbortController();
    // Ids must differ among running requests: a second one with the same id would replace this
    // controller, and the first could no longer be cancelled.
    this.#jobs.set(id, job);
    try {
      return await this.#run(request, job);
    } finally {
      this.#jobs.delete(id);
    }
  }

  async cancel(id: number): Promise<void> {
    const job = this.#jobs.get(id);
    // A cancellation may arrive after the request has finished; the id is then gone and nothing
    // happens.
    if (job) end(job, "cancelled");
  }

  flush(): Promise<void> {
    return this.#cache.flush();
  }

  async #run(request: NetFetchRequest, job: AbortController): Promise<NetFetchResponse> {
    const { url, timeoutMs, cache } = request;
    const { signal } = job;
    // This first timer covers reading the cache as well as the wait for a place.
    let timer = this.#clock.after(QUEUE_LIMIT_MS, () => end(job, "timeout"));
    try {
      const cached = cache && (await unlessAborted(this.#cache.read(cache), signal));
      if (cached) return { status: 200, body: cached, fromCache: true };
      return await this.#queueOf(url).run(async () => {
        // The request has its place now, so its own time starts from zero: after 29 s in the
        // queue, a `timeoutMs` of 20,000 still gives it the full 20 s.
        timer.cancel();
        timer = this.#clock.after(timeoutMs, () => end(job, "timeout"));
        const { status, body } = await unlessAborted(this.#fetcher.fetch(request, signal), signal);
        if (cache && status === 200 && body.length > 0) this.#cache.write(cache, body);
        return { status, body, fromCache: false };
      }, signal);
    } finally {
      // `timer` is whichever was set last, so this also covers requests that never left the queue.
      timer.cancel();
    }
  }

  #queueOf(url: string): JobLimit {
    // An address that isn't one of the web fails when it is fetched.
    const origin = originOfUrl(url) ?? "";
    const queue = this.#queues.get(origin) ?? new JobLimit(MAX_PER_ORIGIN);
    this.#queues.set(origin, queue);
    return queue;
  }
}

function end(job: AbortController, kind: NetWorkerFailureKind): void {
  job.abort(new PlatformCallError(kind, ""));
}
