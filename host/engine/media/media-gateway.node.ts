import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { isLocalNetworkHost } from "../../../src/formats/local-hosts.ts";
import { parseUri } from "../../../src/formats/uri.ts";
import { lastPathSegment } from "../../../src/formats/web-addresses.ts";
import { type HttpClient, type HttpResponse, headerOf } from "../../../src/platform/http.ts";
import { hasCode } from "../../../src/platform/platform-call-error.ts";
import { isPlaylist, replaceAddresses } from "./hls-addresses.ts";
import { askUpstream } from "./upstream.node.ts";

/** How a page would ask for its media. */
export interface MediaSource {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  cookiesFor(url: string): Promise<string>;
  userAgent(): Promise<string>;
}

interface Grant {
  readonly source: MediaSource;
  /** The addresses that playlists have named, by their place in the gateway's addresses, and back. */
  readonly named: string[];
  readonly places: Map<string, number>;
  readonly requests: Set<AbortController>;
}

/** What a client may ask of the upstream; all else of its headers stays here. */
const passedUp = ["range", "if-range", "if-none-match", "if-modified-since"];
/** What the upstream's answer keeps on its way. */
const passedDown = [
  ...["content-type", "content-length", "content-encoding", "content-range", "content-disposition", "accept-ranges"],
  ...["etag", "last-modified", "cache-control", "expires", "retry-after"],
];
const MAX_PLAYLIST_BYTES = 8 * 1024 * 1024;
const RETRY_MS = 1000;
const MAX_WAIT_MS = 120_000;

/**
 * Serves the media of web pages to the player and the downloads, which know nothing of cookies and pages.
 *
 * Each address is a secret of its own and works until it is revoked. The player gets playlists in which every
 * address leads here too; the downloads read them as they are.
 */
export class MediaGateway {
  readonly #http: HttpClient;
  readonly #grants = new Map<string, Grant>();
  #server: Promise<{ server: Server; origin: string }> | null = null;
  /** Hears which part of which medium a player asks for. */
  onRange: ((url: string, start: number) => void) | null = null;

  constructor(http: HttpClient) {
    this.#http = http;
  }

  /** Null for what isn't on the web. */
  async open(source: MediaSource): Promise<string | null> {
    const uri = parseUri(source.url);
    if (!uri?.host || !/^https?$/.test(uri.scheme)) return null;
    this.#server ??= this.#listen();
    const { origin } = await this.#server;
    const token = randomBytes(24).toString("base64url");
    this.#grants.set(token, {
      source,
      named: [source.url],
      places: new Map([[source.url, 0]]),
      requests: new Set(),
    });
    return `${origin}/${token}/0/${nameFor(source.url)}`;
  }

  /** Ends the address and every request that still runs through it. */
  revoke(address: string): boolean {
    const token = parseUri(address)?.path.split("/")[1] ?? "";
    const grant = this.#grants.get(token);
    this.#grants.delete(token);
    for (const request of grant?.requests ?? []) request.abort();
    return grant !== undefined;
  }

  async stop(): Promise<void> {
    const listening = await this.#server;
    this.#grants.clear();
    listening?.server.closeAllConnections();
    listening?.server.close();
  }

  async #listen(): Promise<{ server: Server; origin: string }> {
    const server = createServer((request, response) => {
      this.#serve(request, response).catch(() => response.destroy());
    });
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(0, "127.0.0.1", resolve);
    });
    return { server, origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, token = "", place = ""] = (request.url ?? "").split("/");
    const grant = this.#grants.get(token);
    const url = grant?.named[Number(place)];
    const isKnownMethod = request.method === "GET" || request.method === "HEAD";
    // A web page that reached this port by another name would send that name.
    if (!grant || !url || !isKnownMethod || !/^127\.0\.0\.1:\d+$/.test(request.headers.host ?? "")) {
      response.writeHead(404).end();
      return;
    }
    const aborted = new AbortController();
    grant.requests.add(aborted);
    response.on("close", () => {
      grant.requests.delete(aborted);
      aborted.abort();
    });
    const isPlayer = /mpv|lavf/i.test(request.headers["user-agent"] ?? "");
    if (isPlayer) this.onRange?.(url, Number(/^bytes=(\d+)-/.exec(request.headers.range ?? "")?.[1] ?? 0));
    try {
      const upstream = await this.#ask(grant, url, request, aborted.signal);
      const { status, headers } = upstream.response;
      const isText = status === 200 && headerOf(headers, "content-encoding") === null;
      if (isPlayer && isText && isPlaylist(headerOf(headers, "content-type") ?? "", upstream.url)) {
        await this.#sendPlaylist(token, grant, upstream, request, response);
      } else await sendBody(upstream.response, response, request.method === "HEAD");
    } catch (error) {
      if (response.headersSent || aborted.signal.aborted) response.destroy();
      else response.writeHead(hasCode(error, "refused") ? 403 : hasCode(error, "timeout") ? 504 : 502).end();
    }
  }

  /** Holds the request while the server can't be reached: a player that is told of a failure gives up at once. */
  async #ask(grant: Grant, url: string, request: IncomingMessage, signal: AbortSignal) {
    const { source } = grant;
    const named = Object.entries(source.headers).filter(([name]) => !ownHeaders.includes(name.toLowerCase()));
    const has = (name: string) => named.some(([key]) => key.toLowerCase() === name);
    const headers = [
      ...named,
      ...(has("user-agent") ? [] : [["user-agent", await source.userAgent()] as const]),
      ...(has("accept") ? [] : [["accept", "*/*"] as const]),
      ["accept-encoding", "identity"] as const,
      ...passedUp.flatMap((name) => {
        const value = request.headers[name];
        return typeof value === "string" ? [[name, value] as const] : [];
      }),
    ];
    const upstream = {
      url,
      method: request.method!,
      headers,
      cookiesFor: source.cookiesFor,
      // What a public page's playlist names must not reach into this network.
      publicOnly: url !== source.url && !isLocalNetworkHost(parseUri(source.url)!.host),
    };
    const giveUpAt = performance.now() + MAX_WAIT_MS;
    for (;;) {
      try {
        return await askUpstream(this.#http, upstream, signal);
      } catch (error) {
        if (!hasCode(error, "unreachable") || signal.aborted || performance.now() > giveUpAt) throw error;
        await wait(RETRY_MS, null, { signal });
      }
    }
  }

  async #sendPlaylist(
    token: string,
    grant: Grant,
    upstream: { response: HttpResponse; url: string },
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const { origin } = await this.#server!;
    const text = request.method === "HEAD" ? "" : await upstream.response.text(MAX_PLAYLIST_BYTES);
    const playlist = replaceAddresses(text, upstream.url, (url) => {
      const place = grant.places.get(url) ?? grant.named.push(url) - 1;
      grant.places.set(url, place);
      return `${origin}/${token}/${place}/${nameFor(url)}`;
    });
    const contentType = headerOf(upstream.response.headers, "content-type") ?? "application/vnd.apple.mpegurl";
    response.writeHead(200, { "content-type": contentType, "cache-control": "no-store" });
    response.end(playlist);
  }
}

/** The gateway itself answers for these. */
const ownHeaders = [
  "host",
  "cookie",
  "connection",
  "content-length",
  "transfer-encoding",
  "accept-encoding",
  ...passedUp,
];

/** Players tell formats by the ending of an address too. */
function nameFor(url: string): string {
  return encodeURIComponent(lastPathSegment(parseUri(url)) || "media");
}

async function sendBody(from: HttpResponse, to: ServerResponse, headOnly: boolean): Promise<void> {
  const headers = from.headers.filter(([name]) => passedDown.includes(name.toLowerCase()));
  to.writeHead(from.status, from.reason, headers.flat());
  if (headOnly) {
    from.close();
    to.end();
    return;
  }
  for (;;) {
    const bytes = await from.read();
    if (bytes === null) break;
    if (!to.write(bytes)) await new Promise((resolve) => to.once("drain", resolve).once("close", resolve));
    if (to.destroyed) return from.close();
  }
  to.end();
}
