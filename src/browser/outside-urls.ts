import { sameOriginOrExtension } from "../extensions/page-origins.ts";
import { isInternalPageUrl } from "./page-titles.ts";

/**
 * Whether a tab may open an address that a page, another app, another device or a server has handed over.
 *
 * Only pages of the web may: other addresses could run a script, read local files or reach what the app's own
 * pages are trusted with. `from` is the page that asks; what belongs to its own origin stays open to it.
 */
export function isOpenableFromOutside(url: string, from = ""): boolean {
  const address = url.trim();
  if (isInternalPageUrl(address)) return sameOriginOrExtension(address, from);
  if (/^blob:/i.test(address)) return sameOriginOrExtension(address.slice("blob:".length), from);
  return /^(https?:\/\/|about:blank([?#]|$))/i.test(address);
}
