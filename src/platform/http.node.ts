import { isIP } from "node:net";
import { Agent, type Dispatcher, Pool } from "undici";
import { parseUri, type Uri } from "../formats/uri.ts";
import { endDeadConnections } from "./dead-connections.node.ts";
import type { HttpClient, HttpNetwork, HttpRequest } from "./http.ts";
import { type ConnectorOptions, HttpConnector } from "./http-connector.node.ts";
import { HttpExchange, type NodeHttpResponse } from "./http-exchange.node.ts";
import { PlatformCallError } from "./platform-call-error.ts";

/** Where names lead, and which certificates are trusted. */
export type NodeHttpOptions = ConnectorOptions;

export interface NodeHttpRequest extends Omit<HttpRequest, "body"> {
  /**
   * Pieces are fetched no faster than they are sent, and their "content-length" must be among the headers. When the
   * answer comes before their end, the rest isn't sent.
   */
  readonly body?: HttpRequest["body"] | AsyncIterable<Uint8Array>;
}

const LOOK_UP_LIMIT_MS = 30_000;
/** A certificate that a server has forgotten to send: a few kilobytes, asked for while a request waits. */
const CERTIFICATE_BYTES = 64 * 1024;
const CERTIFICATE_LIMIT_MS = 5000;

/** Those who wait for an answer of the same servers. */
interface Waiting {
  requests: number;
  /** Aborted when nobody waits any longer: then no more connections are needed. */
  readonly end: AbortController;
}

/** HTTP/1.1 from this thread. Connections are used again for up to a minute. */
export class NodeHttpClient implements HttpClient {
  readonly #connector: HttpConnector;
  readonly #agent: Agent;
  readonly #waiting = new Map<string, Waiting>();

  constructor(options: NodeHttpOptions = {}) {
    this.#connector = new HttpConnector(options, (url, signal) => this.#getCertificate(url, signal));
    this.#agent = new Agent({
      // Every request brings limits of its own.
      headersTimeout: 0,
      bodyTimeout: 0,
      keepAliveTimeout: 60_000,
      maxHeaderSize: 256 * 1024,
      factory: (origin, poolOptions) => {
        const network = new URL(origin).username as HttpNetwork | "";
        const wanted = () => this.#waiting.get(String(origin))?.end.signal ?? AbortSignal.abort();
        return new Pool(origin, { ...poolOptions, connect: this.#connector.to(network || null, wanted) });
      },
    });
  }

  async send(request: NodeHttpRequest, signal?: AbortSignal): Promise<NodeHttpResponse> {
    if (signal?.aborted) throw new PlatformCallError("aborted");
    const uri = parseUri(request.url);
    if (!uri?.host || !/^https?$/.test(uri.scheme)) {
      throw new PlatformCallError("failed", `not an address for HTTP: ${request.url}`);
    }
    endDeadConnections();
    const exchange = new HttpExchange(request, signal);
    const origin = originOf(uri, request.network);
    this.#noteWaiting(origin, exchange.response);
    this.#agent.dispatch(
      {
        origin,
        path: targetOf(uri),
        method: request.method as Dispatcher.HttpMethod,
        headers: (request.headers ?? []).flat(),
        body: (request.body ?? null) as Dispatcher.DispatchOptions["body"],
      },
      exchange,
    );
    return exchange.response;
  }

  async lookUp(host: string): Promise<string[]> {
    const addresses = await this.#connector.lookUp(host, AbortSignal.timeout(LOOK_UP_LIMIT_MS));
    return addresses.map(({ address }) => address);
  }

  /** Whether a name belongs to the app's own servers, although they are on this machine. */
  isCloud(host: string): boolean {
    return this.#connector.isCloud(host);
  }

  /** Ends all requests and connections. */
  async close(): Promise<void> {
    await this.#agent.destroy();
  }

  #noteWaiting(origin: string, answer: Promise<unknown>): void {
    const waiting = this.#waiting.getOrInsertComputed(origin, () => ({ requests: 0, end: new AbortController() }));
    waiting.requests++;
    const leave = () => {
      if (--waiting.requests > 0) return;
      this.#waiting.delete(origin);
      waiting.end.abort(new PlatformCallError("aborted"));
    };
    answer.then(leave, leave);
  }

  async #getCertificate(url: string, signal: AbortSignal): Promise<Uint8Array> {
    const limits = { headTimeoutMs: CERTIFICATE_LIMIT_MS, bodyTimeoutMs: CERTIFICATE_LIMIT_MS };
    const response = await this.send({ method: "GET", url, network: "public", ...limits }, signal);
    if (response.status === 200) return response.bytes(CERTIFICATE_BYTES);
    response.close();
    throw new PlatformCallError("failed", `no certificate: ${response.status}`);
  }
}

/**
 * Requests with the same origin share their connections. The network that a request demands stands in the place of the
 * user name, so that it has connections of its own.
 */
function originOf({ scheme, host, port }: Uri, network: HttpNetwork | undefined): string {
  const user = network === undefined ? "" : `${network}@`;
  return `${scheme}://${user}${isIP(host) === 6 ? `[${host}]` : host}${port === null ? "" : `:${port}`}`;
}

/** Path and query as written; only what no request line can hold is escaped. */
function targetOf({ path, query }: Uri): string {
  const written = (path || "/") + (query === null ? "" : `?${query}`);
  return written.replace(/[^\x21-\x7e]+/g, (text) => encodeURIComponent(text.toWellFormed()));
}
