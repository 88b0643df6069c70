import type { HttpHeaders } from "../platform/http.ts";

/** What a caller may say of a download besides its address. The hints are kept with the task. */
export interface DownloadHints {
  readonly mimeType?: string;
  /** The address of the quality that a stream is wanted in. */
  readonly variant?: string;
  /** Which file of the drive it is, and in what state. */
  readonly driveFile?: string;
}

/** One task, as the worker sees it that loads it. */
export interface DownloadJob {
  readonly id: string;
  readonly url: string;
  /** "file" or "hls": it has chosen the worker. */
  readonly kind: string;
  /** `DownloadHints` as they were stored, maybe by another version of the app. */
  readonly hints: Readonly<Record<string, unknown>>;
  /** Where the whole file must be in the end. Until then it may hold a part, which the next attempt finds again. */
  readonly outputFile: string;
  /** A folder for all else that the next attempt needs. The engine creates it, the manager deletes it. */
  readonly jobDirectory: string;
}

/**
 * Loads one kind of download. It runs in a worker on the host, see `serveDownloadEngine`, and each `run` is one
 * attempt of one task; several go side by side.
 */
export interface DownloadEngine {
  /** Settles when the file is whole and on the disk. Fails with `DownloadFailure`, or `DownloadAborted` when stopped. */
  run(job: DownloadJob, runner: TransferRunner): Promise<void>;
}

/** Bytes from `start` to `end`, which is part of the range; without `end` all that follow. */
export interface FetchRange {
  readonly start: number;
  readonly end?: number;
}

/** What an attempt works with: requests as the download's page would make them, and a task to report to. */
export interface TransferRunner {
  /** Whether the task was paused, cancelled or removed, or the app ends. */
  readonly isStopped: boolean;
  /** Aborted when `isStopped` becomes true; open requests then fail with `DownloadAborted` by themselves. */
  readonly signal: AbortSignal;
  /** What the task remembers between attempts, as `saveMemo` left it. */
  readonly memo: Readonly<Record<string, unknown>>;
  /** The ending that the file's name gets when the engine decides it: "mp4". */
  resultExtension: string | null;
  /**
   * Asks for the task's address or for one that its playlists name, with the page's cookies and the task's headers.
   * Redirects are followed, and a public server can't lead into the local network. Refusals (401, 403, 404, 410) and
   * missing connections are failures, every other status is an answer.
   */
  fetch(url: string, options?: { range?: FetchRange; ifRange?: string | null }): Promise<TransferResponse>;
  /** Tells how much there is, as often as it changes: the manager hears it every 250 ms. */
  reportProgress(received: number, total: number | null): void;
  /** Called when what was loaded before is worthless: the task begins again with an empty memo, and shows that. */
  markRestarted(): Promise<void>;
  /** Settles when the memo is on the disk. */
  saveMemo(memo: Readonly<Record<string, unknown>>): Promise<void>;
  /** Fails with "noSpace" unless so many bytes are free, as far as that can be told. */
  ensureFreeSpace(bytes: number): Promise<void>;
}

export interface TransferResponse {
  /** Where redirects have led. */
  readonly url: string;
  readonly status: number;
  readonly headers: HttpHeaders;
  /** The next piece of the body, null at its end. Fails as `fetch` does. */
  read(): Promise<Uint8Array | null>;
  /** The fast way for large bodies: a piece is only lent, until what `use` answers has settled. */
  forEachPiece(use: (piece: Uint8Array) => Promise<unknown>): Promise<void>;
  /** Ends the request. Every response is read to its end or closed. */
  close(): void;
}
