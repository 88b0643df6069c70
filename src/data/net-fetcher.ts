/*
 * Sends one GET and follows redirects by hand, so that with `publicOnly` the address of each hop
 * is checked again before a request goes out. The loop ends with the first response that is no
 * redirect, whatever its status, and reads its body up to the byte limit.
 */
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
      // This looks at the address text only; a public-looking name with a private address behind
      // it is left to the client's `network: "public"`.
      if (publicOnly && parseOrigin(url) === null) throw failed(`private address: ${parseUri(url)?.host ?? ""}`);
      const way = publicOnly ? { network: "public" as const } : { headers: [["User-Agent", "Nimbrel"]] as const };
      const response = await this.#http.send({ method: "GET", url, ...way }, signal);
      const location = redirectOf(response);
      if (location === null) return { status: response.status, body: await readBody(response, byteLimit ?? null) };
      response.close();
      // With a limit of 3, hops 0 to 2 may redirect and the fourth request has to bring the body.
      if (hop >= maxRedirects) throw failed("too many redirects");
      const next = resolveUri(url, location);
      if (next === null) throw failed(`a redirect to no address: ${location}`);
      url = next.text;
    }
  }
}

async function readBody(response: HttpResponse, limit: number | null): Promise<Uint8Array> {
  try {
    return await readToEnd(response, limit ?? undefined);
  } catch (error) {
    // Only the size error is reworded; others keep their code.
    throw hasCode(error, "tooLarge") ? failed(`body over ${limit} bytes`) : error;
  }
}

function failed(message: string): PlatformCallError {
  return new PlatformCallError("failed", message);
}
