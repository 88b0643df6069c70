/** No answer: the connection failed or took too long. */
export const NO_REPLY = -1;
/** An answer that isn't what its reader expects. */
export const UNEXPECTED_REPLY = -2;
/** Another session took the place of the one that the request was made for. */
export const SESSION_CHANGED = -3;

interface Details {
  readonly errorCode?: string | null;
  readonly httpStatus?: number | null;
  readonly body?: unknown;
  readonly retryable?: boolean | null;
  readonly requestId?: string | null;
}

/** Every failure of a call to the backend. */
export class ApiException extends Error {
  override readonly name = "ApiException";
  /** The HTTP status, a number of the server's own, or one of the constants above. */
  readonly code: number;
  /** The server's word for what is wrong ("invalid_code"): what callers decide by. */
  readonly errorCode: string | null;
  /** Null when there was no reply, or when its reader made the error. */
  readonly httpStatus: number | null;
  readonly body: unknown;
  readonly retryable: boolean | null;
  readonly requestId: string | null;

  constructor(code: number, message: string, details: Details = {}) {
    super(message);
    this.code = code;
    this.errorCode = details.errorCode ?? null;
    this.httpStatus = details.httpStatus ?? null;
    this.body = details.body ?? null;
    this.retryable = details.retryable ?? null;
    this.requestId = details.requestId ?? null;
  }

  override toString(): string {
    return `ApiException(${this.code} ${this.errorCode ?? ""} ${this.message})`;
  }
}

export function unexpectedReply(message = "unexpected response"): ApiException {
  return new ApiException(UNEXPECTED_REPLY, message);
}

/** Whether the server takes the session's refresh token no longer: only signing in again helps then. */
export function isRefreshTokenRejected({ code, errorCode }: ApiException): boolean {
  return errorCode === "invalid_refresh_token" || [40104, 40105, 40106, 40107].includes(code);
}

/** The same for a refused refresh. With other calls, 40103 only asks for one. */
export function isSessionOver(error: unknown): error is ApiException {
  return error instanceof ApiException && (isRefreshTokenRejected(error) || error.code === 40103);
}

/** Whether the server seems to be away: the same request may get through later. */
export function isOutOfReach(error: unknown): boolean {
  // 502 to 504 come from a gateway whose server is away.
  return error instanceof ApiException && [NO_REPLY, 502, 503, 504].includes(error.code);
}

/** Whether the server has refused something with one of these words. */
export function hasErrorCode(error: unknown, ...codes: readonly string[]): boolean {
  return error instanceof ApiException && error.errorCode !== null && codes.includes(error.errorCode);
}
