import { holdsAddress, hostPattern, searchTermsOf } from "../search/omnibox-input.ts";

const domainTailPattern = /\.[a-zA-Z]{2,}(:\d+)?(\/|$)/;

/** The terms that may be reported of a search; null when there are none or an address is among them. */
export function searchQueryOf(text: string): string | null {
  const trimmed = text.trim();
  const terms = trimmed === "" ? null : searchTermsOf(trimmed);
  return terms && !holdsAddress(terms) && !terms.split(/\s+/).some(looksLikePartOfAddress) ? terms : null;
}

function looksLikePartOfAddress(word: string): boolean {
  return hostPattern.test(word) && (word.includes("/") || domainTailPattern.test(word));
}
