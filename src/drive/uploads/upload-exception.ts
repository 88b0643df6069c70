/** Why the bytes of a file didn't reach their place: the way there, the place itself, the file here, or a person. */
export type UploadFailure = "network" | "rejected" | "localFile" | "cancelled";

export class UploadException extends Error {
  override readonly name = "UploadException";
  readonly failure: UploadFailure;
  /** The HTTP status, when the storage has answered with an error. */
  readonly code: number | null;

  constructor(failure: UploadFailure, message: string, code: number | null = null) {
    super(message);
    this.failure = failure;
    this.code = code;
  }

  override toString(): string {
    return `UploadException(UploadFailure.${this.failure} ${this.code ?? ""} ${this.message})`;
  }
}
