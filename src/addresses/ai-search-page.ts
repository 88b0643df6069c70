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
 * Where an address that was kept leads today. The AI search is the one page of a plugin that the app opens, so a page of
 * a withdrawn plugin is the AI search of then: that of today takes over what was asked. The old address gets no rights.
 */
export function addressToday(url: string): string {
  const old = isExtensionUrl(url) && parseUri(url);
  const today = parseUri(aiSearchPageUrl.value ?? "");
  if (!old || !today?.host || !BrandPack.current.retiredPlugins.includes(old.host)) return url;
  return withQuery(today, new Map([...queryParametersOf(today), ...queryParametersOf(old)])).text;
}
