/*
 * Carries out HTTP requests for a page, which names each by a number of its own. begin() sends one
 * and answers only its head, read() then hands over one piece of the body per call, and end()
 * breaks off at either stage. They share one map, which an entry leaves when its body is finished,
 * when sending or reading fails, or when it is ended.
 */
import type { HttpClient, HttpRequest, HttpResponse } from "../src/platform/http.ts";
import type { HttpRelay, RelayedHead } from "../src/platform/http-relay.ts";
import { PlatformCallError } from "../src/platform/platform-call-error.ts";

/** The HTTP requests of one page. Bodies are read only as fast as the page asks for them. */
export class PageHttp implements HttpRelay {
  readonly #client: HttpClient;
  readonly #requests = new Map<number, { readonly abort: AbortController; response: HttpResponse | null }>();

  constructor(client: HttpClient) {
    this.#client = client;
  }

  async begin(id: number, request: HttpRequest): Promise<RelayedHead> {
    const abort = new AbortController();
    const entry: { readonly abort: AbortController; response: HttpResponse | null } = { abort, response: null };
    // Entered before sending, so that end() can abort a request whose head hasn't come yet.
    this.#requests.set(id, entry);
    try {
      const response = await this.#client.send(withoutNulls(request), abort.signal);
      entry.response = response;
      return { status: response.status, reason: response.reason, headers: response.headers };
    } catch (error) {
      this.#requests.delete(id);
      throw error;
    }
  }

  async read(id: number): Promise<Uint8Array | null> {
    const response = this.#requests.get(id)?.response;
    // Reached for an unknown or ended number, and also while the head is still awaited.
    if (!response) throw new PlatformCallError("aborted");
    try {
      const piece = await response.read();
      if (!piece) this.#requests.delete(id);
      return piece;
    } catch (error) {
      this.#requests.delete(id);
      throw error;
    }
  }

  async end(id: number): Promise<void> {
    const entry = this.#requests.get(id);
    this.#requests.delete(id);
    entry?.response?.close();
    entry?.abort.abort();
  }

  lookUp(host: string): Promise<string[]> {
    return this.#client.lookUp(host);
  }

  endAll(): void {
    // end() awaits nothing, so its work is done before the loop goes on.
    for (const id of Array.from(this.#requests.keys())) void this.end(id);
  }
}

/** Leaves out fields that are null: the page had left them undefined. */
function withoutNulls(request: HttpRequest): HttpRequest {
  return Object.fromEntries(Object.entries(request).filter(([, value]) => value !== null)) as unknown as HttpRequest;
}
