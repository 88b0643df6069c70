import { isLocalNetworkHost } from "../../../src/formats/local-hosts.ts";
import { parseUri, resolveUri } from "../../../src/formats/uri.ts";
import { originOfUrl } from "../../../src/formats/web-addresses.ts";
import type { GatewayFailure } from "../../../src/platform/engine/gateway-protocol.ts";
import type { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { type HttpHeaders, redirectOf } from "../../../src/platform/http.ts";
import type { NodeHttpResponse } from "../../../src/platform/http-exchange.node.ts";
import { PlatformCallError } from "../../../src/platform/platform-call-error.ts";
import { refererFor } from "../headers/referer.ts";

const MAX_REDIRECTS = 10;

/** The cookies for an address to which those in `via` have led, as a header's value; "" for none. */
export type CookiesFor = (url: string, via: readonly string[]) => Promise<string>;

export interface UpstreamRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: HttpHeaders;
  /**
   * The origin to which the passwords and keys in the headers belong: no other server gets them. By default that of
   * `url`.
   */
  readonly origin?: string | null;
  readonly cookiesFor: CookiesFor;
  /** Addresses of this machine and its network are out of reach for what a public server names. */
  readonly publicOnly: boolean;
  /** The host of `url` is in this network, also when its name doesn't look like it. */
  readonly isLocal?: boolean;
  /** How long the head of an answer may take, and how long its body may stand still. */
  readonly patienceMs?: number;
  readonly maxRedirects?: number;
}

/**
 * Asks the server, following its redirects. Answers with the address that was reached in the end. Where a server leads
 * to what can't be followed, it fails with the code "refused" and says why in the details.
 */
export async function askUpstream(
  http: NodeHttpClient,
  request: UpstreamRequest,
  signal: AbortSignal,
): Promise<{ response: NodeHttpResponse; url: string }> {
  const { method, patienceMs, origin = originOfUrl(request.url), maxRedirects = MAX_REDIRECTS } = request;
  const limits = patienceMs === undefined ? {} : { headTimeoutMs: patienceMs, idleTimeoutMs: patienceMs };
  let { url, publicOnly } = request;
  // The app's own servers are on this machine. They may name each other, and nobody else may.
  let isFromCloud = http.isCloud(parseUri(origin ?? "")?.host ?? "");
  const via: string[] = [];
  for (;;) {
    const host = parseUri(url)?.host ?? "";
    isFromCloud &&= http.isCloud(host);
    const isNamedLocal = isLocalNetworkHost(host);
    const isLocal = isNamedLocal || (via.length === 0 && request.isLocal === true);
    const network = publicOnly && !isFromCloud ? "public" : isLocal && !isNamedLocal ? "local" : null;
    const cookies = await request.cookiesFor(url, via);
    const allowed = originOfUrl(url) === origin ? request.headers : headersForOther(request.headers, url);
    const headers = cookies === "" ? allowed : [...allowed, ["cookie", cookies] as const];
    const response = await http.send({ method, url, headers, ...limits, ...(network && { network }) }, signal);
    const location = redirectOf(response);
    if (location === null) return { response, url };
    response.close();
    const target = resolveUri(url, location);
    if (via.length === maxRedirects) throw refusal("redirects", `too many redirects, the next one to ${location}`);
    if (!target || !/^https?$/.test(target.scheme)) throw refusal("notWeb", `can't follow the redirect to ${location}`);
    publicOnly ||= !isLocal;
    via.push(url);
    url = target.text;
  }
}

/** What a server hears that the page hasn't asked itself: no passwords, and of the page no more than browsers tell. */
function headersForOther(headers: HttpHeaders, url: string): HttpHeaders {
  return headers.flatMap(([name, value]) => {
    const told = /^referer$/i.test(name) ? refererFor(url, value) : value;
    return isSecret(name) || told === "" ? [] : [[name, told] as const];
  });
}

/** Whether a header holds a password or a key for one server, which the next one must not get. */
function isSecret(header: string): boolean {
  return /^authorization$|server-side-encryption-customer|encryption-key/i.test(header);
}

function refusal(why: GatewayFailure, message: string): PlatformCallError {
  return new PlatformCallError("refused", message, why);
}
