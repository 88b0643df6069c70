import { validatorOf } from "../platform/http-ranges.ts";
import type { DownloadJob } from "./download-engine.ts";
import type { DownloadErrorKind } from "./download-failure.ts";

/** The memo of a task: plain values that its engine wants to find again at the next attempt. */
export type TransferMemo = Readonly<Record<string, unknown>>;

/** What the rest of a plain file is asked for with; null when another attempt has to begin anew. */
export function partValidatorOf({ etag, lastModified }: TransferMemo): string | null {
  const headers = Object.entries({ etag, "last-modified": lastModified });
  return validatorOf(
    headers.filter((header): header is [string, string] => typeof header[1] === "string" && header[1] !== ""),
  );
}

export interface TransferRequest extends DownloadJob {
  /** The address of the engine's media gateway that stands for this task; null when there is no source any more. */
  readonly gateway: string | null;
  readonly memo: TransferMemo;
}

export type TransferEnd =
  | { readonly type: "whole"; readonly extension: string | null }
  | { readonly type: "aborted" }
  | {
      readonly type: "failed";
      readonly kind: DownloadErrorKind;
      readonly retryable: boolean;
      readonly message: string;
    };

/** What the manager asks of a worker. */
export interface TransferCalls {
  /** One attempt; answers when it has ended, however that was. */
  run(request: TransferRequest): Promise<TransferEnd>;
  stop(id: string): Promise<void>;
}

/** What a worker tells the manager of its tasks. */
export interface TransferNews {
  progress(id: string, progress: TransferProgress): Promise<void>;
  restarted(id: string): Promise<void>;
  /** Answers when the memo is on the disk; false when the task has been stopped. */
  saveMemo(id: string, memo: TransferMemo): Promise<boolean>;
}

export interface TransferProgress {
  readonly received: number;
  /** Null while nobody knows. */
  readonly total: number | null;
  /** Bytes a second. */
  readonly speed: number;
}
