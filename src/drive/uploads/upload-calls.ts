import type { HttpHeaders } from "../../platform/http.ts";
import type { UploadFailure } from "./upload-exception.ts";

/** A stretch of a file and where it goes. */
export interface FileRange {
  readonly path: string;
  readonly offset: number;
  /** Null for the rest of the file. */
  readonly length: number | null;
  readonly method: string;
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

export type SendEnd =
  | { readonly type: "sent"; readonly headers: HttpHeaders }
  | {
      readonly type: "failed";
      readonly failure: UploadFailure;
      readonly message: string;
      readonly code: number | null;
    };

/** What the transport asks of its worker. Callers number what they send. */
export interface UploadCalls {
  /** Answers when it has ended, however that was. */
  send(id: number, range: FileRange): Promise<SendEnd>;
  stop(id: number): Promise<void>;
}

/** What the worker tells meanwhile. */
export interface UploadNews {
  progress(id: number, sent: number, length: number): Promise<void>;
}
