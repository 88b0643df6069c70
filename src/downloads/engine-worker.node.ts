/*
 * Runs download attempts inside a worker and talks to the manager on the other side of the
 * messenger. A `run` call creates a `TaskRunner`, which the engine uses for its requests,
 * progress, memo and disk space check; `runAttempt` turns whatever happens into a `TransferEnd`
 * value. The map of running attempts is shared by `run`, `stop` and the worker's own shutdown.
 * Requests go to the gateway named in the transfer request, with the real target carried in
 * headers, and their failures become `DownloadFailure`s that say whether another attempt makes
 * sense.
 */
import { statfs } from "node:fs/promises";
import path from "node:path";
import type { WorkerContext } from "../platform/background-workers.node.ts";
import {
  type GatewayFailure,
  gatewayFailureOf,
  headersForTarget,
  reachedUrlOf,
} from "../platform/engine/gateway-protocol.ts";
import { NodeHttpClient } from "../platform/http.node.ts";
import type { HttpHeaders } from "../platform/http.ts";
import type { NodeHttpResponse } from "../platform/http-exchange.node.ts";
import { remoteService, serveService } from "../platform/remote-service.ts";
import { systemClock } from "../toolkit/clock.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import type { DownloadEngine, FetchRange, TransferResponse, TransferRunner } from "./download-engine.ts";
import { DownloadAborted, DownloadFailure, failureFromFileError } from "./download-failure.ts";
import { ProgressMeter } from "./progress-meter.ts";
import type { TransferCalls, TransferEnd, TransferMemo, TransferNews, TransferRequest } from "./transfer-calls.ts";

/** How long a server may keep silent, before its answer and in the middle of it. */
const PATIENCE_MS = 60_000;

/** What a worker module does that loads one kind of download: `export default serveDownloadEngine(new HlsEngine())`. */
export function serveDownloadEngine(engine: DownloadEngine): (context: WorkerContext) => void {
  return ({ messenger, http, onStop }) => {
    const client = new NodeHttpClient(http);
    const manager = remoteService<TransferNews>(messenger, "downloads");
    const running = new Map<string, { readonly runner: TaskRunner; readonly ended: Promise<unknown> }>();
    const run = async (request: TransferRequest): Promise<TransferEnd> => {
      const runner = new TaskRunner(request, client, manager);
      const attempt = runAttempt(engine, request, runner);
      // Registered in the same turn in which the attempt starts, so a later `stop` message finds
      // it.
      running.set(request.id, { runner, ended: attempt });
      try {
        // Without `await` here, `finally` would remove the entry while the attempt still runs, and
        // `stop` could no longer reach it.
        return await attempt;
      } finally {
        running.delete(request.id);
      }
    };
    serveService<TransferCalls>(messenger, "transfers", {
      run,
      // Answers once the stop is signalled, not when the attempt has ended; that shows in the
      // result of `run`. An unknown id does nothing.
      stop: async (id) => running.get(id)?.runner.stop(),
    });
    onStop(async () => {
      // All are told to stop before any is waited for, so they wind down side by side. The client
      // is closed last, as the attempts may use it until they end.
      for (const { runner } of running.values()) runner.stop();
      await Promise.all([...running.values()].map(({ ended }) => ended));
      await client.close();
    });
  };
}

async function runAttempt(engine: DownloadEngine, request: TransferRequest, runner: TaskRunner): Promise<TransferEnd> {
  try {
    await engine.run(request, runner);
    // An engine may return normally although it was stopped meanwhile; that must not count as a
    // whole file.
    runner.throwIfStopped();
    return { type: "whole", extension: runner.resultExtension };
  } catch (error) {
    // Asked first, because a stop can surface as any kind of error, for instance a broken read,
    // and would otherwise be told as a failure.
    if (runner.isStopped || error instanceof DownloadAborted) return { type: "aborted" };
    const { kind, retryable, message } = error instanceof DownloadFailure ? error : failureFromFileError(error);
    return { type: "failed", kind, retryable, message };
  } finally {
    // The result above is settled by now, so this doesn't turn it into "aborted". It ends the
    // meter and cancels requests the engine left open.
    runner.stop();
  }
}

class TaskRunner implements TransferRunner {
  resultExtension: string | null = null;
  readonly #request: TransferRequest;
  readonly #http: NodeHttpClient;
  readonly #manager: TransferNews;
  /**
   * Serves both as the stop flag and as the signal that breaks off requests under way.
   */
  readonly #abort = new AbortController();
  readonly #meter: ProgressMeter;
  #memo: TransferMemo;

  constructor(request: TransferRequest, http: NodeHttpClient, manager: TransferNews) {
    this.#request = request;
    this.#http = http;
    this.#manager = manager;
    this.#memo = request.memo;
    // A report fails only when the app's page is about to end, and then nobody misses it.
    this.#meter = new ProgressMeter(systemClock, (progress) => {
      manager.progress(request.id, progress).catch(() => {});
    });
  }

  get isStopped(): boolean {
    return this.#abort.signal.aborted;
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  /**
   * The runner's own copy: it starts with what the request brought and follows `saveMemo` and
   * `markRestarted`, so the engine needn't ask the manager.
   */
  get memo(): TransferMemo {
    return this.#memo;
  }

  stop(): void {
    this.#abort.abort();
    this.#meter.stop();
  }

  throwIfStopped(): void {
    if (this.isStopped) throw new DownloadAborted();
  }

  async fetch(url: string, options: { range?: FetchRange; ifRange?: string | null } = {}): Promise<TransferResponse> {
    this.throwIfStopped();
    const { gateway } = this.#request;
    if (gateway === null) throw failures.gone();
    const { range, ifRange } = options;
    // A range from 500 without an end becomes "bytes=500-", one from 0 to 99 "bytes=0-99".
    // `ifRange` is left out when null or empty.
    const headers: HttpHeaders = [
      ...headersForTarget(url),
      ...(range ? [["range", `bytes=${range.start}-${range.end ?? ""}`] as const] : []),
      ...(ifRange ? [["if-range", ifRange] as const] : []),
    ];
    const limits = { headTimeoutMs: PATIENCE_MS, idleTimeoutMs: PATIENCE_MS };
    const request = { method: "GET", url: gateway, headers, ...limits };
    const response = await this.#orFailure(this.#http.send(request, this.signal));
    // The gateway's own report goes before the status. A 403 counts as "gone" here, while a 500 is
    // passed on for the engine to judge.
    const failure = gatewayFailureOf(response.headers) ?? (isGone(response.status) ? "gone" : null);
    if (failure === null) return this.#wrap(response, reachedUrlOf(response.headers) ?? url);
    // The engine never gets this response, so nobody else could close it.
    response.close();
    throw failures[failure]();
  }

  reportProgress(received: number, total: number | null): void {
    if (!this.isStopped) this.#meter.report(received, total);
  }

  async markRestarted(): Promise<void> {
    this.#memo = {};
    this.#meter.report(0, null);
    await this.#manager.restarted(this.#request.id);
  }

  async saveMemo(memo: TransferMemo): Promise<void> {
    this.#memo = memo;
    const isSaved = await this.#manager.saveMemo(this.#request.id, memo);
    // A manager that doesn't keep the memo ends the attempt as aborted, before the engine goes on
    // to write data the memo should describe.
    if (!isSaved) throw new DownloadAborted();
  }

  async ensureFreeSpace(bytes: number): Promise<void> {
    // The folder is asked because the output file may not exist yet.
    const folder = path.dirname(this.#request.outputFile);
    // Free blocks times block size: 1,000 blocks of 4,096 bytes are 4,096,000 bytes. When the
    // system gives no answer, null lets the download go on.
    const free = await statfs(folder).then(
      ({ bavail, bsize }) => bavail * bsize,
      () => null,
    );
    if (free !== null && free < bytes) throw new DownloadFailure("noSpace", false);
  }

  #wrap(response: NodeHttpResponse, url: string): TransferResponse {
    return {
      url,
      status: response.status,
      headers: response.headers,
      read: () => this.#orFailure(response.read()),
      forEachPiece: async (use) => {
        let failure: unknown;
        // Remembers what `use` threw, so that a full disk, say, keeps its own failure and isn't
        // reported as a network error worth repeating. The stop check stands outside the `try`,
        // since `#orFailure` recognises a stop by itself.
        const guarded = async (piece: Uint8Array) => {
          this.throwIfStopped();
          try {
            await use(piece);
          } catch (error) {
            failure = error;
            throw error;
          }
        };
        // When `use` fails, that isn't the network's fault.
        await this.#orFailure(response.forEachPiece(guarded), () => failure);
      },
      close: () => response.close(),
    };
  }

  /** Whatever breaks on the way is worth another attempt. */
  async #orFailure<T>(work: Promise<T>, known: () => unknown = () => undefined): Promise<T> {
    try {
      return await work;
    } catch (error) {
      // A stop wins over both the known failure and the network one, since breaking off a request
      // makes it fail too.
      this.throwIfStopped();
      throw known() ?? new DownloadFailure("network", true, errorText(error));
    }
  }
}

/** The source refuses, or has nothing there any more. */
function isGone(status: number): boolean {
  return [401, 403, 404, 410].includes(status);
}

/**
 * Functions rather than finished errors, so each throw gets an error of its own with the stack of
 * that moment. The second argument tells whether another attempt may help: it does for an
 * unreachable, slow or failed source, not for refusals that would come again.
 */
const failures: Readonly<Record<GatewayFailure | "gone", () => DownloadFailure>> = {
  gone: () => new DownloadFailure("sourceExpired", false),
  unreachable: () => new DownloadFailure("network", true),
  timeout: () => new DownloadFailure("network", true),
  failed: () => new DownloadFailure("network", true),
  insecure: () => new DownloadFailure("network", false, "the connection is not secure"),
  redirects: () => new DownloadFailure("network", false, "too many redirects"),
  notWeb: () => new DownloadFailure("unsupported", false, "redirect to a non-http address"),
  private: () => new DownloadFailure("unsupported", false, "redirect to a local / private address"),
};
