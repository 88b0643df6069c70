import { isLocalNetworkHost } from "../../../src/formats/local-hosts.ts";
import { parseUri, resolveUri } from "../../../src/formats/uri.ts";
import { originOfUrl } from "../../../src/formats/web-addresses.ts";
import { type HttpClient, type HttpHeaders, type HttpResponse, headerOf } from "../../../src/platform/http.ts";
import { PlatformCallError } from "../../../src/platform/platform-call-error.ts";

const MAX_REDIRECTS = 10;

export interface UpstreamRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: HttpHeaders;
  /** The page's cookies for an address, as a header value; "" for none. */
  cookiesFor(url: string): Promise<string>;
  /** Addresses of this machine and its network are out of reach for what a public server names. */
  readonly publicOnly: boolean;
  /** How long the head of an answer may take, and how long its body may stand still. */
  readonly patienceMs?: number;
}

/** Asks the server, following its redirects. Answers with the address that was reached in the end. */
export async function askUpstream(
  http: HttpClient,
  request: UpstreamRequest,
  signal: AbortSignal,
): Promise<{ response: HttpResponse; url: string }> {
  const { method, patienceMs } = request;
  const limits = patienceMs === undefined ? {} : { headTimeoutMs: patienceMs, idleTimeoutMs: patienceMs };
  const origin = originOfUrl(request.url);
  let { url, publicOnly } = request;
  for (let redirects = 0; ; redirects++) {
    const host = parseUri(url)?.host ?? "";
    const address = publicOnly ? await publicAddressOf(http, host) : undefined;
    const cookies = await request.cookiesFor(url);
    // Who signs in at one server doesn't tell the next one how.
    const allowed = request.headers.filter(([name]) => !/^authorization$/i.test(name) || originOfUrl(url) === origin);
    const headers = cookies === "" ? allowed : [...allowed, ["cookie", cookies] as const];
    const response = await http.send({ method, url, headers, ...limits, ...(address && { address }) }, signal);
    const location = [301, 302, 303, 307, 308].includes(response.status)
      ? headerOf(response.headers, "location")
      : null;
    if (location === null) return { response, url };
    response.close();
    const target = resolveUri(url, location);
    if (!target || !/^https?$/.test(target.scheme) || redirects === MAX_REDIRECTS) {
      throw new PlatformCallError("refused", `can't follow the redirect to ${location}`);
    }
    publicOnly ||= !isLocalNetworkHost(host);
    url = target.text;
  }
}

/** One address of a public host, to which the connection is then bound: a second look-up could answer otherwise. */
async function publicAddressOf(http: HttpClient, host: string): Promise<string> {
  const addresses = isLocalNetworkHost(host) ? [] : await http.lookUp(host);
  if (addresses.length === 0 || addresses.some(isLocalNetworkHost)) {
    throw new PlatformCallError("refused", `${host} is an address of this network`);
  }
  return addresses[0]!;
}
