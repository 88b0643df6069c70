import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { getCACertificates } from "node:tls";
import { Agent, buildConnector, type Dispatcher } from "undici";
import type { HttpClient, HttpHeaders, HttpRequest, HttpResponse } from "./http.ts";
import { PlatformCallError } from "./platform-call-error.ts";

export interface NodeHttpOptions {
  /**
   * Where names lead, instead of asking the name service: "api.example" or "api.example:443" to an address
   * ("93.184.216.34") or to an address with a port ("127.0.0.1:41234"). An address may lead on to another one.
   */
  readonly names?: Readonly<Record<string, string>>;
  /** Certificates (PEM) that are trusted beside the public authorities. */
  readonly certificateAuthorities?: readonly string[];
}

/** HTTP/1.1 over this machine's own connections. */
export class NodeHttpClient implements HttpClient {
  readonly #names: Readonly<Record<string, string>>;
  readonly #agent: Agent;

  constructor(options: NodeHttpOptions = {}) {
    this.#names = options.names ?? {};
    const connector = buildConnector({
      timeout: 0,
      ...(options.certificateAuthorities?.length && {
        ca: [...getCACertificates("default"), ...options.certificateAuthorities],
      }),
    });
    this.#agent = new Agent({
      headersTimeout: 0,
      bodyTimeout: 0,
      keepAliveTimeout: 60_000,
      connect: (target, callback) => connector({ ...target, ...this.#route(target.hostname, target.port) }, callback),
    });
  }

  async send(request: HttpRequest, signal?: AbortSignal): Promise<HttpResponse> {
    const { origin, host, path } = splitUrl(request.url);
    const headers = (request.headers ?? []).flat() as string[];
    if (!request.headers?.some(([name]) => name.toLowerCase() === "host")) headers.push("Host", host);
    const exchange = new Exchange(request, signal);
    this.#agent.dispatch(
      { origin, path, method: request.method as Dispatcher.HttpMethod, headers, body: request.body ?? null },
      exchange,
    );
    return exchange.response;
  }

  async lookUp(host: string): Promise<string[]> {
    const known = this.#names[host.toLowerCase()];
    if (known !== undefined) return [splitPort(known).address];
    if (isIP(host)) return [host];
    try {
      return (await lookup(host, { all: true })).map(({ address }) => address);
    } catch (error) {
      throw new PlatformCallError("unreachable", (error as Error).message);
    }
  }

  async close(): Promise<void> {
    await this.#agent.destroy();
  }

  #route(hostname: string, port: string): { hostname: string; port: string } {
    let route = { hostname, port };
    for (;;) {
      const next = this.#names[`${route.hostname}:${route.port}`] ?? this.#names[route.hostname];
      if (next === undefined) return route;
      const { address, port } = splitPort(next);
      route = { hostname: address, port: port ?? route.port };
    }
  }
}

function splitPort(text: string): { address: string; port: string | null } {
  const [, address, port] = /^(.*?)(?::(\d+))?$/.exec(text)!;
  return isIP(text) ? { address: text, port: null } : { address: address!, port: port ?? null };
}

function splitUrl(url: string): { origin: string; host: string; path: string } {
  const parts = /^(https?):\/\/(?:[^/?#]*@)?([^/?#]+)([^#]*)/i.exec(url);
  if (!parts) throw new PlatformCallError("failed", `no address for HTTP: ${url}`);
  const [, scheme, host, rest] = parts;
  return {
    origin: `${scheme!.toLowerCase()}://${host}`,
    host: host!,
    path: rest!.startsWith("/") ? rest! : `/${rest}`,
  };
}

class Exchange implements Dispatcher.DispatchHandler {
  readonly response: Promise<HttpResponse>;
  #answer!: (response: HttpResponse) => void;
  #fail!: (error: Error) => void;
  #controller: Dispatcher.DispatchController | null = null;
  #error: Error | null = null;
  #ended = false;
  readonly #pieces: Uint8Array[] = [];
  #size = 0;
  #wake: (() => void) | null = null;
  readonly #timers: NodeJS.Timeout[] = [];
  readonly #request: HttpRequest;

  constructor(request: HttpRequest, signal: AbortSignal | undefined) {
    this.#request = request;
    this.response = new Promise((resolve, reject) => {
      this.#answer = resolve;
      this.#fail = reject;
    });
    this.#limit(request.headTimeoutMs, "no answer in time");
    if (signal?.aborted) this.abort(new PlatformCallError("aborted"));
    signal?.addEventListener("abort", () => this.abort(new PlatformCallError("aborted")), { once: true });
  }

  #limit(ms: number | undefined, message: string) {
    if (ms !== undefined) {
      this.#timers.push(setTimeout(() => this.abort(new PlatformCallError("timeout", message)), ms));
    }
  }

  abort(error: Error) {
    if (this.#error || this.#ended) return;
    this.#settle(error);
    this.#controller?.abort(error);
  }

  #settle(error: Error) {
    this.#error ??= error;
    for (const timer of this.#timers) clearTimeout(timer);
    this.#fail(this.#error);
    this.#wake?.();
  }

  onRequestStart(controller: Dispatcher.DispatchController) {
    this.#controller = controller;
    if (this.#error) controller.abort(this.#error);
  }

  onResponseStart(controller: Dispatcher.DispatchController, status: number, _: unknown, reason = "") {
    if (status < 200) return;
    for (const timer of this.#timers.splice(0)) clearTimeout(timer);
    this.#limit(this.#request.bodyTimeoutMs, "the body took too long");
    const raw = controller.rawHeaders as Buffer[];
    const headers: [string, string][] = [];
    for (let i = 0; i < raw.length; i += 2) headers.push([raw[i]!.toString("latin1"), raw[i + 1]!.toString("latin1")]);
    this.#answer(this.#responseOf(status, reason, headers));
  }

  onResponseData(controller: Dispatcher.DispatchController, piece: Buffer) {
    this.#pieces.push(new Uint8Array(piece.buffer, piece.byteOffset, piece.byteLength));
    this.#size += piece.length;
    if (this.#size > 1 << 20) controller.pause();
    this.#wake?.();
  }

  onResponseEnd() {
    this.#ended = true;
    for (const timer of this.#timers) clearTimeout(timer);
    this.#wake?.();
  }

  onResponseError(_: unknown, error: Error) {
    this.#settle(error instanceof PlatformCallError ? error : new PlatformCallError("failed", error.message));
  }

  async #read(): Promise<Uint8Array | null> {
    for (;;) {
      if (this.#error) throw this.#error;
      const piece = this.#pieces.shift();
      if (piece) {
        this.#size -= piece.length;
        if (this.#controller!.paused && this.#size < 1 << 19) this.#controller!.resume();
        return piece;
      }
      if (this.#ended) return null;
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
      this.#wake = null;
    }
  }

  #responseOf(status: number, reason: string, headers: HttpHeaders): HttpResponse {
    const read = () => this.#read();
    const bytes = async (limit = Number.POSITIVE_INFINITY) => {
      const pieces: Uint8Array[] = [];
      let size = 0;
      for (let piece = await read(); piece; piece = await read()) {
        size += piece.length;
        pieces.push(piece);
        if (size <= limit) continue;
        const error = new PlatformCallError("tooLarge", `the body is longer than ${limit} bytes`);
        this.abort(error);
        throw error;
      }
      const whole = new Uint8Array(size);
      let at = 0;
      for (const piece of pieces) {
        whole.set(piece, at);
        at += piece.length;
      }
      return whole;
    };
    return {
      status,
      reason,
      headers,
      read,
      bytes,
      text: async (limit) => new TextDecoder().decode(await bytes(limit)),
      close: () => this.abort(new PlatformCallError("aborted")),
    };
  }
}
