import { decodeUriText, parseUri, portOf, type Uri } from "./uri.ts";

export interface Origin {
  readonly scheme: "http" | "https";
  readonly host: string;
  readonly port: number;
}

/** Where a web address leads; null for other schemes and without a host. */
export function parseOrigin(url: string): Origin | null {
  const uri = parseUri(url);
  if (uri === null || uri.host === "") return null;
  const { scheme, host } = uri;
  return scheme === "http" || scheme === "https" ? { scheme, host, port: portOf(uri)! } : null;
}

/** The origin as "https://host:443", always with its port: for comparing, not for showing. */
export function originOfUrl(url: string): string | null {
  const origin = parseOrigin(url);
  return origin && `${origin.scheme}://${origin.host}:${origin.port}`;
}

export function isHttpUrlWithHost(url: string | null | undefined): boolean {
  return parseOrigin(url?.trim() ?? "") !== null;
}

/** The web address that somebody means who may leave out its "http://"; null for anything else. */
export function webAddressOf(text: string): string | null {
  // "localhost:8080" only looks as if it had a scheme.
  const hasScheme = /^[a-z][a-z0-9+.-]*:(?!\d+(?:[/?#]|$))/i.test(text);
  const address = hasScheme ? text : `http://${text}`;
  return isHttpUrlWithHost(address) && URL.canParse(address) ? address : null;
}

/** What to show of where something comes from: the host, or the whole text when it isn't an address. */
export function hostOrSelf(url: string): string {
  return parseUri(url)?.host ?? url;
}

/** The site of an address: "www.example.com" and "example.com" are one. The whole text when it has no host. */
export function siteNameOf(url: string): string {
  return (parseUri(url)?.host || url).toLowerCase().replace(/^www\./, "");
}

/** The text without its escapes, or as it is when they are broken. */
export function decodeUrlComponentSafe(text: string): string {
  return decodeUriText(text) ?? text;
}

/** The decoded last segment of the path: often a file's name. "" when there is none or an escape is broken. */
export function lastPathSegment(uri: Uri | null): string {
  const path = uri?.path ?? "";
  return decodeUriText(path) === null ? "" : decodeUriText(path.slice(path.lastIndexOf("/") + 1))!;
}
