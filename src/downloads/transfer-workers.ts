import type { BackgroundWorker, BackgroundWorkers } from "../platform/background-workers.ts";
import { remoteService, serveService } from "../platform/remote-service.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import type { TransferCalls, TransferEnd, TransferNews, TransferRequest } from "./transfer-calls.ts";

/** The kinds of downloads that there is a worker for, see `workers.node.ts`. */
const loadableKinds: readonly string[] = ["file", "hls"];

export function isLoadableKind(kind: string): boolean {
  return loadableKinds.includes(kind);
}

/** The manager's end of its workers: one for each kind, started when it is first needed, and anew when it has died. */
export class TransferWorkers {
  readonly #workers: BackgroundWorkers;
  readonly #news: TransferNews;
  readonly #started = new Map<string, Promise<BackgroundWorker>>();

  constructor(workers: BackgroundWorkers, news: TransferNews) {
    this.#workers = workers;
    this.#news = news;
  }

  /** One attempt. It never fails, and ends soon after `signal` was aborted. */
  async run(request: TransferRequest, signal: AbortSignal): Promise<TransferEnd> {
    try {
      const worker = await this.#workerFor(request.kind);
      const transfers = remoteService<TransferCalls>(worker.messenger, "transfers");
      if (signal.aborted) return { type: "aborted" };
      const stop = () => void transfers.stop(request.id).catch(() => {});
      signal.addEventListener("abort", stop);
      try {
        return await transfers.run(request);
      } finally {
        signal.removeEventListener("abort", stop);
      }
    } catch (error) {
      // The worker has died: another one may have more luck.
      return { type: "failed", kind: "writeFailed", retryable: true, message: errorText(error) };
    }
  }

  async stop(): Promise<void> {
    const started = [...this.#started.values()];
    await Promise.allSettled(started.map(async (worker) => (await worker).stop()));
  }

  #workerFor(kind: string): Promise<BackgroundWorker> {
    const known = this.#started.get(kind);
    if (known) return known;
    const starting = this.#workers.start(`download-${kind}`);
    this.#started.set(kind, starting);
    const forget = () => this.#started.delete(kind);
    starting.then((worker) => {
      serveService<TransferNews>(worker.messenger, "downloads", this.#news);
      void worker.ended.then(forget);
    }, forget);
    return starting;
  }
}
