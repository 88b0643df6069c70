import { isChineseLanguage } from "../base/language-tags.ts";
import { type JsonMembers, membersOf, parseTypedJson, stringifyJson } from "../formats/json.ts";
import { resolveUri, type Uri, withQuery } from "../formats/uri.ts";
import { decodeUtf8 } from "../formats/utf8.ts";
import { originOfUrl } from "../formats/web-addresses.ts";
import { type HttpClient, type HttpResponse, headerOf } from "../platform/http.ts";
import { hasCode } from "../platform/platform-call-error.ts";
import type { Clock } from "../toolkit/clock.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import type { ApiEndpoint } from "./api-endpoint.ts";
import { ApiException, isRefreshTokenRejected, NO_REPLY, SESSION_CHANGED } from "./api-exception.ts";
import { newRequestId } from "./request-ids.ts";
import { signatureHeaders } from "./request-signature.ts";

export type HttpMethod = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/** The headers of a reply by their names in lower case. */
export type ReplyHeaders = ReadonlyMap<string, string>;

export interface RequestOptions {
  /** Whether the request is made in the name of the signed-in account; it is, unless this is false. */
  readonly auth?: boolean;
  /** These replace the client's own headers of the same name. */
  readonly headers?: Readonly<Record<string, string>>;
  readonly query?: Readonly<Record<string, string>>;
  /** Any JSON value. */
  readonly body?: unknown;
  /** Called before a successful reply is returned. */
  readonly onResponseHeaders?: (headers: ReplyHeaders) => void;
}

/** What the client asks of the signed-in session. */
export interface BackendSession {
  /** Changes whenever the session is replaced or ended. */
  readonly generation: number;
  /** A token that is good for a while; null when nobody is signed in. */
  accessToken(): Promise<string | null>;
  /** After a request with this token was refused: whether there is a valid one now. */
  refreshAfterUnauthorized(token: string): Promise<boolean>;
  /** Ends the session because of the error, unless another token is current by now. */
  onAuthFailure(error: ApiException, token: string | null): void;
}

export interface BackendClientOptions {
  readonly http: HttpClient;
  readonly endpoint: ApiEndpoint;
  readonly clock: Clock;
  /** How long a reply may take to begin; its body gets eight times as long. */
  readonly timeoutMs?: number;
}

/** No reply has reason to be longer: a page of bookmarks may have some 30 MB. */
const LARGEST_REPLY = 64 * 1024 * 1024;

/** Older paths of the server answer with {code, data, msg}. They are relative and begin like this. */
const envelopedPaths: ReadonlySet<string> = new Set([
  "auth",
  "user",
  "activity-center",
  "checkin",
  "tasks",
  "points",
  "invite",
  "welfare",
  "netdisk",
  "app-authorizations",
  "media-search",
]);

/**
 * The one way to the app's backend.
 *
 * An operation answers the JSON of the reply as `parseTypedJson` reads it (integers are bigints), null for an
 * empty one, and fails with an `ApiException`. When the access token is refused, it is refreshed and the
 * request repeated, both once.
 */
export class BackendClient {
  readonly endpoint: ApiEndpoint;
  /** Null until there is an account manager: requests then carry no token. */
  account: BackendSession | null = null;
  /** The language that the server's texts should have: the app's. Until the app has set it, the device's. */
  language: () => "zh-CN" | "en" = languageOfDevice;
  readonly #http: HttpClient;
  readonly #clock: Clock;
  readonly #timeoutMs: number;
  /** How far the server's clock is ahead of this device's. */
  #serverOffsetMs = 0;

  constructor({ http, endpoint, clock, timeoutMs = 15_000 }: BackendClientOptions) {
    this.endpoint = endpoint;
    this.#http = http;
    this.#clock = clock;
    this.#timeoutMs = timeoutMs;
  }

  get serverOffsetMs(): number {
    return this.#serverOffsetMs;
  }

  get serverNowSeconds(): number {
    return Math.trunc((Math.floor(this.#clock.now()) + this.#serverOffsetMs) / 1000);
  }

  get(path: string, options: Omit<RequestOptions, "body"> = {}): Promise<unknown> {
    return this.send("GET", path, options);
  }

  post(path: string, options: Pick<RequestOptions, "auth" | "headers" | "body"> = {}): Promise<unknown> {
    return this.send("POST", path, options);
  }

  put(path: string, body: unknown): Promise<unknown> {
    return this.send("PUT", path, { body });
  }

  /** Changes the signed-in account: nothing else is ever patched. */
  patch(body: unknown): Promise<unknown> {
    return this.send("PATCH", "/api/v1/account/me", { body });
  }

  delete(path: string, options: Pick<RequestOptions, "headers" | "body"> = {}): Promise<unknown> {
    return this.send("DELETE", path, options);
  }

  async send(method: HttpMethod, path: string, options: RequestOptions = {}): Promise<unknown> {
    const session = (options.auth ?? true) ? this.account : null;
    if (session === null) return this.#attempt(method, path, options, null);

    const { generation } = session;
    const ensureUnchanged = () => {
      if (session.generation !== generation) throw new ApiException(SESSION_CHANGED, "session changed");
    };
    const token = await session.accessToken();
    if (token !== null) ensureUnchanged();
    try {
      return await this.#attempt(method, path, options, token);
    } catch (error) {
      if (!(error instanceof ApiException)) throw error;
      if (token !== null && isUnauthorized(error)) {
        ensureUnchanged();
        if (await session.refreshAfterUnauthorized(token)) {
          const newToken = await session.accessToken();
          ensureUnchanged();
          return await this.#repeat(method, path, options, session, newToken);
        }
      }
      if (isRefreshTokenRejected(error) && session.generation === generation) session.onAuthFailure(error, token);
      throw error;
    }
  }

  async #repeat(
    method: HttpMethod,
    path: string,
    options: RequestOptions,
    session: BackendSession,
    token: string | null,
  ): Promise<unknown> {
    try {
      return await this.#attempt(method, path, options, token);
    } catch (error) {
      if (error instanceof ApiException && isRefreshTokenRejected(error)) session.onAuthFailure(error, token);
      throw error;
    }
  }

  async #attempt(method: HttpMethod, path: string, options: RequestOptions, token: string | null): Promise<unknown> {
    const url = this.#urlOf(path, options.query);
    const body = options.body === undefined ? null : stringifyJson(options.body);
    const headers = this.#headersOf(method, url, body, token, options.headers);
    const start = Math.floor(this.#clock.now());
    let response: HttpResponse;
    let bytes: Uint8Array;
    try {
      response = await this.#http.send({
        method,
        url: url.text,
        headers,
        body,
        headTimeoutMs: this.#timeoutMs,
        bodyTimeoutMs: this.#timeoutMs * 8,
      });
      bytes = await response.bytes(LARGEST_REPLY);
    } catch (error) {
      throw new ApiException(NO_REPLY, hasCode(error, "timeout") ? "timeout" : errorText(error));
    }
    this.#followServerClock(response, start);
    const result = decodeReply(path, response, bytes);
    if (response.status < 400) options.onResponseHeaders?.(headerMap(response));
    return result;
  }

  #urlOf(path: string, query: RequestOptions["query"]): Uri {
    const { baseUri } = this.endpoint;
    const url = resolveUri(resolveUri(baseUri, "/v1/")!, path);
    // Whatever a path is made of, neither token nor body goes to anybody else.
    if (url === null || originOfUrl(url.text) !== originOfUrl(baseUri)) throw new Error("no path of the backend");
    return query && Object.keys(query).length > 0 ? withQuery(url, query) : url;
  }

  #headersOf(
    method: HttpMethod,
    url: Uri,
    body: string | null,
    token: string | null,
    extra: RequestOptions["headers"] = {},
  ): [name: string, value: string][] {
    const headers = new Map<string, [name: string, value: string]>();
    const set = (name: string, value: string) => headers.set(name.toLowerCase(), [name, value]);
    set("Accept", "application/json");
    set("Accept-Language", this.language());
    set("X-Request-Id", newRequestId());
    if (body !== null) set("Content-Type", "application/json");
    if (token !== null) set("Authorization", `Bearer ${token}`);
    for (const [name, value] of Object.entries(extra)) set(name, value);
    const { signing } = this.endpoint;
    if (signing) {
      const request = { method, url, body };
      for (const [name, value] of signatureHeaders(signing, request, this.serverNowSeconds)) set(name, value);
    }
    return [...headers.values()];
  }

  /** Ignores server errors and replies without JSON: they may come from a proxy, whose clock may be another. */
  #followServerClock({ status, headers }: HttpResponse, start: number): void {
    if (status >= 500 || !headerOf(headers, "content-type")?.includes("json")) return;
    const time = parseHttpDate(headerOf(headers, "date") ?? "");
    if (time === null) return;
    const end = Math.floor(this.#clock.now());
    // The header has whole seconds: on average half a second has passed since.
    this.#serverOffsetMs = time + 500 - Math.trunc((start + end) / 2);
  }
}

function languageOfDevice(): "zh-CN" | "en" {
  return isChineseLanguage(deviceFacts.value.locales[0] ?? "") ? "zh-CN" : "en";
}

function isUnauthorized({ code, httpStatus, errorCode }: ApiException): boolean {
  if (code === 40103) return true;
  return httpStatus === 401 && code === 401 && (errorCode === null || errorCode === "unauthorized");
}

function decodeReply(path: string, { status, reason }: HttpResponse, bytes: Uint8Array): unknown {
  // Redirects aren't followed, and the caller would take the empty reply for a success.
  if (status >= 300 && status < 400 && status !== 304) throw new ApiException(status, reason, { httpStatus: status });
  if (status === 204 || bytes.length === 0) {
    if (status < 400) return null;
    throw new ApiException(status, reason, { httpStatus: status });
  }
  const value = decodeJson(bytes, status);
  const members = membersOf(value) ?? {};
  if (envelopedPaths.has(path.split("/", 1)[0]!) && typeof members.code === "bigint") {
    if (members.code === 200n) return members.data ?? null;
    const message = textOf(members.msg) ?? "";
    throw new ApiException(Number(members.code), message, { httpStatus: status, body: members.data });
  }
  if (status < 400) return value;
  throw errorOf(status, members);
}

function decodeJson(bytes: Uint8Array, status: number): unknown {
  try {
    // Bytes that aren't UTF-8 become an empty text, which is no JSON either.
    return parseTypedJson(decodeUtf8(bytes) ?? "");
  } catch {
    throw new ApiException(status, "bad json", { httpStatus: status });
  }
}

function errorOf(status: number, body: JsonMembers): ApiException {
  const error = membersOf(body.error);
  if (error === null) {
    const message = textOf(body.detail ?? body.title) ?? "";
    return new ApiException(status, message, { errorCode: textOf(body.code), httpStatus: status, body });
  }
  return new ApiException(status, textOf(error.message) ?? "", {
    errorCode: textOf(error.code),
    httpStatus: status,
    body,
    retryable: typeof error.retryable === "boolean" ? error.retryable : null,
    requestId: textOf(body.request_id),
  });
}

function textOf(value: unknown): string | null {
  if (typeof value === "string") return value;
  return typeof value === "bigint" || typeof value === "number" ? String(value) : null;
}

function headerMap({ headers }: HttpResponse): ReplyHeaders {
  const map = new Map<string, string>();
  for (const [name, value] of headers) {
    const key = name.toLowerCase();
    map.set(key, map.has(key) ? `${map.get(key)}, ${value}` : value);
  }
  return map;
}

const months = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

/** "Sun, 01 Mar 2026 08:30:00 GMT", the only form that servers should send. */
function parseHttpDate(text: string): number | null {
  const parts = /^[A-Za-z]{3}, (\d{2}) ([A-Za-z]{3}) (\d{4}) (\d{2}):(\d{2}):(\d{2}) GMT$/.exec(text);
  const month = months.indexOf(parts?.[2] ?? "");
  if (parts === null || month < 0) return null;
  const [, day, , year, hour, minute, second] = parts.map(Number);
  return Date.UTC(year!, month, day, hour, minute, second);
}
