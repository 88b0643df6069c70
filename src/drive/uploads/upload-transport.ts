/*
 * Hands uploads to one shared background worker and carries its progress reports back to whoever
 * asked. A send takes a fresh number and registers its callback under it before it waits for the
 * worker; the same number then serves to send, to stop and to match progress. The abort signal
 * becomes a stop call, and errors leave as `UploadException`.
 */
import type { BackgroundWorker, BackgroundWorkers } from "../../platform/background-workers.ts";
import type { HttpHeaders } from "../../platform/http.ts";
import { remoteService, serveService } from "../../platform/remote-service.ts";
import { errorText } from "../../toolkit/error-reporter.ts";
import type { FileRange, UploadCalls, UploadNews } from "./upload-calls.ts";
import { UploadException } from "./upload-exception.ts";

/** Sends files to where the drive's server wants them. The bytes stay on the host, in a worker that starts with the first. */
export class UploadTransport {
  readonly #workers: BackgroundWorkers;
  readonly #progress = new Map<number, (sent: number) => void>();
  /**
   * Holds the promise, not the worker, so sends that begin while it is still starting share that
   * one start. It is null again once the worker has ended.
   */
  #worker: Promise<BackgroundWorker> | null = null;
  #lastId = 0;

  constructor(workers: BackgroundWorkers) {
    this.#workers = workers;
  }

  /** Answers the headers of the storage's reply; fails with an `UploadException`. */
  async sendFileRange(range: FileRange, signal: AbortSignal, onProgress: (sent: number) => void): Promise<HttpHeaders> {
    const id = ++this.#lastId;
    this.#progress.set(id, onProgress);
    try {
      const { messenger } = await this.#connect();
      const transport = remoteService<UploadCalls>(messenger, "transport");
      // The signal may have aborted while the worker was starting, and a listener added afterwards
      // would not hear of it. Nothing is awaited between this check and the send, so no abort
      // slips through.
      if (signal.aborted) throw new UploadException("cancelled", "cancelled");
      const stop = () => void transport.stop(id).catch(() => {});
      signal.addEventListener("abort", stop);
      try {
        const end = await transport.send(id, range);
        if (end.type === "sent") return end.headers;
        throw new UploadException(end.failure, end.message, end.code);
      } finally {
        signal.removeEventListener("abort", stop);
      }
    } catch (error) {
      // The worker has died: the next try gets another one.
      throw error instanceof UploadException ? error : new UploadException("network", errorText(error));
    } finally {
      // Reports that arrive after this find no callback and are dropped.
      this.#progress.delete(id);
    }
  }

  #connect(): Promise<BackgroundWorker> {
    this.#worker ??= this.#start();
    return this.#worker;
  }

  async #start(): Promise<BackgroundWorker> {
    const forget = () => {
      this.#worker = null;
    };
    try {
      const worker = await this.#workers.start("drive-upload");
      serveService<UploadNews>(worker.messenger, "uploads", {
        progress: async (id, sent) => this.#progress.get(id)?.(sent),
      });
      void worker.ended.then(forget);
      return worker;
    } catch (error) {
      forget();
      throw error;
    }
  }
}
