import { decodeUtf8 } from "../formats/utf8.ts";
import type { Clock } from "../toolkit/clock.ts";
import type { HttpClient } from "./http.ts";
import { PlatformCallError } from "./platform-call-error.ts";

export interface FetchLimits {
  /** How long the whole request may take, from the look-up of the name to the last byte. */
  readonly timeoutMs?: number;
  readonly maxBytes?: number;
}

const defaults = { timeoutMs: 10_000, maxBytes: 256 * 1024 };

/** Gets an address whose whole answer must be small and soon there. Redirects are answers like any other. */
export async function fetchWithin(
  http: Pick<HttpClient, "send">,
  clock: Clock,
  url: string,
  limits: FetchLimits = {},
): Promise<{ readonly status: number; readonly body: Uint8Array }> {
  const { timeoutMs, maxBytes } = { ...defaults, ...limits };
  const abort = new AbortController();
  const timer = clock.after(timeoutMs, () => abort.abort());
  try {
    const response = await http.send({ method: "GET", url }, abort.signal);
    return { status: response.status, body: await response.bytes(maxBytes) };
  } catch (error) {
    throw abort.signal.aborted ? new PlatformCallError("timeout") : error;
  } finally {
    timer.cancel();
  }
}

/** The text at an address without the white space around it; null when it is empty or can't be fetched. */
export async function fetchTextWithTimeout(
  http: Pick<HttpClient, "send">,
  clock: Clock,
  url: string,
  limits?: FetchLimits,
): Promise<string | null> {
  try {
    const { status, body } = await fetchWithin(http, clock, url, limits);
    return status === 200 ? decodeUtf8(body)?.trim() || null : null;
  } catch {
    return null;
  }
}
