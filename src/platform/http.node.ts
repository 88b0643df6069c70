import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { Agent, type Dispatcher, Pool } from "undici";
import { parseUri, type Uri } from "../formats/uri.ts";
import { endDeadConnections } from "./dead-connections.node.ts";
import type { HttpClient, HttpRequest } from "./http.ts";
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

/** HTTP/1.1 from this thread. Connections are used again for up to a minute. */
export class NodeHttpClient implements HttpClient {
  readonly #connector: HttpConnector;
  readonly #agent: Agent;

  constructor(options: NodeHttpOptions = {}) {
    this.#connector = new HttpConnector(options);
    this.#agent = new Agent({
      // Every request brings limits of its own.
      headersTimeout: 0,
      bodyTimeout: 0,
      keepAliveTimeout: 60_000,
      maxHeaderSize: 256 * 1024,
      factory: (origin, poolOptions) => {
        const { username: address } = new URL(origin);
        const connect = this.#connector.to(decodeURIComponent(address) || null);
        return new Pool(origin, { ...poolOptions, connect });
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
    this.#agent.dispatch(
      {
        origin: originOf(uri, request.address),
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
    const known = this.#connector.addressOf(host);
    if (known !== null) return [known];
    try {
      return (await lookup(host, { all: true })).map(({ address }) => address);
    } catch (error) {
      throw new PlatformCallError("unreachable", (error as Error).message);
    }
  }

  /** Whether a name belongs to the app's own servers, although they are on this machine. */
  isCloud(host: string): boolean {
    return this.#connector.isCloud(host);
  }

  /** Ends all requests and connections. */
  async close(): Promise<void> {
    await this.#agent.destroy();
  }
}

/**
 * Requests with the same origin share their connections. An address that the request demands stands in the place of the
 * user name, so that it has connections of its own.
 */
function originOf({ scheme, host, port }: Uri, address: string | undefined): string {
  const user = address === undefined ? "" : `${encodeURIComponent(address)}@`;
  return `${scheme}://${user}${isIP(host) === 6 ? `[${host}]` : host}${port === null ? "" : `:${port}`}`;
}

/** Path and query as written; only what no request line can hold is escaped. */
function targetOf({ path, query }: Uri): string {
  const written = (path || "/") + (query === null ? "" : `?${query}`);
  return written.replace(/[^\x21-\x7e]+/g, (text) => encodeURIComponent(text.toWellFormed()));
}
