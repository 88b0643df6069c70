import { decodeUtf8Lossy } from "../../formats/utf8.ts";
import { unlessAborted } from "../../toolkit/unless-aborted.ts";
import type { FetchRange, TransferResponse, TransferRunner } from "../download-engine.ts";
import { DownloadFailure } from "../download-failure.ts";
import { unsupported } from "./hls-plan.node.ts";

const MAX_PLAYLIST_BYTES = 5 * 1024 * 1024;

/** The server refuses an address or has nothing there any more. A fresh playlist may have another one. */
export class SourceExpiredSignal extends Error {
  override readonly name = "SourceExpiredSignal";
}

/** Another part of the same job has failed, so this one isn't needed. */
export class WorkerStopSignal extends Error {
  override readonly name = "WorkerStopSignal";
}

/**
 * The requests of one attempt. They end as soon as the task is stopped or `stop` is aborted, and none of them lasts
 * longer than `unitTimeLimitMs`.
 */
export class HlsRequests {
  readonly #runner: TransferRunner;
  readonly #stop: AbortSignal;
  readonly #unitTimeLimitMs: number;

  constructor(runner: TransferRunner, stop: AbortSignal, unitTimeLimitMs: number) {
    this.#runner = runner;
    this.#stop = stop;
    this.#unitTimeLimitMs = unitTimeLimitMs;
  }

  /** Answers when the server gives what was asked for. */
  async openRangedRequest(url: string, range?: FetchRange): Promise<TransferResponse> {
    if (this.#stop.aborted) throw new WorkerStopSignal();
    const response = await this.#askUnlessStopped(url, range);
    const { status } = response;
    if (status === 200 || status === 206) return response;
    response.close();
    const isBusy = status === 429 || status >= 500;
    throw new DownloadFailure(isBusy ? "network" : "http", isBusy, `HTTP ${status}`);
  }

  /** Hands on the body piece by piece; a piece is only lent, until what `use` answers has settled. */
  async readBodyWithDeadline(response: TransferResponse, use: (piece: Uint8Array) => Promise<unknown>): Promise<void> {
    let isTooSlow = false;
    const close = () => response.close();
    const timer = setTimeout(() => {
      isTooSlow = true;
      close();
    }, this.#unitTimeLimitMs);
    this.#stop.addEventListener("abort", close);
    try {
      if (this.#stop.aborted) throw new WorkerStopSignal();
      await response.forEachPiece(use);
    } catch (error) {
      if (this.#runner.isStopped) throw error;
      if (this.#stop.aborted) throw new WorkerStopSignal();
      if (isTooSlow) throw new DownloadFailure("network", true, "下得太慢，超过单片总时限");
      throw error;
    } finally {
      clearTimeout(timer);
      this.#stop.removeEventListener("abort", close);
    }
  }

  /** The whole body; longer than `limit`, it fails with `tooLong`. */
  async readSmall(response: TransferResponse, limit: number, tooLong: string): Promise<Buffer> {
    const pieces: Buffer[] = [];
    let length = 0;
    await this.readBodyWithDeadline(response, async (piece) => {
      length += piece.length;
      if (length > limit) throw unsupported(tooLong);
      pieces.push(Buffer.from(piece));
    });
    return Buffer.concat(pieces);
  }

  /** A playlist, and where redirects have led to it. */
  async fetchManifestText(url: string): Promise<{ text: string; url: string }> {
    try {
      const response = await this.openRangedRequest(url);
      const bytes = await this.readSmall(response, MAX_PLAYLIST_BYTES, "清单超过 5 MB");
      return { text: decodeUtf8Lossy(bytes), url: response.url };
    } catch (error) {
      if (!(error instanceof SourceExpiredSignal)) throw error;
      throw new DownloadFailure("sourceExpired", false, "清单取不到（过期或被拒绝）");
    }
  }

  /** Fails at once when the job is stopped. The request can't be taken back, so its answer is closed when it comes. */
  async #askUnlessStopped(url: string, range: FetchRange | undefined): Promise<TransferResponse> {
    const asked = this.#runner.fetch(url, range && { range });
    try {
      return await unlessAborted(asked, this.#stop);
    } catch (error) {
      if (this.#stop.aborted) {
        asked.then((response) => response.close()).catch(() => {});
        throw new WorkerStopSignal();
      }
      if (error instanceof DownloadFailure && error.kind === "sourceExpired") throw new SourceExpiredSignal();
      throw error;
    }
  }
}
