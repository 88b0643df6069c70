/**
 * The error of a failed call to the native side, the same whether the call crossed a channel or not.
 *
 * `code` is what callers decide by; the message is for the log.
 */
export class PlatformCallError extends Error {
  override readonly name = "PlatformCallError";
  readonly code: string;
  readonly details: unknown;

  constructor(code: string, message: string | null = null, details: unknown = null) {
    super(message ?? code);
    this.code = code;
    this.details = details;
  }
}

/** No native side implements the method that was called. */
export class MissingHandlerError extends Error {
  override readonly name = "MissingHandlerError";
}

export function hasCode(error: unknown, code: string): boolean {
  return error instanceof PlatformCallError && error.code === code;
}
