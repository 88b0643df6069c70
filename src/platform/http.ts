import { PlatformCallError } from "./platform-call-error.ts";

export type HttpHeaders = readonly (readonly [name: string, value: string])[];

export interface HttpRequest {
  readonly method: string;
  /** Path and query are sent as written: nothing is escaped or reordered but what HTTP can't carry. */
  readonly url: string;
  /** Exactly these, in this order, repeated ones as often as listed; the host adds only what HTTP needs. */
  readonly headers?: HttpHeaders;
  readonly body?: Uint8Array | string | null;
  /** How long the connection and the head of the answer may take together, measured beside the socket. */
  readonly headTimeoutMs?: number;
  /** How long the body may take as a whole. */
  readonly bodyTimeoutMs?: number;
  /** How long the body may stand still. */
  readonly idleTimeoutMs?: number;
  /** Where the host must be, whatever its name says; elsewhere the request fails with "refused". */
  readonly network?: HttpNetwork;
}

/** The internet, or this machine with the network around it. */
export type HttpNetwork = "public" | "local";

export interface HttpResponse {
  readonly status: number;
  readonly reason: string;
  /** As sent, with repeated names and their order. */
  readonly headers: HttpHeaders;
  /** The next piece of the body, or null at its end. Nothing is fetched ahead of the reader without bound. */
  read(): Promise<Uint8Array | null>;
  /** The whole rest; "tooLarge" when it is longer than `limit`. */
  bytes(limit?: number): Promise<Uint8Array>;
  /** The whole rest as UTF-8 text. */
  text(limit?: number): Promise<string>;
  /** Ends the request; its connection isn't used again when the body hadn't ended. */
  close(): void;
}

/**
 * Sends single requests. Redirects aren't followed: like 304 and errors they are answers as any other.
 *
 * Failures are `PlatformCallError`s with the code "timeout", "aborted", "unreachable" (no address, no
 * connection), "refused" (the host is in another network), "insecure" (certificate), "tooLarge" or "failed".
 */
export interface HttpClient {
  send(request: HttpRequest, signal?: AbortSignal): Promise<HttpResponse>;
  /** Every address of a host in both families; "unreachable" when there is none. */
  lookUp(host: string): Promise<string[]>;
}

/** The first header of that name, whatever its case; null when there is none. */
export function headerOf(headers: HttpHeaders, name: string): string | null {
  const wanted = name.toLowerCase();
  return headers.find(([key]) => key.toLowerCase() === wanted)?.[1] ?? null;
}

/**
 * The address that an answer redirects to; null when it is no redirect. Fails when it names several, and closes the
 * answer.
 */
export function redirectOf(response: Pick<HttpResponse, "status" | "headers" | "close">): string | null {
  const places = response.headers.filter(([name]) => name.toLowerCase() === "location");
  if (places.length > 1) {
    response.close();
    throw new PlatformCallError("failed", "the answer names several locations");
  }
  return [301, 302, 303, 307, 308].includes(response.status) ? (places[0]?.[1] ?? null) : null;
}

/** The rest of a body in one piece. When that is longer than `limit`, closes the body and fails with "tooLarge". */
export async function readToEnd(
  body: Pick<HttpResponse, "read" | "close">,
  limit = Number.POSITIVE_INFINITY,
): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for (let piece = await body.read(); piece !== null; piece = await body.read()) {
    pieces.push(piece);
    length += piece.length;
    if (length > limit) {
      body.close();
      throw new PlatformCallError("tooLarge", `the body is longer than ${limit} bytes`);
    }
  }
  const whole = new Uint8Array(length);
  let at = 0;
  for (const piece of pieces) {
    whole.set(piece, at);
    at += piece.length;
  }
  return whole;
}
