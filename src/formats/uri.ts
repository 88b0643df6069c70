import { parseIpv6 } from "./ip-addresses.ts";

/**
 * An address or a reference, split as RFC 3986 splits it.
 *
 * `text` and the parts keep what was written: ports, escapes, empty paths. Only `scheme` and `host` are
 * in the form to compare by.
 */
export interface Uri {
  readonly text: string;
  /** In lower case; "" when there is none. */
  readonly scheme: string;
  /** What stands between "//" and the path, as written; null without a "//". */
  readonly authority: string | null;
  readonly userInfo: string;
  /** In lower case, IPv6 without its brackets; "" when there is none. */
  readonly host: string;
  /** Only when the text writes one; see `portOf`. */
  readonly port: number | null;
  readonly path: string;
  /** What follows "?" (perhaps ""); null without one. */
  readonly query: string | null;
  readonly fragment: string | null;
}

/**
 * Reads an address, or a relative reference. Paths and queries may hold any characters, since servers and
 * pages write them so.
 *
 * Null for a malformed scheme, host or port. That includes what browsers would read differently, such as a
 * "\" before the path: the host that is checked must be the host that is opened.
 */
export function parseUri(text: string): Uri | null {
  // The pattern of RFC 3986, appendix B: it matches every text.
  const parts = /^(?:([^:/?#]*):)?(?:\/\/([^/?#]*))?([^?#]*)(?:\?([^#]*))?(?:#(.*))?$/s.exec(text)!;
  const [, scheme, authority = null, path = "", query = null, fragment = null] = parts;
  if (scheme !== undefined && !/^[a-z][a-z0-9+.-]*$/i.test(scheme)) return null;
  const place = parseAuthority(authority ?? "");
  if (place === null) return null;
  return { text, scheme: scheme?.toLowerCase() ?? "", authority, ...place, path, query, fragment };
}

function parseAuthority(authority: string): Pick<Uri, "userInfo" | "host" | "port"> | null {
  if (/[\s\\\p{Cc}]/u.test(authority)) return null;
  const at = authority.lastIndexOf("@");
  const parts = /^(?:\[([^[\]]*)\]|([^[\]:]*))(?::(\d*))?$/.exec(authority.slice(at + 1));
  if (parts === null) return null;
  const [, bracketed, name = "", port = ""] = parts;
  if (bracketed !== undefined && parseIpv6(bracketed.replace(/%.+$/, "")) === null) return null;
  return {
    userInfo: authority.slice(0, Math.max(at, 0)),
    host: (bracketed ?? decodeUnreserved(name)).toLowerCase(),
    port: port === "" ? null : Number(port),
  };
}

/** An escaped letter, digit, "-", ".", "_" or "~" means the same as the plain one. */
function decodeUnreserved(text: string): string {
  return text.replace(/%([2-7][0-9a-f])/gi, (written, code: string) => {
    const character = String.fromCharCode(Number.parseInt(code, 16));
    return /[\w.~-]/.test(character) ? character : written;
  });
}

/** The port that a connection uses: the written one, else that of http or https; null for other schemes. */
export function portOf(uri: Uri): number | null {
  return uri.port ?? defaultPortOf(uri.scheme);
}

export function defaultPortOf(scheme: string): number | null {
  return scheme === "http" ? 80 : scheme === "https" ? 443 : null;
}

/** What `reference` means in a document whose address is `base` (RFC 3986, 5.2). */
export function resolveUri(base: Uri | string, reference: string): Uri | null {
  const from = typeof base === "string" ? parseUri(base) : base;
  const to = parseUri(reference);
  if (from === null || to === null) return null;
  if (to.scheme !== "") {
    // A path without a "/" is no path but data: "data:image/svg+xml,…" may well contain "/../".
    const path = to.path.startsWith("/") ? removeDotSegments(to.path) : to.path;
    return path === to.path ? to : compose({ ...to, path });
  }
  if (to.authority !== null) return compose({ ...to, scheme: from.scheme, path: removeDotSegments(to.path) });
  if (to.path === "") return compose({ ...from, query: to.query ?? from.query, fragment: to.fragment });
  const path = to.path.startsWith("/") ? to.path : mergePaths(from, to.path);
  return compose({ ...from, path: removeDotSegments(path), query: to.query, fragment: to.fragment });
}

function mergePaths(base: Uri, path: string): string {
  if (base.authority !== null && base.path === "") return `/${path}`;
  return base.path.slice(0, base.path.lastIndexOf("/") + 1) + path;
}

/**
 * What each of a document's references means, as `resolveUri` says. Of many thousands, none takes longer because the
 * document's own address is long.
 */
export function referenceResolver(base: string): (reference: string) => string | null {
  const from = parseUri(base);
  const resolveAlone = (reference: string) => from && (resolveUri(from, reference)?.text ?? null);
  if (!from?.authority) return resolveAlone;
  const folder = resolveUri(from, ".")!;
  const document = resolveUri(from, "")!.text;
  const page = document.split("?", 1)[0]!;
  const beforePath = folder.text.length - folder.path.length;
  /** Where the address of each folder ends, from the outermost to the document's own. */
  const ends = Array.from(folder.path.matchAll(/\//g), ({ index }) => beforePath + index + 1);
  return (reference) => {
    // Most references are the name of a file beside the document.
    if (/^[^:/?#.]/.test(reference) && !reference.includes(":") && !reference.includes("/."))
      return folder.text + reference;
    if (/^([^:/?#]*:|\/\/)/.test(reference)) return resolveAlone(reference);
    const path = reference.split(/[?#]/, 1)[0]!;
    if (path === "") return (reference.startsWith("?") ? page : document) + reference;
    const isAbsolute = path.startsWith("/");
    const { up, rest } = takeDotsOut(isAbsolute ? path.slice(1) : path);
    const end = isAbsolute ? ends[0] : ends[Math.max(ends.length - 1 - up, 0)];
    return folder.text.slice(0, end) + rest + reference.slice(path.length);
  };
}

function removeDotSegments(path: string): string {
  return path.startsWith("/") ? `/${takeDotsOut(path.slice(1)).rest}` : takeDotsOut(path).rest;
}

/** `up` tells how many folders the path leads above the one where it begins. */
function takeDotsOut(path: string): { up: number; rest: string } {
  if (!path.startsWith(".") && !path.includes("/.")) return { up: 0, rest: path };
  const kept: string[] = [];
  let up = 0;
  const segments = path.split("/");
  for (const [index, segment] of segments.entries()) {
    if (segment !== "." && segment !== "..") {
      kept.push(segment);
      continue;
    }
    if (segment === ".." && kept.pop() === undefined) up++;
    if (index === segments.length - 1) kept.push("");
  }
  return { up, rest: kept.join("/") };
}

/** The same address with some parts replaced. Characters that would end a part too early are escaped. */
export function withParts(uri: Uri, changes: Partial<Pick<Uri, "host" | "path" | "query" | "fragment">>): Uri {
  const parts = { ...uri, ...changes };
  if (changes.host !== undefined) {
    const userInfo = uri.userInfo === "" ? "" : `${uri.userInfo}@`;
    const host = changes.host.includes(":") ? `[${changes.host}]` : changes.host;
    parts.authority = userInfo + host + (uri.port === null ? "" : `:${uri.port}`);
  }
  parts.path = parts.path.replaceAll("?", "%3F").replaceAll("#", "%23");
  parts.query = parts.query?.replaceAll("#", "%23") ?? null;
  return compose(parts);
}

function compose(parts: Pick<Uri, "scheme" | "authority" | "path" | "query" | "fragment">): Uri {
  const { scheme, authority, path, query, fragment } = parts;
  let text = scheme === "" ? "" : `${scheme}:`;
  if (authority !== null) text += `//${authority}`;
  // The path must neither join the host nor be taken for one.
  if (authority !== null && path !== "" && !path.startsWith("/")) text += "/";
  if (authority === null && path.startsWith("//")) text += "/.";
  text += path;
  if (query !== null) text += `?${query}`;
  if (fragment !== null) text += `#${fragment}`;
  const uri = parseUri(text);
  if (uri === null) throw new TypeError(`not an address: ${text}`);
  return uri;
}

export type QueryParameters = Iterable<readonly [name: string, value: string]> | Readonly<Record<string, string>>;

/** Replaces the whole query; nothing to write leaves no "?". A text is taken as it stands. */
export function withQuery(uri: Uri, query: QueryParameters | string | null): Uri {
  const text = query === null || typeof query === "string" ? query : encodeQuery(query);
  return withParts(uri, { query: text === "" ? null : text });
}

function encodeQuery(parameters: QueryParameters): string {
  const entries = Symbol.iterator in parameters ? [...parameters] : Object.entries(parameters);
  return entries.map(([name, value]) => `${encodeFormComponent(name)}=${encodeFormComponent(value)}`).join("&");
}

/** The decoded parameters in their order. Of a repeated name the last value counts. */
export function queryParametersOf(uri: Uri): Map<string, string> {
  return new Map(queryPairsOf(uri));
}

/** Like `queryParametersOf`, with every value of a repeated name. */
export function queryPairsOf(uri: Uri): [name: string, value: string][] {
  const pieces = (uri.query ?? "").split("&").filter((piece) => piece !== "");
  return pieces.map((piece) => {
    const equals = piece.indexOf("=");
    const name = equals < 0 ? piece : piece.slice(0, equals);
    const value = equals < 0 ? "" : piece.slice(equals + 1);
    return [decodeFormText(name) ?? name, decodeFormText(value) ?? value];
  });
}

/** For one segment of a path or one value: all but letters, digits and `-_.!~*'()` becomes escapes. */
export function encodeUriComponent(text: string): string {
  return encodeURIComponent(text.toWellFormed());
}

/** For names and values of a query, as forms write them: a space becomes "+", and only `-._~` stay. */
export function encodeFormComponent(text: string): string {
  return encodeUriComponent(text)
    .replace(/[!'()*]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)
    .replaceAll("%20", "+");
}

/** Takes the escapes out; null when one is broken or their bytes aren't UTF-8. "+" stays "+". */
export function decodeUriText(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/** Like `decodeUriText`, for names and values of a query: "+" is a space. */
export function decodeFormText(text: string): string | null {
  return decodeUriText(text.replaceAll("+", " "));
}
