import { parseUri } from "../formats/uri.ts";
import { originOfUrl } from "../formats/web-addresses.ts";

// What kind of page an address leads to, and who may open it.
//
//   web page        http and https, anywhere but below
//   internal page   one of the app's own: a local page, or that of an extension
//   anything else   "about:blank", scripts, files …: for the person alone, if at all

let localOrigins: ReadonlySet<string> = new Set();

/** Where the engine serves the app's own pages: replaced as a whole whenever they are installed or restored. */
export function setLocalPageOrigins(urls: readonly string[]): void {
  localOrigins = new Set(urls.map(originOfUrl).filter((origin) => origin !== null));
}

/** Whether an address belongs to a page that the app brings along and the engine serves. */
export function isLocalPageOrigin(url: string): boolean {
  if (localOrigins.size === 0) return false;
  const origin = originOfUrl(url.trim());
  return origin !== null && localOrigins.has(origin);
}

/** Whether an address belongs to a page of an installed extension. */
export function isExtensionUrl(url: string): boolean {
  return url.toLowerCase().startsWith("chrome-extension://");
}

/** Whether an address belongs to one of the app's own pages: local ones and those of extensions. */
export function isInternalPageUrl(url: string): boolean {
  return isExtensionUrl(url) || isLocalPageOrigin(url);
}

/** Whether an address is a page of the web: what history and bookmarks keep, and what others can open. */
export function isWebPageUrl(url: string): boolean {
  return /^https?:\/\//.test(url) && !isLocalPageOrigin(url);
}

/**
 * Whether a tab may open an address that a page, another app, another device or a server has handed over.
 *
 * Only pages of the web may: other addresses could run a script, read local files or reach what the app's own
 * pages are trusted with. `from` is the page that asks; what belongs to its own origin stays open to it.
 */
export function isOpenableFromOutside(url: string, from = ""): boolean {
  // As a tab reads it: "http://a。example" leads to "a.example".
  const address = URL.parse(url)?.href ?? "";
  if (isInternalPageUrl(address)) return sameOriginOrExtension(address, from);
  if (/^blob:/i.test(address)) return sameOriginOrExtension(address.slice("blob:".length), from);
  return /^(https?:\/\/|about:blank([?#]|$))/i.test(address);
}

/** "chrome-extension://" and the extension's id; null for other addresses. */
export function extensionOriginOf(url: string): string | null {
  const host = isExtensionUrl(url) ? parseUri(url)?.host : "";
  return host ? `chrome-extension://${host}` : null;
}

/** Whether two addresses lead to the same server; false without one. */
export function sameOrigin(a: string, b: string): boolean {
  const origin = originOfUrl(a.trim());
  return origin !== null && origin === originOfUrl(b.trim());
}

/** Whether two addresses lead to the same server or into the same extension. */
export function sameOriginOrExtension(a: string, b: string): boolean {
  const origin = extensionOriginOf(a);
  return sameOrigin(a, b) || (origin !== null && origin === extensionOriginOf(b));
}
