import { type HttpClient, type HttpHeaders, type HttpRequest, type HttpResponse, readToEnd } from "./http.ts";
import { PlatformCallError } from "./platform-call-error.ts";

/** The head of an answer. The body is read by the number that the caller has given to the request. */
export interface RelayedHead {
  readonly status: number;
  readonly reason: string;
  readonly headers: HttpHeaders;
}

/** HTTP for the other side of a messenger: the caller numbers its requests and pulls the bodies piece by piece. */
export interface HttpRelay {
  begin(id: number, request: HttpRequest): Promise<RelayedHead>;
  /** The next piece of the body; null at its end. */
  read(id: number): Promise<Uint8Array | null>;
  /** Ends a request, whether its answer has come or not. */
  end(id: number): Promise<void>;
  lookUp(host: string): Promise<string[]>;
}

/** An `HttpClient` whose connections are made by the other side. */
export class RelayedHttpClient implements HttpClient {
  readonly #relay: HttpRelay;
  #lastId = 0;

  constructor(relay: HttpRelay) {
    this.#relay = relay;
  }

  async send(request: HttpRequest, signal?: AbortSignal): Promise<HttpResponse> {
    if (signal?.aborted) throw new PlatformCallError("aborted");
    const id = ++this.#lastId;
    // Fails only when the connection to the other side is gone, and then so is the request.
    const end = () => void this.#relay.end(id).catch(() => {});
    signal?.addEventListener("abort", end, { once: true });
    const finish = () => signal?.removeEventListener("abort", end);
    try {
      const head = await this.#relay.begin(id, request);
      return new RelayedResponse(head, () => this.#relay.read(id), end, finish);
    } catch (error) {
      finish();
      throw error;
    }
  }

  lookUp(host: string): Promise<string[]> {
    return this.#relay.lookUp(host);
  }
}

class RelayedResponse implements HttpResponse {
  readonly status: number;
  readonly reason: string;
  readonly headers: HttpHeaders;
  readonly #readNext: () => Promise<Uint8Array | null>;
  readonly #end: () => void;
  readonly #finish: () => void;
  #closed = false;
  #atEnd = false;

  constructor(head: RelayedHead, readNext: () => Promise<Uint8Array | null>, end: () => void, finish: () => void) {
    this.status = head.status;
    this.reason = head.reason;
    this.headers = head.headers;
    this.#readNext = readNext;
    this.#end = end;
    this.#finish = finish;
  }

  async read(): Promise<Uint8Array | null> {
    if (this.#atEnd) return null;
    if (this.#closed) throw new PlatformCallError("aborted");
    const piece = await this.#readNext();
    if (!piece) {
      this.#atEnd = true;
      this.#finish();
    }
    return piece;
  }

  bytes(limit?: number): Promise<Uint8Array> {
    return readToEnd(this, limit);
  }

  async text(limit?: number): Promise<string> {
    return new TextDecoder().decode(await this.bytes(limit));
  }

  close(): void {
    if (this.#closed || this.#atEnd) return;
    this.#closed = true;
    this.#finish();
    this.#end();
  }
}
