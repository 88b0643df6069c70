import { isChineseLanguage } from "../base/language-tags.ts";
import { parseUri } from "../formats/uri.ts";

/** The forms in which engines answer with suggestions. */
export const suggestFormats = ["opensearch", "sogou"] as const;
export type SuggestFormat = (typeof suggestFormats)[number];

interface SearchEngineFields {
  readonly id: string;
  /** Trimmed and never empty. */
  readonly name: string;
  readonly nameLatin?: string | null;
  /** The address of a search, with "{q}" where the encoded terms go. */
  readonly url: string;
  readonly suggestUrl?: string | null;
  /** In lower case. */
  readonly keyword?: string | null;
  readonly isCustom?: boolean;
  readonly iconUrl?: string | null;
  readonly iconBytes?: Uint8Array | null;
}

export class SearchEngine {
  readonly id: string;
  readonly name: string;
  readonly nameLatin: string | null;
  readonly url: string;
  readonly suggestUrl: string | null;
  readonly keyword: string | null;
  /** Added by the user; the others come with the brand. */
  readonly isCustom: boolean;
  readonly iconUrl: string | null;
  readonly iconBytes: Uint8Array | null;

  constructor(fields: SearchEngineFields) {
    this.id = fields.id;
    this.name = fields.name;
    this.nameLatin = fields.nameLatin ?? null;
    this.url = fields.url;
    this.suggestUrl = fields.suggestUrl ?? null;
    this.keyword = fields.keyword ?? null;
    this.isCustom = fields.isCustom ?? false;
    this.iconUrl = fields.iconUrl ?? null;
    this.iconBytes = fields.iconBytes ?? null;
  }

  /** Where the engine lives: its search address without path and query. */
  get originUrl(): string {
    const uri = parseUri(this.url.replaceAll("{q}", ""));
    return `${uri?.scheme}://${uri?.authority}/`;
  }
}

/** The name in a language of the interface: of an engine, or of anything else that the brand names twice. */
export function nameForLocale(named: Pick<SearchEngine, "name" | "nameLatin">, locale: string): string {
  return isChineseLanguage(locale) ? named.name : (named.nameLatin ?? named.name);
}

/** Whether a template makes web addresses. The caller also has to check that it contains "{q}". */
export function isValidSearchUrlTemplate(template: string): boolean {
  if (/\s/.test(template)) return false;
  const uri = parseUri(template.replaceAll("{q}", "q"));
  return uri !== null && (uri.scheme === "http" || uri.scheme === "https") && uri.host !== "";
}

/** Whether a stored value is the address of a search, with "{q}" where the terms go. */
export function isSearchTemplate(value: unknown): value is string {
  return typeof value === "string" && value.includes("{q}") && isValidSearchUrlTemplate(value);
}

export function isValidEngineKeyword(text: string): boolean {
  return /^[a-zA-Z0-9]{1,20}$/.test(text);
}
