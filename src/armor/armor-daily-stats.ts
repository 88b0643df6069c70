import { formatIsoDate, parseIsoDate } from "../formats/dates.ts";
import { membersOf } from "../formats/json.ts";
import { armorDayKey, dayAfter, parseDayKey } from "./armor-days.ts";
import { armorHostKey } from "./armor-mode-resolver.ts";
import { type FpItem, type FpMode, fpItems, fpModes } from "./armor-vocabulary.ts";
import type { FingerprintRead } from "./fingerprint-watcher.ts";

const MOST_SITES = 500;
const FEED_LENGTH = 50;
const DAY_MS = 86_400_000;

export interface LiveFeedEntry {
  readonly host: string;
  readonly item: FpItem;
  readonly mode: FpMode;
  readonly at: number;
}

export class ArmorItemCounter {
  reads = 0;
  /** How many of the reads didn't get the real value. */
  processed = 0;
  readonly sites = new Set<string>();
  /** The allowed sites that have read the real value. */
  readonly allowSites = new Set<string>();
}

/** What sites have read today. Whoever asks for a number after midnight gets those of the new day. */
export class ArmorDailyStats {
  readonly #now: () => number;
  #day: string;
  /** The start and the end of the day that was last computed: within it there is no need to compute it again. */
  #checked = { from: 0, until: 0 };
  #items = newCounters();
  #sites = new Set<string>();
  #allowSites = new Set<string>();
  #feed: LiveFeedEntry[] = [];
  #siteReads = new Map<string, Map<FpItem, number>>();
  #processed = 0;
  /** How many sites `clearSites` has forgotten: they still count. */
  #sitesCleared = 0;
  #allowSitesCleared = 0;

  constructor(now: () => number) {
    this.#now = now;
    this.#day = armorDayKey(now());
  }

  static fromJson(json: unknown, now: () => number): ArmorDailyStats {
    const stats = new ArmorDailyStats(now);
    const document = membersOf(json);
    const day = document?.day;
    if (!document || typeof day !== "string" || parseDayKey(day) === null || !isCurrent(day, now())) return stats;
    stats.#day = day;
    stats.#processed = countOf(document.processed);
    stats.#sitesCleared = countOf(document.sitesCleared);
    stats.#allowSitesCleared = countOf(document.allowSitesCleared);
    readSites(document.sites, stats.#sites);
    readSites(document.allowSites, stats.#allowSites);
    for (const [item, json] of itemEntries(document.items)) {
      const entry = membersOf(json);
      if (!entry) continue;
      const counter = stats.#items[item];
      counter.reads = countOf(entry.reads);
      counter.processed = countOf(entry.processed);
      readSites(entry.sites, counter.sites);
      readSites(entry.allowSites, counter.allowSites);
    }
    stats.#feed = (Array.isArray(document.feed) ? document.feed : []).flatMap(readFeedEntry).slice(0, FEED_LENGTH);
    for (const [host, reads] of Object.entries(membersOf(document.siteReads) ?? {})) {
      if (membersOf(reads)) for (const [item, count] of itemEntries(reads)) stats.#addSiteRead(host, item, count);
    }
    return stats;
  }

  toJson(): Record<string, unknown> {
    this.#rollOver();
    const counters = fpItems.map((item) => {
      const { reads, processed, sites, allowSites } = this.#items[item];
      return [item, { reads, processed, sites: [...sites], allowSites: [...allowSites] }];
    });
    return {
      schema: 1,
      day: this.#day,
      processed: this.#processed,
      items: Object.fromEntries(counters),
      sites: [...this.#sites],
      allowSites: [...this.#allowSites],
      ...(this.#sitesCleared > 0 && { sitesCleared: this.#sitesCleared }),
      ...(this.#allowSitesCleared > 0 && { allowSitesCleared: this.#allowSitesCleared }),
      feed: this.#feed.map(({ host, item, mode, at }) => ({ host, item, mode, at: formatIsoDate(at, "local") })),
      siteReads: this.#siteReads,
    };
  }

  get day(): string {
    this.#rollOver();
    return this.#day;
  }

  get items(): Readonly<Record<FpItem, ArmorItemCounter>> {
    this.#rollOver();
    return this.#items;
  }

  /** The newest first. */
  get feed(): readonly LiveFeedEntry[] {
    this.#rollOver();
    return [...this.#feed];
  }

  /** How many reads didn't get the real value. */
  get processed(): number {
    this.#rollOver();
    return this.#processed;
  }

  /** How many sites have read something, the real values included. */
  get siteCount(): number {
    this.#rollOver();
    return this.#sitesCleared + this.#siteReads.size;
  }

  /** How many of these sites are allowed. Forgotten ones count as they did when they were cleared. */
  countAllowed(allowed: ReadonlySet<string>): number {
    this.#rollOver();
    const known = [...this.#siteReads.keys()].filter((host) => allowed.has(host));
    return Math.min(known.length + this.#allowSitesCleared, allowed.size);
  }

  readsForSite(host: string): ReadonlyMap<FpItem, number> {
    this.#rollOver();
    return new Map(this.#siteReads.get(armorHostKey(host)));
  }

  recordRead({ host, item, time }: FingerprintRead, mode: FpMode, isAllowed: boolean): void {
    this.#rollOver();
    const key = armorHostKey(host);
    if (key === "") return;
    const counter = this.#items[item];
    counter.reads++;
    if (mode !== "pass") {
      counter.processed++;
      this.#processed++;
      addSite(counter.sites, key);
      addSite(this.#sites, key);
    } else if (isAllowed) {
      addSite(counter.allowSites, key);
      addSite(this.#allowSites, key);
    }
    this.#addSiteRead(key, item, 1);
    this.#feed.unshift({ host: key, item, mode, at: time });
    if (this.#feed.length > FEED_LENGTH) this.#feed.pop();
  }

  /** Forgets which sites there were, not how much they have read. False when there was nothing to forget. */
  clearSites(): boolean {
    this.#rollOver();
    const counters = Object.values(this.#items);
    const sets = [this.#sites, this.#allowSites, ...counters.flatMap(({ sites, allowSites }) => [sites, allowSites])];
    if (this.#feed.length === 0 && this.#siteReads.size === 0 && sets.every(({ size }) => size === 0)) return false;
    this.#sitesCleared += this.#siteReads.size;
    this.#allowSitesCleared += this.#allowSites.size;
    for (const set of sets) set.clear();
    this.#feed = [];
    this.#siteReads.clear();
    return true;
  }

  #addSiteRead(host: string, item: FpItem, count: unknown): void {
    const key = armorHostKey(host);
    let reads = this.#siteReads.get(key);
    if (!reads) {
      if (key === "" || this.#siteReads.size >= MOST_SITES) return;
      reads = new Map();
      this.#siteReads.set(key, reads);
    }
    reads.set(item, (reads.get(item) ?? 0) + countOf(count));
  }

  #rollOver(): void {
    const now = this.#now();
    if (now >= this.#checked.from && now < this.#checked.until) return;
    this.#checked = { from: dayAfter(now, 0), until: dayAfter(now, 1) };
    if (isCurrent(this.#day, now)) return;
    this.#day = armorDayKey(now);
    this.#items = newCounters();
    this.#sites = new Set();
    this.#allowSites = new Set();
    this.#feed = [];
    this.#siteReads = new Map();
    this.#processed = this.#sitesCleared = this.#allowSitesCleared = 0;
  }
}

/** A clock that was set back by less than a day doesn't begin the day anew. */
function isCurrent(day: string, now: number): boolean {
  return day >= armorDayKey(now) && day <= armorDayKey(now + DAY_MS);
}

function newCounters(): Record<FpItem, ArmorItemCounter> {
  return Object.fromEntries(fpItems.map((item) => [item, new ArmorItemCounter()])) as Record<FpItem, ArmorItemCounter>;
}

function addSite(sites: Set<string>, key: string): void {
  if (sites.size < MOST_SITES) sites.add(key);
}

function readSites(json: unknown, sites: Set<string>): void {
  for (const site of Array.isArray(json) ? json : []) {
    const key = typeof site === "string" ? armorHostKey(site) : "";
    if (key !== "") addSite(sites, key);
  }
}

function readFeedEntry(json: unknown): LiveFeedEntry[] {
  const { host, item, mode, at } = membersOf(json) ?? {};
  const time = typeof at === "string" ? parseIsoDate(at) : null;
  const key = typeof host === "string" ? armorHostKey(host) : "";
  const isKnown = fpItems.includes(item as FpItem) && fpModes.includes(mode as FpMode);
  return isKnown && time !== null && key !== ""
    ? [{ host: key, item: item as FpItem, mode: mode as FpMode, at: time }]
    : [];
}

/** The entries of an object that are named after items. */
export function itemEntries(json: unknown): [item: FpItem, value: unknown][] {
  const entries = Object.entries(membersOf(json) ?? {});
  return entries.filter((entry): entry is [FpItem, unknown] => fpItems.includes(entry[0] as FpItem));
}

/** The whole part of a stored count; 0 when it is none. */
export function countOf(json: unknown): number {
  return typeof json === "number" && Number.isFinite(json) && json >= 0 ? Math.trunc(json) : 0;
}
