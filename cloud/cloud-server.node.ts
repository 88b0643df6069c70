/*
 * Turns each HTTPS request into one `CloudReply` and writes it out. `#serve` splits the address,
 * `#answer` looks up the route, runs it and makes a refusal of whatever it throws, and `#send`
 * writes status, headers and body. The routes are compiled once in the constructor and only read
 * afterwards, so requests share no changing state here. `interfere`, where given, stands around
 * `#answer` and can replace or drop its reply. The port is known once `listen` has ended.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer, type Server } from "node:https";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout as wait } from "node:timers/promises";
import type { ServerCertificate } from "../src/platform/certificate.node.ts";
import { reportError } from "../src/toolkit/error-reporter.ts";
import { CloudError } from "./cloud-error.ts";
import { CloudRequest, type Session } from "./cloud-request.node.ts";
import { CloudReply, type Route, type Routes } from "./subject.node.ts";

export interface CloudServerOptions {
  readonly certificate: ServerCertificate;
  /**
   * The Host header is lowercased before it is compared with these, so a name with capitals would
   * match no request.
   */
  readonly names: { readonly services: readonly string[]; readonly media: string };
  /**
   * The order counts: the first route whose method and pattern fit gets the request.
   */
  readonly routes: readonly Routes[];
  findSession(token: string): Session | null;
  now(): number;
  /** Stands between each request and its answer; null cuts the connection. Only tests have one. */
  readonly interfere?: (
    request: IncomingMessage,
    path: string,
    answer: () => Promise<CloudReply>,
  ) => Promise<CloudReply | null>;
}

interface KnownRoute {
  readonly method: string;
  readonly pattern: RegExp;
  readonly route: Route;
}

const HANDSHAKE_LIMIT_MS = 10_000;
const SILENCE_LIMIT_MS = 120_000;
/** Clients keep their connections for a minute. */
const KEEP_ALIVE_MS = 65_000;
/** More than all pages of a browser can open: they must not keep the app out. */
const MAX_CONNECTIONS = 2000;
const STOP_LIMIT_MS = 2000;

/** Web pages ask, too, and the browser would keep each question with its answer. */
const jsonHeaders = { "Content-Type": "application/json; charset=utf-8", "Cache-Control": "no-store" };

/** Speaks HTTPS on this machine alone, and hands each request to its route. */
export class CloudServer {
  readonly #options: CloudServerOptions;
  readonly #routes: readonly KnownRoute[];
  readonly #server: Server;

  constructor(options: CloudServerOptions) {
    this.#options = options;
    this.#routes = options.routes
      .flatMap((routes) => Object.entries(routes))
      .map(([place, route]) => {
        // "GET /files/:id/path" becomes the method "GET" and the pattern
        // `^/files/(?<id>[^/]+)/path$`. Only "." and "+" are escaped, so other signs with a
        // meaning in patterns keep it when a place contains them.
        const [method = "", path = ""] = place.split(" ");
        // A part with ":" takes one segment, whatever it says.
        const pattern = new RegExp(`^${path.replace(/[.+]/g, "\\$&").replace(/:(\w+)/g, "(?<$1>[^/]+)")}$`);
        return { method, pattern, route };
      });
    this.#server = createServer(
      {
        ...options.certificate,
        handshakeTimeout: HANDSHAKE_LIMIT_MS,
        headersTimeout: HANDSHAKE_LIMIT_MS,
        keepAliveTimeout: KEEP_ALIVE_MS,
        // An upload may take hours as long as it moves.
        requestTimeout: 0,
      },
      (request, response) => {
        // `#serve` fails when a reply can't be sent, such as when the client hangs up in the
        // middle of a stream. The head may be out by then, so cutting the connection is all that
        // is left; uncaught, the rejection would end the process.
        this.#serve(request, response).catch(() => response.destroy());
      },
    );
    this.#server.maxConnections = MAX_CONNECTIONS;
    // As `requestTimeout` is off, this is what ends an upload that has stopped moving.
    this.#server.setTimeout(SILENCE_LIMIT_MS);
  }

  /** Answers the port. */
  async listen(): Promise<number> {
    // Port 0 lets the system choose a free one.
    this.#server.listen(0, "127.0.0.1");
    await once(this.#server, "listening");
    return (this.#server.address() as AddressInfo).port;
  }

  /** Lets running requests end. */
  async stop(): Promise<void> {
    // Asked for before `close()` so that the event can't be missed. Requests get up to two seconds
    // to end; then their connections are cut, and the second wait for `closed` covers the case
    // that the timer came first.
    const closed = once(this.#server, "close");
    this.#server.close();
    await Promise.race([closed, wait(STOP_LIMIT_MS, null, { ref: false })]);
    this.#server.closeAllConnections();
    await closed;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Only the first "?" splits: "/a?b=1?c" gives "/a" and "b=1?c". The path stays encoded until a
    // route has matched.
    const [, path = "", query = ""] = /^([^?]*)\??(.*)$/s.exec(request.url ?? "") ?? [];
    const answer = () => this.#answer(request, path, new URLSearchParams(query));
    const { interfere } = this.#options;
    const reply = interfere ? await interfere(request, path, answer) : await answer();
    // Null comes from `interfere` alone. The client then sees a broken connection and no status.
    if (reply === null) request.socket.destroy();
    else await this.#send(reply, request, response);
  }

  async #answer(request: IncomingMessage, path: string, query: URLSearchParams): Promise<CloudReply> {
    try {
      const { route, params } = this.#find(request, path);
      const { findSession } = this.#options;
      const result = await route(new CloudRequest(request, { params, query, findSession }));
      if (result instanceof CloudReply) return result;
      // A route that returns nothing is answered with 204, without a body.
      return result === undefined ? new CloudReply(204, {}) : new CloudReply(200, { body: result as object });
    } catch (error) {
      // Errors that come from a client that has hung up are no failures of the cloud.
      if (!(error instanceof CloudError) && !request.destroyed) reportError(error, `cloud: ${request.method} ${path}`);
      // The client learns nothing about an unexpected error but the general text; the error itself
      // goes to the report above.
      const refusal = error instanceof CloudError ? error : new CloudError("internal_error");
      const requestId = String(request.headers["x-request-id"] ?? randomUUID());
      const body = refusal.toJson(request.headers["accept-language"] ?? "", requestId);
      return new CloudReply(refusal.status, { body });
    }
  }

  #find(request: IncomingMessage, path: string): { route: Route; params: Record<string, string> } {
    const { services, media } = this.#options.names;
    // A client may write out the default port. With another port, as in "name:8443", the host
    // matches nothing and gets 421.
    const host = (request.headers.host ?? "").toLowerCase().replace(/:443$/, "");
    if (host !== media && !services.includes(host)) throw new CloudError("wrong_server");
    // Paths below "/media/" exist on the media server alone, and it has no others. Either mix-up
    // is a 404.
    if ((host === media) !== path.startsWith("/media/")) throw new CloudError("not_found");
    // A HEAD request runs the route for GET, and `#send` leaves out the body.
    const method = request.method === "HEAD" ? "GET" : request.method;
    for (const known of this.#routes) {
      const found = known.method === method && known.pattern.exec(path);
      if (!found) continue;
      // Decoded only after the match, so "%2F" in a segment becomes a "/" in the parameter and
      // doesn't split the path.
      const params = Object.entries(found.groups ?? {}).map(([name, value]) => [name, decode(value)]);
      return { route: known.route, params: Object.fromEntries(params) };
    }
    // A known path with a method that it doesn't have ends here, too.
    throw new CloudError("not_found");
  }

  async #send({ status, headers, body }: CloudReply, request: IncomingMessage, response: ServerResponse) {
    const isRaw = typeof body === "string" || body instanceof Uint8Array || body instanceof Readable;
    const content = isRaw || body === undefined ? body : JSON.stringify(body);
    response.sendDate = false;
    // The length is counted in bytes, not in characters: "请" has three. A route's own headers come
    // last and replace the ones above them.
    response.writeHead(status, {
      Date: new Date(this.#options.now()).toUTCString(),
      "X-Content-Type-Options": "nosniff",
      ...(!isRaw && content !== undefined && jsonHeaders),
      ...(content instanceof Readable || status === 204 || status === 304
        ? {}
        : { "Content-Length": Buffer.byteLength((content ?? "") as string | Uint8Array) }),
      // The rest of a body that nobody wants isn't read to its end.
      ...(hasBody(request) && !request.complete && { Connection: "close" }),
      ...headers,
    });
    if (!(content instanceof Readable)) response.end(request.method === "HEAD" ? undefined : content);
    else if (request.method === "HEAD") {
      // Nobody will read the stream, so it is ended here and doesn't hold on to its source.
      content.destroy();
      response.end();
    } else await pipeline(content, response);
  }
}

function hasBody({ headers }: IncomingMessage): boolean {
  // A chunked body announces no length, so the header's presence has to do.
  return headers["transfer-encoding"] !== undefined || Number(headers["content-length"] ?? 0) > 0;
}

function decode(segment: string): string {
  try {
    // Throws on broken escapes such as "%zz". Such an address names nothing, so it gets a 404 and
    // not a 500.
    return decodeURIComponent(segment);
  } catch {
    throw new CloudError("not_found");
  }
}
