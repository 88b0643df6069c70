import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as wait } from "node:timers/promises";
import { isLocalNetworkHost } from "../../../src/formats/local-hosts.ts";
import { parseUri, resolveUri } from "../../../src/formats/uri.ts";
import { lastPathSegment, originOfUrl } from "../../../src/formats/web-addresses.ts";
import {
  BEGUN_FROM,
  type GatewayFailure,
  headersForFailure,
  headersForReached,
  SILENT_SERVER,
  targetIn,
  WANTED_VARIANT,
} from "../../../src/platform/engine/gateway-protocol.ts";
import type { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { type HttpHeaders, headerOf, readToEnd } from "../../../src/platform/http.ts";
import type { NodeHttpResponse } from "../../../src/platform/http-exchange.node.ts";
import { hasCode, PlatformCallError } from "../../../src/platform/platform-call-error.ts";
import { giveBack } from "../../../src/platform/read-blocks.node.ts";
import { type Clock, systemClock } from "../../../src/toolkit/clock.ts";
import { unlessAborted } from "../../../src/toolkit/unless-aborted.ts";
import { replaceDashAddresses } from "./dash-addresses.ts";
import type { GatewayCalls, GatewayHelp, MediaSource } from "./gateway-calls.ts";
import { GatewayCookies, untilGone } from "./gateway-cookies.ts";
import { keepVariant, replaceAddresses } from "./hls-addresses.ts";
import { MAX_NAMED_LENGTH, NamedAddresses } from "./named-addresses.ts";
import { type FilmProgress, Patience } from "./patience.ts";
import { askUpstream } from "./upstream.node.ts";

interface Grant extends FilmProgress {
  readonly source: MediaSource;
  readonly cookies: GatewayCookies;
  /** Whether the source lies in this network, once somebody has asked for it. */
  isLocal: Promise<boolean> | null;
  /** The source's server has answered at least once, be it with a refusal. */
  hasAnswered: boolean;
  readonly named: NamedAddresses;
  /** The addresses from which manifests came in the end, after all redirects: relative addresses count from there. */
  readonly manifests: Map<number, string>;
  readonly requests: Set<AbortController>;
}

/** The request headers that are passed on to the upstream, the server that has the media. All others stay here. */
const passedUp = ["range", "if-range", "if-none-match", "if-modified-since"];
/** The headers of the upstream's answer that are passed back. */
const passedDown = [
  "content-type",
  "content-length",
  "content-encoding",
  "content-range",
  "content-disposition",
  "accept-ranges",
  "etag",
  "last-modified",
  "cache-control",
  "expires",
  "retry-after",
];
const MAX_PLAYLIST_BYTES = 8 * 1024 * 1024;
/** The gateway's addresses may be longer than those that they replace. */
const MAX_REPLACED_LENGTH = 2 * MAX_PLAYLIST_BYTES;
/** Downloads name the address that they want in a header. */
const MAX_HEADER_BYTES = 256 * 1024;
const RETRY_MS = 1000;
const MAX_WAIT_MS = 120_000;
const DOWNLOAD_PATIENCE_MS = 60_000;
const DOWNLOAD_REDIRECTS = 5;
/** A server that is busy, or breaks a connection off, gets so many more chances before a player hears of it. */
const SECOND_CHANCES = 3;
const LONGEST_PAUSE_MS = 8_000;

/**
 * Serves the media of web pages to the player and the downloads, which know nothing of cookies and pages.
 *
 * Each address is a secret of its own and works until it is revoked. The player gets playlists in which every
 * address leads here too; the downloads read them as they are and name what they want, see `gateway-protocol.ts`.
 */
export class MediaGateway implements GatewayCalls {
  readonly #http: NodeHttpClient;
  readonly #help: GatewayHelp;
  readonly #clock: Clock;
  readonly #cookies: GatewayCookies;
  readonly #grants = new Map<string, Grant>();
  #server: Promise<{ server: Server; origin: string }> | null = null;
  #reportsRanges = false;

  constructor(http: NodeHttpClient, help: GatewayHelp, clock: Clock = systemClock) {
    this.#http = http;
    this.#help = help;
    this.#clock = clock;
    this.#cookies = new GatewayCookies(() => help.cookies(""), clock);
  }

  async open(source: MediaSource): Promise<string | null> {
    const uri = parseUri(source.url);
    if (!uri?.host || !/^https?$/.test(uri.scheme)) return null;
    this.#server ??= this.#listen();
    const { origin } = await this.#server;
    const token = randomBytes(24).toString("base64url");
    const cookies =
      source.storage === ""
        ? this.#cookies
        : new GatewayCookies(
            untilGone(() => this.#help.cookies(source.storage)),
            this.#clock,
          );
    // The first request may come when the tab is gone.
    if (source.storage === "incognito") await cookies.headerFor(source.url);
    this.#grants.set(token, {
      source,
      cookies,
      isLocal: null,
      hasAnswered: false,
      isComing: false,
      named: new NamedAddresses(source.url),
      manifests: new Map(),
      requests: new Set(),
    });
    return `${origin}/${token}/0/${nameFor(source.url)}`;
  }

  async revoke(address: string): Promise<boolean> {
    const token = parseUri(address)?.path.split("/")[1] ?? "";
    const grant = this.#grants.get(token);
    this.#grants.delete(token);
    for (const request of grant?.requests ?? []) request.abort();
    return grant !== undefined;
  }

  async reportRanges(on: boolean): Promise<void> {
    this.#reportsRanges = on;
  }

  async stop(): Promise<void> {
    const listening = await this.#server;
    this.#grants.clear();
    listening?.server.closeAllConnections();
    listening?.server.close();
  }

  async #listen(): Promise<{ server: Server; origin: string }> {
    const server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
      this.#serve(request, response).catch(() => response.destroy());
    });
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(0, "127.0.0.1", resolve);
    });
    return { server, origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Players ask here for all addresses that they find, as of a proxy: playlists can hide some from `#leadHere`.
    const path = request.url!.replace(`http://127.0.0.1:${request.socket.localPort}/`, "/");
    const [, token = "", place = "", ...rest] = path.split("/");
    const grant = this.#grants.get(token);
    const target = targetIn(request.headers);
    const url = target ?? (grant && addressedBy(grant, Number(place), rest.join("/")));
    const isKnownMethod = request.method === "GET" || request.method === "HEAD";
    // A web page that reached this port by another name would send that name.
    if (!grant || !url || !isKnownMethod || !/^127\.0\.0\.1:\d+$/.test(request.headers.host ?? "")) {
      response.writeHead(404, headersForFailure("unreachable").flat()).end();
      return;
    }
    const isPlayer = target === null && /mpv|lavf/i.test(request.headers["user-agent"] ?? "");
    const aborted = new AbortController();
    const patience = new Patience(grant, aborted.signal, isPlayer ? this.#clock : null);
    grant.requests.add(aborted);
    response.on("close", () => {
      grant.requests.delete(aborted);
      patience.rest();
      aborted.abort();
    });
    if (isPlayer && this.#reportsRanges) {
      const start = Number(/^bytes=(\d+)-/.exec(request.headers.range ?? "")?.[1] ?? 0);
      this.#help.rangeAsked(url, start).catch(() => {});
    }
    try {
      const upstream = await this.#ask(grant, url, request, target !== null, patience);
      // Servers give manifests many content types, so their beginning decides.
      const beginning = isPlayer && isWhole(upstream.response) ? await upstream.response.read() : null;
      if (beginning) patience.rest();
      const replace = beginning && replacementFor(beginning);
      if (replace) {
        grant.manifests.set(Number(place), upstream.url);
        const text = decoder.decode(beginning) + (await readRest(upstream.response, patience));
        const wanted = grant.source.headers[WANTED_VARIANT];
        const chosen = wanted === undefined ? text : keepVariant(text, upstream.url, wanted);
        const replaced = await this.#leadHere(token, grant, chosen, upstream.url, replace);
        const contentType = headerOf(upstream.response.headers, "content-type") ?? "text/plain";
        response.writeHead(200, { "content-type": contentType, "cache-control": "no-store" });
        response.end(replaced);
      } else {
        const reached = target === null || upstream.url === target ? [] : headersForReached(upstream.url);
        const isHead = request.method === "HEAD";
        await sendBody(upstream.response, reached, response, { headOnly: isHead, beginning, patience });
      }
    } catch (error) {
      if (response.headersSent || aborted.signal.aborted) response.destroy();
      else if (patience.isOver) response.writeHead(504, SILENT_SERVER).end();
      else {
        const status = hasCode(error, "refused") ? 403 : hasCode(error, "timeout") ? 504 : 502;
        response.writeHead(status, headersForFailure(failureOf(error)).flat()).end();
      }
    }
  }

  /**
   * Asks the server. A player's request is held while a server can't be reached that was there before: the player gives
   * up as soon as it hears of a failure.
   */
  async #ask(grant: Grant, url: string, request: IncomingMessage, isDownload: boolean, patience: Patience) {
    const { source } = grant;
    const { signal } = patience;
    const uri = parseUri(url);
    if (!uri?.host || !/^https?$/.test(uri.scheme)) throw new PlatformCallError("refused", "no web address", "notWeb");
    const named = Object.entries(source.headers).filter(([name]) => !ownHeaders.includes(name.toLowerCase()));
    const referer = named.find(([name]) => /^referer$/i.test(name))?.[1] ?? "";
    const begunFrom = source.headers[BEGUN_FROM] ?? url;
    // Whom a page's playlist may send cookies to depends on the page, as in browsers, wherever the playlist lies.
    const chosenFrom = url === source.url ? null : [source.url, referer];
    const from = source.page === undefined ? chosenFrom : [source.page];
    const has = (name: string) => named.some(([key]) => key.toLowerCase() === name);
    const headers = [
      ...named,
      ...(has("user-agent") ? [] : [["user-agent", source.userAgent] as const]),
      ...(has("accept") ? [] : [["accept", "*/*"] as const]),
      ["accept-encoding", "identity"] as const,
      ...passedUp.flatMap((name) => {
        const value = request.headers[name];
        return typeof value === "string" ? [[name, value] as const] : [];
      }),
    ];
    grant.isLocal ??= this.#findWhetherLocal(grant);
    const isLocal = await unlessAborted(grant.isLocal, signal);
    const upstream = {
      url,
      method: request.method!,
      headers,
      origin: originOfUrl(source.url),
      cookiesFor: (asked: string, via: readonly string[]) => grant.cookies.headerFor(asked, from, [begunFrom, ...via]),
      // What a public page's playlist names must not reach into this network.
      publicOnly: url !== source.url && !isLocal,
      isLocal: url === source.url && isLocal,
      ...(isDownload && { patienceMs: DOWNLOAD_PATIENCE_MS, maxRedirects: DOWNLOAD_REDIRECTS }),
    };
    const giveUpAt = performance.now() + (isDownload || !grant.hasAnswered ? 0 : MAX_WAIT_MS);
    for (let chances = isDownload ? 0 : SECOND_CHANCES; ; ) {
      let pause = RETRY_MS;
      try {
        const answer = await askUpstream(this.#http, upstream, signal);
        grant.hasAnswered = true;
        patience.begin();
        const { status, headers: said } = answer.response;
        if (chances === 0 || (status !== 429 && status < 500)) return answer;
        answer.response.close();
        const wished = Number(headerOf(said, "retry-after")) * 1000;
        pause = Math.min(wished > 0 ? wished : RETRY_MS * 2 ** (SECOND_CHANCES - chances), LONGEST_PAUSE_MS);
        chances--;
      } catch (error) {
        const isAway = hasCode(error, "unreachable") && performance.now() < giveUpAt;
        const mayCome = isAway || (hasCode(error, "failed") && chances-- > 0);
        if (!mayCome || signal.aborted) throw error;
      }
      await wait(pause, null, { signal });
    }
  }

  /** Whether the source lies in the person's own network: media servers at home often have names that hide it. */
  async #findWhetherLocal(grant: Grant): Promise<boolean> {
    const { host } = parseUri(grant.source.url)!;
    if (isLocalNetworkHost(host)) return true;
    if (this.#http.isCloud(host)) return false;
    try {
      return (await this.#http.lookUp(host)).every(isLocalNetworkHost);
    } catch {
      // The next request may have more luck.
      grant.isLocal = null;
      return false;
    }
  }

  /** Has all that a manifest names lead through this gateway. */
  async #leadHere(token: string, grant: Grant, text: string, base: string, replace: Replacement): Promise<string> {
    const { origin } = await this.#server!;
    let length = 0;
    let namedLength = 0;
    /** All pieces of a film may lie in one file. */
    let last = { url: "", address: "" };
    return replace(text, base, (url) => {
      if (url !== last.url) {
        const address = `${origin}/${token}/${grant.named.placeOf(url)}/${url.endsWith("/") ? "" : nameFor(url)}`;
        last = { url, address };
        namedLength += url.length;
      }
      length += last.address.length;
      // No film has so many pieces, and everybody else would wait for them.
      if (length > MAX_REPLACED_LENGTH || namedLength > MAX_NAMED_LENGTH)
        throw new PlatformCallError("refused", "an endless manifest", "failed");
      return last.address;
    });
  }
}

type Replacement = typeof replaceAddresses;

const decoder = new TextDecoder("utf-8", { ignoreBOM: true });

/** How the addresses of a manifest are replaced; null for all other media. */
function replacementFor(beginning: Uint8Array): Replacement | null {
  const text = decoder.decode(beginning.subarray(0, 4096)).replace(/^\uFEFF?\s*/, "");
  if (text.startsWith("#EXTM3U")) return replaceAddresses;
  return text.startsWith("<") && /<MPD[\s>]/.test(text) ? replaceDashAddresses : null;
}

/** Whether the answer begins at the beginning: players ask for films in parts, also when they want all of them. */
function isWhole({ status, headers }: NodeHttpResponse): boolean {
  if (headerOf(headers, "content-encoding") !== null) return false;
  return status === 200 || (status === 206 && /^bytes 0-/.test(headerOf(headers, "content-range") ?? ""));
}

/** The address that a player asks for: one that a manifest has named, or one relative to that. */
function addressedBy({ named, manifests }: Grant, place: number, rest: string): string | undefined {
  const url = named.at(place);
  if (url === undefined || (rest === nameFor(url) && !url.endsWith("/"))) return url;
  return resolveUri(manifests.get(place) ?? url, rest)?.text;
}

/** Headers that the gateway sets itself, whatever the source's headers say. */
const ownHeaders = [
  "host",
  "cookie",
  "connection",
  "content-length",
  "transfer-encoding",
  "accept-encoding",
  WANTED_VARIANT,
  BEGUN_FROM,
  ...passedUp,
];

/** Players tell formats by the ending of an address too. */
function nameFor(url: string): string {
  return encodeURIComponent(lastPathSegment(parseUri(url)) || "media");
}

function failureOf(error: unknown): GatewayFailure {
  if (!(error instanceof PlatformCallError)) return "failed";
  if (error.code === "refused") return (error.details as GatewayFailure | null) ?? "private";
  const failures: readonly string[] = ["unreachable", "insecure", "timeout"] satisfies GatewayFailure[];
  return failures.includes(error.code) ? (error.code as GatewayFailure) : "failed";
}

/**
 * Reads the rest of a manifest. Nothing of the film has come yet, so it may come slowly, but its server may not fall
 * silent.
 */
async function readRest(from: NodeHttpResponse, patience: Patience): Promise<string> {
  const read = () => {
    patience.begin();
    return from.read();
  };
  const rest = await readToEnd({ read, close: () => from.close() }, MAX_PLAYLIST_BYTES);
  patience.rest();
  return decoder.decode(rest);
}

async function sendBody(
  from: NodeHttpResponse,
  ownHeaders: HttpHeaders,
  to: ServerResponse,
  /** `beginning` has been read already. */
  { headOnly, beginning, patience }: { headOnly: boolean; beginning: Uint8Array | null; patience: Patience },
): Promise<void> {
  const headers = from.headers.filter(([name]) => passedDown.includes(name.toLowerCase()));
  to.writeHead(from.status, from.reason, [...headers, ...ownHeaders].flat());
  if (headOnly) {
    from.close();
    to.end();
    return;
  }
  const closed = Promise.withResolvers<never>();
  closed.promise.catch(() => {});
  to.once("close", () => closed.reject(new PlatformCallError("aborted")));
  // The memory of a piece is used again afterwards, so this waits until the piece has gone out.
  const send = async (piece: Uint8Array) => {
    patience.restWithFilm();
    const { promise: sent, resolve, reject } = Promise.withResolvers<void>();
    to.write(piece, (error) => (error ? reject(error) : resolve()));
    await Promise.race([sent, closed.promise]);
    patience.begin();
  };
  if (beginning) {
    await send(beginning);
    giveBack(beginning);
  }
  await from.forEachPiece(send);
  to.end();
}
