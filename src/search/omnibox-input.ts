import { resolveActivityPage } from "../addresses/internal-addresses.ts";
import { InternalPageRegistry } from "../addresses/internal-pages.ts";
import type { SearchEngine } from "../brand/search-engine.ts";
import { isLocalNetworkHost } from "../formats/local-hosts.ts";
import { encodeFormComponent } from "../formats/uri.ts";

const schemePrefixPattern = /^[a-zA-Z][a-zA-Z0-9+.-]*:\/\//;
const specialSchemePattern = /^(about|data|mailto|tel):/i;
export const hostPattern = /^(localhost|[\w-]+(\.[\w-]+)+|\d{1,3}(\.\d{1,3}){3})(:\d+)?(\/.*)?$/;
/** Hosts that are opened with http: devices in the local network rarely have a certificate. */
const localHostPattern = /^(localhost|127\.|10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.)/;

/**
 * What a line typed into the address bar opens: the address itself or a search for it. Null for a search when
 * there is no engine.
 */
export function resolveOmniboxInput(typed: string, engine: SearchEngine | null): string | null {
  const text = typed.trim();
  const terms = text === "" ? "" : searchTermsOf(text);
  if (terms === null) return addressOf(text);
  if (engine === null) return null;
  return terms === "" ? engine.originUrl : fillSearchTemplate(engine, terms);
}

function addressOf(text: string): string {
  if (schemePrefixPattern.test(text) || specialSchemePattern.test(text)) return text;
  const isLocal = localHostPattern.test(text) || isLocalNetworkHost(hostPattern.exec(text)![1]!);
  return isLocal ? `http://${text}` : `https://${text}`;
}

/** The terms of a search, perhaps none; null when the trimmed text is an address. "?" in front forces a search. */
export function searchTermsOf(text: string): string | null {
  if (text.startsWith("?")) return text.slice(1).trim();
  return looksLikeAddress(text) ? null : text;
}

export function looksLikeAddress(typed: string): boolean {
  const text = typed.trim();
  if (text === "" || text.startsWith("?")) return false;
  if (schemePrefixPattern.test(text) || specialSchemePattern.test(text)) return true;
  return !text.includes(" ") && hostPattern.test(text);
}

const addressSigns = [
  /:\/\//,
  // A user's name before a host, a path or query after a host, and a parameter.
  /\S@/,
  /(\.\p{L}[\p{L}\p{N}-]*|\.\d+\.\d+|localhost)(:\d+)?[/?#]\S/u,
  /[?&#;][^\s?&#;=]+=/,
];

/**
 * Whether a search text contains an address, such as one that was typed with a blank in it. Some addresses work like
 * a password (invitations, links that sign somebody in), so only the search engine may get such a text.
 */
export function holdsAddress(text: string): boolean {
  return addressSigns.some((sign) => sign.test(text));
}

/** Whether a typed line opens an address or a page of the app instead of searching for something. */
export function opensPage(line: string): boolean {
  return looksLikeAddress(line) || resolveActivityPage(InternalPageRegistry.shared, line) !== null;
}

/** The line that searches for some words, whatever they look like: typed as they are, some would open a page. */
export function searchLineFor(words: string): string {
  return words.trim().startsWith("?") || opensPage(words) ? `?${words}` : words;
}

export function fillSearchTemplate(engine: SearchEngine, terms: string): string {
  const encoded = encodeFormComponent(terms);
  return engine.url.replaceAll("{q}", () => encoded);
}
