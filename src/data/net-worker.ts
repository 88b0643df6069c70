import type { BackgroundWorkers } from "../platform/background-workers.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { remoteService } from "../platform/remote-service.ts";
import type { Clock } from "../toolkit/clock.ts";
import { errorText } from "../toolkit/error-reporter.ts";

/** A file that keeps the body for the next time. Of its directory only the `maxFiles` last used stay. */
export interface NetCacheTarget {
  readonly directory: string;
  readonly fileName: string;
  readonly maxFiles: number;
}

export interface NetFetchRequest {
  readonly url: string;
  /** For connection, redirects and body together; waiting for a free place isn't counted. */
  readonly timeoutMs: number;
  readonly cache?: NetCacheTarget | null;
  readonly byteLimit?: number | null;
  /** Refuses to talk to this device or the local network, whatever names and redirects say. */
  readonly publicOnly?: boolean;
}

export interface NetFetchResponse {
  readonly status: number;
  readonly body: Uint8Array;
  readonly fromCache: boolean;
}

export type NetWorkerFailureKind = "timeout" | "cancelled" | "failed";

export class NetFetchFailure extends Error {
  override readonly name = "NetFetchFailure";
  readonly kind: NetWorkerFailureKind;

  constructor(kind: NetWorkerFailureKind, message = "") {
    super(message);
    this.kind = kind;
  }
}

export interface NetFetchHandle {
  /** Fails with a `NetFetchFailure`. Any HTTP status is a result. */
  readonly result: Promise<NetFetchResponse>;
  cancel(): void;
}

/** What the worker does. Its failures carry their kind as their code. */
export interface NetWorkerCalls {
  get(id: number, request: NetFetchRequest): Promise<NetFetchResponse>;
  cancel(id: number): Promise<void>;
  /** Answers when the files that are being written now are complete. */
  flush(): Promise<void>;
}

/** How long a request may wait for a free place. */
export const QUEUE_LIMIT_MS = 30_000;
const ANSWER_MARGIN_MS = 5_000;
const ICON_TIMEOUT_MS = 13_000;
export const MAX_ICON_BYTES = 524_288;

/**
 * GET requests in the background: queued by origin, limited in time and size, kept in files when asked to.
 *
 * The worker starts with the first request, and again with the next one after it has ended.
 */
export class NetWorker {
  readonly #workers: BackgroundWorkers;
  readonly #clock: Clock;
  #calls: Promise<NetWorkerCalls> | null = null;
  #lastId = 0;

  constructor(workers: BackgroundWorkers, clock: Clock) {
    this.#workers = workers;
    this.#clock = clock;
  }

  get(request: NetFetchRequest): NetFetchHandle {
    const id = ++this.#lastId;
    const { promise, resolve, reject } = Promise.withResolvers<NetFetchResponse>();
    // Callers that don't wait for the result needn't catch its failure.
    promise.catch(() => {});
    const calls = this.#connect();
    let isSettled = false;
    const settle = (finish: () => void) => {
      if (isSettled) return;
      isSettled = true;
      watchdog.cancel();
      finish();
    };
    const end = (kind: NetWorkerFailureKind) => {
      settle(() => {
        reject(new NetFetchFailure(kind));
        calls.then((worker) => worker.cancel(id)).catch(() => {});
      });
    };
    const longest = QUEUE_LIMIT_MS + request.timeoutMs + ANSWER_MARGIN_MS;
    const watchdog = this.#clock.after(longest, () => end("timeout"));
    calls
      .then((worker) => worker.get(id, request))
      .then(
        (response) => settle(() => resolve(response)),
        (error) => settle(() => reject(failureOf(error))),
      );
    return { result: promise, cancel: () => end("cancelled") };
  }

  /** For site icons: small, soon, and only from the public internet. */
  getPublicBytes(url: string): Promise<NetFetchResponse> {
    return this.get({ url, timeoutMs: ICON_TIMEOUT_MS, byteLimit: MAX_ICON_BYTES, publicOnly: true }).result;
  }

  /** Like `getPublicBytes`, but null for anything except a body that came with status 200. */
  async fetchPublicBytesOrNull(url: string): Promise<Uint8Array | null> {
    try {
      const { status, body } = await this.getPublicBytes(url);
      return status === 200 ? body : null;
    } catch (error) {
      if (error instanceof NetFetchFailure) return null;
      throw error;
    }
  }

  /** Settles when the cache files that are being written now are complete, or their worker has ended. */
  async flush(): Promise<void> {
    await this.#calls?.then((worker) => worker.flush()).catch(() => {});
  }

  #connect(): Promise<NetWorkerCalls> {
    this.#calls ??= this.#start();
    return this.#calls;
  }

  async #start(): Promise<NetWorkerCalls> {
    try {
      const { messenger, ended } = await this.#workers.start("net-worker");
      void ended.then(() => (this.#calls = null));
      return remoteService<NetWorkerCalls>(messenger, "net");
    } catch {
      this.#calls = null;
      throw new PlatformCallError("closed");
    }
  }
}

function failureOf(error: unknown): NetFetchFailure {
  const code = error instanceof PlatformCallError ? error.code : "failed";
  if (code === "closed") return new NetFetchFailure("failed", "net isolate down");
  if (code === "timeout" || code === "cancelled") return new NetFetchFailure(code);
  return new NetFetchFailure("failed", errorText(error));
}
