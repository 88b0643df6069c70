import { formatIsoDate, parseIsoDate } from "../formats/dates.ts";
import { membersOf } from "../formats/json.ts";
import { countOf, itemEntries } from "./armor-daily-stats.ts";
import { parseDayKey, recentDayKeys } from "./armor-days.ts";
import { armorHostKey } from "./armor-mode-resolver.ts";
import { type FpItem, type FpMode, fpItems, fpModes } from "./armor-vocabulary.ts";

const DAYS_KEPT = 7;
const SITES_A_DAY = 500;

/** What a site has read on one day. */
export interface DetectionLogEntry {
  last: number | null;
  readonly reads: Map<FpItem, Map<FpMode, number>>;
}

/** What a site has read on several days. */
export interface SiteReadSummary {
  readonly host: string;
  readonly total: number;
  readonly last: number | null;
  readonly byMode: ReadonlyMap<FpMode, number>;
  readonly byItem: ReadonlyMap<FpItem, number>;
  /** The newest day first. */
  readonly entries: readonly { count: number; day: string; item: FpItem; mode: FpMode }[];
}

/** Which sites have read what, day by day, for a week. */
export class DetectionLog {
  readonly #days = new Map<string, Map<string, DetectionLogEntry>>();
  /** The newest day at whose first read the old days were dropped. */
  #prunedFor = "";

  static fromJson(json: unknown, today: string): DetectionLog {
    const log = new DetectionLog();
    for (const [day, sites] of Object.entries(membersOf(membersOf(json)?.days) ?? {})) {
      if (parseDayKey(day) === null) continue;
      for (const [host, entry] of Object.entries(membersOf(sites) ?? {})) log.#readSite(day, host, entry);
    }
    log.keepLastDays(today);
    return log;
  }

  toJson(): Record<string, unknown> {
    const siteToJson = ({ last, reads }: DetectionLogEntry) => ({
      ...(last !== null && { last: formatIsoDate(last, "local") }),
      reads,
    });
    const dayToJson = (sites: Map<string, DetectionLogEntry>) =>
      new Map([...sites].map(([host, entry]) => [host, siteToJson(entry)]));
    return { schema: 1, days: new Map([...this.#days].map(([day, sites]) => [day, dayToJson(sites)])) };
  }

  get isEmpty(): boolean {
    return this.#days.size === 0;
  }

  recordRead(day: string, host: string, item: FpItem, mode: FpMode, time: number): void {
    const key = armorHostKey(host);
    if (key === "" || parseDayKey(day) === null) return;
    if (day !== this.#prunedFor) {
      const oldest = recentDayKeys(day, DAYS_KEPT).at(-1)!;
      for (const old of this.#days.keys()) if (old < oldest) this.#days.delete(old);
      this.#prunedFor = day;
    }
    const entry = this.#entryOf(day, key);
    if (!entry) return;
    addRead(entry, item, mode, 1);
    if (entry.last === null || time > entry.last) entry.last = time;
  }

  /** Drops days that are too old or in the future, and answers whether there were any. */
  keepLastDays(today: string): boolean {
    const kept = recentDayKeys(today, DAYS_KEPT);
    const dropped = kept.length === 0 ? [] : [...this.#days.keys()].filter((day) => !kept.includes(day));
    for (const day of dropped) this.#days.delete(day);
    return dropped.length > 0;
  }

  /** False when there was nothing to clear. */
  clear(): boolean {
    if (this.isEmpty) return false;
    this.#days.clear();
    return true;
  }

  /** The days among the last ones on which sites have read something, the newest first. */
  daysWithEntries(today: string, count = DAYS_KEPT): string[] {
    const days = recentDayKeys(today, Math.min(Math.max(count, 1), DAYS_KEPT));
    return days.filter((day) => (this.#days.get(day)?.size ?? 0) > 0);
  }

  /** Sums up each site over the last `count` days. The site that has read most comes first. */
  summarize(today: string, count: number): SiteReadSummary[] {
    const summaries = new Map<string, MutableSummary>();
    for (const day of this.daysWithEntries(today, count)) {
      for (const [host, { last, reads }] of this.#days.get(day)!) {
        const summary = summaries.get(host) ?? new MutableSummary(host);
        summaries.set(host, summary);
        if (last !== null && last > (summary.last ?? Number.NEGATIVE_INFINITY)) summary.last = last;
        for (const item of fpItems) {
          for (const mode of fpModes) summary.add(day, item, mode, reads.get(item)?.get(mode) ?? 0);
        }
      }
    }
    return [...summaries.values()]
      .filter(({ total }) => total > 0)
      .sort((a, b) => b.total - a.total || (a.host < b.host ? -1 : 1));
  }

  #readSite(day: string, host: string, json: unknown): void {
    const stored = membersOf(json);
    const key = armorHostKey(host);
    const reads = itemEntries(stored?.reads).flatMap(([item, modes]) =>
      fpModes.map((mode) => [item, mode, countOf(membersOf(modes)?.[mode])] as const),
    );
    if (key === "" || reads.every(([, , count]) => count === 0)) return;
    const entry = this.#entryOf(day, key);
    if (!entry) return;
    for (const [item, mode, count] of reads) if (count > 0) addRead(entry, item, mode, count);
    const last = typeof stored?.last === "string" ? parseIsoDate(stored.last) : null;
    if (last !== null && last > (entry.last ?? Number.NEGATIVE_INFINITY)) entry.last = last;
  }

  /** Null when the day has no room for another site. */
  #entryOf(day: string, key: string): DetectionLogEntry | null {
    const sites = this.#days.get(day) ?? new Map<string, DetectionLogEntry>();
    this.#days.set(day, sites);
    const known = sites.get(key);
    if (known || sites.size >= SITES_A_DAY) return known ?? null;
    const entry = { last: null, reads: new Map() };
    sites.set(key, entry);
    return entry;
  }
}

class MutableSummary implements SiteReadSummary {
  readonly host: string;
  total = 0;
  last: number | null = null;
  readonly byMode = new Map<FpMode, number>();
  readonly byItem = new Map<FpItem, number>();
  readonly entries: { count: number; day: string; item: FpItem; mode: FpMode }[] = [];

  constructor(host: string) {
    this.host = host;
  }

  add(day: string, item: FpItem, mode: FpMode, count: number): void {
    if (count === 0) return;
    this.total += count;
    this.byMode.set(mode, (this.byMode.get(mode) ?? 0) + count);
    this.byItem.set(item, (this.byItem.get(item) ?? 0) + count);
    this.entries.push({ count, day, item, mode });
  }
}

function addRead({ reads }: DetectionLogEntry, item: FpItem, mode: FpMode, count: number): void {
  const modes = reads.get(item) ?? new Map<FpMode, number>();
  reads.set(item, modes);
  modes.set(mode, (modes.get(mode) ?? 0) + count);
}
