import { BrandPack } from "../brand/brand-pack.ts";
import { parseUri, queryParametersOf, withQuery } from "../formats/uri.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { extensionOriginOf, isExtensionUrl } from "./page-kinds.ts";

/** The address of the AI search; null while there is none. */
export const aiSearchPageUrl = new ValueNotifier<string | null>(null);

/** The names of the app's own extension pages, by their origins. */
export function aiSearchOrigins(): ReadonlyMap<string, string> {
  const origin = aiSearchPageUrl.value && extensionOriginOf(aiSearchPageUrl.value);
  return new Map(origin ? [[origin, "ai-search"]] : []);
}

/**
 * The address to open for one that was kept, such as a bookmark's. When the AI search has moved to another plugin, its
 * old address is replaced by the current one with the same question; every other address stays. The old one can be told
 * by its withdrawn plugin, since the app opens no other pages of plugins. It gets none of the rights of the AI search.
 */
export function addressToday(url: string): string {
  const old = isExtensionUrl(url) && parseUri(url);
  const today = parseUri(aiSearchPageUrl.value ?? "");
  if (!old || !today?.host || !BrandPack.current.retiredPlugins.includes(old.host)) return url;
  return withQuery(today, new Map([...queryParametersOf(today), ...queryParametersOf(old)])).text;
}
