import { originOfUrl } from "../formats/web-addresses.ts";

let origins: ReadonlySet<string> = new Set();

/** Where the engine serves the app's own pages: replaced as a whole whenever they are installed or restored. */
export function setLocalPageOrigins(urls: readonly string[]): void {
  origins = new Set(urls.map(originOfUrl).filter((origin) => origin !== null));
}

/** Whether an address belongs to one of the app's own pages. */
export function isLocalPageOrigin(url: string): boolean {
  if (origins.size === 0) return false;
  const origin = originOfUrl(url.trim());
  return origin !== null && origins.has(origin);
}

/** Whether an address is a page of the web, which history and bookmarks keep. */
export function isWebPageUrl(url: string): boolean {
  return /^https?:\/\//.test(url) && !isLocalPageOrigin(url);
}
