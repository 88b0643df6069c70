/*
 * Fetches ads for a slot from one address and reduces the reply to plain records, which the
 * placement manager then parses. While reading, it also puts the partner's own codes for each
 * accepted ad into the shared AdInfoRegistry, under slot and ad id, where they can be looked up
 * later. A reply that can't be used gives an empty list.
 */
import { membersOf, parseTypedJson } from "../../formats/json.ts";
import { parseUri, queryPairsOf, type Uri, withQuery } from "../../formats/uri.ts";
import { fetchTextWithTimeout } from "../../platform/fetch-text.ts";
import type { HttpClient } from "../../platform/http.ts";
import type { Clock } from "../../toolkit/clock.ts";
import { debugPrint, errorName } from "../../toolkit/error-reporter.ts";
import { keepNewest } from "../../toolkit/keep-newest.ts";
import { readFeedInt } from "../feed-values.ts";
import type { PlacementSlot } from "./placement.ts";
import type { PlacementSource } from "./placement-manager.ts";

/**
 * Shorter than the 3,000 ms that the placement manager grants a source, so a slow request ends
 * here first.
 */
const TIMEOUT_MS = 2_500;
/** One or two ads take some hundred bytes. */
const MAX_BYTES = 256 * 1024;
/**
 * Counts the ads of all slots together, as they share one registry.
 */
const MAX_KNOWN = 2_000;
/**
 * Besides the id, only these fields of an ad are passed on.
 */
const itemKeys = [
  "title",
  "description",
  "imageUrl",
  "width",
  "height",
  "actionKind",
  "actionTarget",
  "mediaType",
  "extra",
];

/** What the partner wants to hear again with the reports on an ad. */
export interface PartnerAdMeta {
  readonly code: string;
  readonly page: string;
  readonly name: string;
  readonly requestId: string;
  readonly materialSize: string;
  readonly creativeId: string;
  readonly adType: string;
}

/** What the partner has said of the latest ads, for the reports on them. */
export class AdInfoRegistry {
  /** The registry of the whole app. */
  static readonly shared = new AdInfoRegistry();

  readonly #known = new Map<string, PartnerAdMeta>();

  /** Kept under the name of the slot that was asked for, not under what the partner calls it. */
  put(slot: string, adId: string, meta: PartnerAdMeta): void {
    const key = `${slot}\n${adId}`;
    // A Map leaves a key that is set again in its old place. Deleting it first makes an ad that
    // comes again count as the newest.
    this.#known.delete(key);
    keepNewest(this.#known, key, meta, MAX_KNOWN);
  }

  /**
   * Null for an ad that was never recorded and for one that newer ads have pushed out.
   */
  get(slot: string, adId: string): PartnerAdMeta | null {
    return this.#known.get(`${slot}\n${adId}`) ?? null;
  }
}

/** Asks the brand's partner for ads. Reports reach them only with the analytics. */
export class PartnerAdSource implements PlacementSource {
  readonly #address: Uri;
  readonly #http: Pick<HttpClient, "send">;
  readonly #clock: Clock;

  constructor(address: Uri, http: Pick<HttpClient, "send">, clock: Clock) {
    this.#address = address;
    this.#http = http;
    this.#clock = clock;
  }

  async fetch(slot: PlacementSlot, count: number): Promise<readonly unknown[]> {
    if (count < 1) return [];
    // Pairs that the address already carries are kept in front: "?k=1" becomes k=1, then slot and
    // limit.
    const query: [string, string][] = [...queryPairsOf(this.#address), ["slot", slot], ["limit", String(count)]];
    const limits = { timeoutMs: TIMEOUT_MS, maxBytes: MAX_BYTES };
    const text = await fetchTextWithTimeout(this.#http, this.#clock, withQuery(this.#address, query).text, limits);
    try {
      return text === null ? [] : readReply(slot, count, parseTypedJson(text));
    } catch (error) {
      debugPrint(`ad source failed: ${errorName(error)}`);
      return [];
    }
  }

  /**
   * The interface demands it and the manager calls it for shown, clicked and closed ads; nothing
   * is sent from here.
   */
  report(): void {}
}

/**
 * Needs a list of items and a slot with a code that isn't empty; otherwise there are no ads. The
 * ads keep the order of the reply.
 */
function readReply(slotName: PlacementSlot, count: number, json: unknown): readonly unknown[] {
  const reply = membersOf(json);
  const slot = membersOf(reply?.slot);
  if (!reply || !Array.isArray(reply.items) || typeof slot?.code !== "string" || slot.code === "") return [];
  const items = new Map<string, Readonly<Record<string, unknown>>>();
  for (const element of reply.items) {
    // Checked before an element is read, so of five ads with a count of 2 only two are recorded in
    // the registry.
    if (items.size >= count) break;
    const fields = membersOf(element);
    const id = partnerTextOf(fields?.id);
    // The first of two ads with the same id wins. Ids are compared as trimmed text, so 7 and " 7"
    // are the same.
    if (!fields || id === "" || items.has(id)) continue;
    // Only null and missing fields are dropped; false, 0 and empty text pass.
    const known = itemKeys.filter((key) => (fields[key] ?? null) !== null).map((key) => [key, fields[key]]);
    items.set(id, { id, ...Object.fromEntries(known) });
    AdInfoRegistry.shared.put(slotName, id, {
      code: partnerTextOf(slot.code),
      page: partnerTextOf(slot.page),
      name: partnerTextOf(slot.name),
      requestId: partnerTextOf(reply.requestId),
      materialSize: sizeOf(fields.width, fields.height),
      creativeId: partnerTextOf(fields.creativeId),
      adType: partnerTextOf(fields.adType),
    });
  }
  return [...items.values()];
}

/**
 * Numbers become text too: 42 gives "42", and null or a missing value gives "".
 */
function partnerTextOf(value: unknown): string {
  return value === null || value === undefined ? "" : String(value).trim();
}

function sizeOf(...sides: readonly unknown[]): string {
  const pixels = sides.map((side) => {
    // Text such as "+300" counts as 300; a side that can't be read becomes 0, which voids the size
    // below.
    const number = readFeedInt(side) ?? (typeof side === "string" && /^\s*[+-]?\d+\s*$/.test(side) ? Number(side) : 0);
    return Math.trunc(number);
  });
  // Both sides must be at least 1: 300 and "250" give "300x250", 300 and "wide" give "".
  return pixels.every((side) => side >= 1) ? pixels.join("x") : "";
}

/** None when the build names no address. */
export function partnerAdSources(
  address: string,
  http: Pick<HttpClient, "send">,
  clock: Clock,
): readonly PlacementSource[] {
  const uri = parseUri(address);
  // An address that can't be parsed, has no host or isn't https gives no source, and thus no ads
  // from a partner.
  return uri?.scheme === "https" && uri.host !== "" ? [new PartnerAdSource(uri, http, clock)] : [];
}
