import { isLocalNetworkHost } from "../formats/local-hosts.ts";
import { parseUri, resolveUri } from "../formats/uri.ts";
import { parseOrigin } from "../formats/web-addresses.ts";
import { type HttpClient, type HttpResponse, readToEnd, redirectOf } from "../platform/http.ts";
import { hasCode, PlatformCallError } from "../platform/platform-call-error.ts";
import type { NetFetchRequest } from "./net-worker.ts";

/** Gets one body, redirects included. */
export class NetFetcher {
  readonly #http: HttpClient;

  constructor(http: HttpClient) {
    this.#http = http;
  }

  async fetch(request: NetFetchRequest, signal: AbortSignal): Promise<{ status: number; body: Uint8Array }> {
    const { publicOnly = false, byteLimit } = request;
    const maxRedirects = publicOnly ? 3 : 5;
    let url = request.url;
    for (let hop = 0; ; hop++) {
      const response = publicOnly
        ? await this.#openPublic(url, signal)
        : await this.#http.send({ method: "GET", url, headers: [["User-Agent", "Nimbrel"]] }, signal);
      const location = redirectOf(response);
      if (location === null) return { status: response.status, body: await readBody(response, byteLimit ?? null) };
      response.close();
      if (hop >= maxRedirects) throw failed("too many redirects");
      const next = resolveUri(url, location);
      if (next === null) throw failed(`a redirect to no address: ${location}`);
      url = next.text;
    }
  }

  /**
   * Connects only to an address that was checked. A second look-up might answer another one: that is how a
   * name on the internet gets at devices behind the router.
   */
  async #openPublic(url: string, signal: AbortSignal): Promise<HttpResponse> {
    const host = parseUri(url)?.host ?? "";
    const refused = failed(`private address: ${host}`);
    if (parseOrigin(url) === null || isLocalNetworkHost(host)) throw refused;
    const addresses = await this.#http.lookUp(host);
    if (addresses.length === 0 || addresses.some(isLocalNetworkHost)) throw refused;
    for (const [index, address] of addresses.entries()) {
      try {
        return await this.#http.send({ method: "GET", url, address }, signal);
      } catch (error) {
        const isLast = index === addresses.length - 1;
        if (isLast || !hasCode(error, "unreachable")) throw error;
      }
    }
    throw refused;
  }
}

async function readBody(response: HttpResponse, limit: number | null): Promise<Uint8Array> {
  try {
    return await readToEnd(response, limit ?? undefined);
  } catch (error) {
    throw hasCode(error, "tooLarge") ? failed(`body over ${limit} bytes`) : error;
  }
}

function failed(message: string): PlatformCallError {
  return new PlatformCallError("failed", message);
}
