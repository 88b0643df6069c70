/** Why a download has failed: what a person can do about it differs. Stored by these names. */
export type DownloadErrorKind =
  "network" | "noSpace" | "sourceExpired" | "writeFailed" | "fileMissing" | "http" | "unsupported";

export const downloadErrorKinds: readonly DownloadErrorKind[] = [
  "network",
  "noSpace",
  "sourceExpired",
  "writeFailed",
  "fileMissing",
  "http",
  "unsupported",
];

/** An attempt that failed. Only a `retryable` one is worth another. */
export class DownloadFailure extends Error {
  override readonly name = "DownloadFailure";
  readonly kind: DownloadErrorKind;
  readonly retryable: boolean;

  constructor(kind: DownloadErrorKind, retryable: boolean, message = "") {
    super(message);
    this.kind = kind;
    this.retryable = retryable;
  }

  override toString(): string {
    return `DownloadFailure(${this.kind}, retryable=${this.retryable}${this.message && `, ${this.message}`})`;
  }
}

/** A transfer ended because its task was stopped. Whoever stopped the task has given it its new state already. */
export class DownloadAborted extends Error {
  override readonly name = "DownloadAborted";

  override toString(): string {
    return this.name;
  }
}

/** What a failed file operation means for a download; the error is Node's own or one of the platform's. */
export function failureFromFileError(error: unknown): DownloadFailure {
  const { code = "", message = "" } = (error ?? {}) as { code?: string; message?: string };
  return new DownloadFailure(/^(ENOSPC|EDQUOT|noSpace)$/.test(code) ? "noSpace" : "writeFailed", false, message);
}
