import { parseUri } from "../formats/uri.ts";
import { originOfUrl } from "../formats/web-addresses.ts";

/** Whether an address belongs to a page of an installed extension. */
export function isExtensionUrl(url: string): boolean {
  return url.toLowerCase().startsWith("chrome-extension://");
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
