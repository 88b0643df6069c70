/*
 * Turns a site's summary from the detection log into finished texts for a list, and keeps the list
 * in a steady order. Names, counts and days are worded here, so that a component only has to lay
 * them out. The site's state decides the status, the warning and the action on offer, with allowed
 * taking precedence over unprotected. Building an entry is pure, while the order remembers hosts
 * between calls and therefore needs one instance that lives as long as the list.
 */
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import { parseDayKey } from "../armor-days.ts";
import { type ArmorLabels, type FpItem, type FpMode, fpModes } from "../armor-vocabulary.ts";
import type { SiteReadSummary } from "../detection-log.ts";
import { allowSiteText, restoreProtectionText, timesText, todayText, unprotectedText } from "./armor-texts.ts";

/** A site as the detection log shows it. */
export interface SiteReadEntry {
  readonly host: string;
  /** What it has read; cut where it is too long for its line. */
  readonly items: string;
  readonly total: string;
  readonly modes: readonly { readonly mode: FpMode; readonly text: string }[];
  readonly days: readonly {
    readonly day: string;
    readonly title: string;
    readonly total: string;
    readonly rows: readonly { readonly item: FpItem; readonly count: string; readonly mode: FpMode }[];
  }[];
  /**
   * Null while the site is neither allowed nor unprotected and the kernel isn't connected: nothing
   * can be claimed then.
   */
  readonly status: string | null;
  /** The site sees, or would see, real values. */
  readonly warns: boolean;
  readonly isAllowed: boolean;
  /** What can be done about the site; null while no site is protected. */
  readonly actionLabel: string | null;
}

export function siteReadEntryOf(
  texts: NimbrelPagesLocalizations,
  labels: ArmorLabels,
  { host, total, byItem, byMode, entries }: SiteReadSummary,
  state: { today: string; isAllowed: boolean; isUnprotected: boolean; isConnected: boolean },
): SiteReadEntry {
  const { isAllowed, isUnprotected } = state;
  // The names follow the order of the map's keys, so the summary decides which item is named
  // first.
  const items = [...byItem.keys()].map((item) => labels.items[item]);
  // Groups stand in the order in which their days first occur in the entries. Nothing is sorted
  // here, so the order of days is the summary's, too.
  const days = Map.groupBy(entries, ({ day }) => day);
  // Modes without reads are left out, and the rest follow the order of fpModes. A day's total is
  // the sum of its rows. An allowed site can be protected again even if it is unprotected as well;
  // one that is only unprotected gets no action.
  return {
    host,
    items: texts.pick(`读了 ${items.join("、")}`, `讀了 ${items.join("、")}`, `Read ${items.join(", ")}`),
    total: timesText(texts, total),
    modes: fpModes
      .filter((mode) => byMode.has(mode))
      .map((mode) => ({ mode, text: `${labels.modes[mode]} ${byMode.get(mode)}` })),
    days: [...days].map(([day, reads]) => ({
      day,
      title: dayTitle(texts, day, state.today),
      total: timesText(
        texts,
        reads.reduce((sum, { count }) => sum + count, 0),
      ),
      rows: reads.map(({ item, mode, count }) => ({ item, mode, count: timesText(texts, count) })),
    })),
    status: statusOf(texts, labels, state),
    warns: isAllowed || isUnprotected,
    isAllowed,
    actionLabel: isAllowed ? restoreProtectionText(texts) : isUnprotected ? null : allowSiteText(texts),
  };
}

/** Sites keep the places in which they were first listed: one that reads on must not slip under somebody's finger. */
export class SteadyOrder {
  /**
   * Hosts are never removed, so a site that drops out of the list and returns gets its old place
   * back.
   */
  readonly #places = new Map<string, number>();

  sort<Site extends { readonly host: string }>(sites: readonly Site[]): readonly Site[] {
    // The size is read before the host is added, so places run 0, 1, 2 without gaps or duplicates.
    // Newcomers line up behind all known hosts, in the order they arrive.
    for (const { host } of sites) if (!this.#places.has(host)) this.#places.set(host, this.#places.size);
    // The loop above has given each host a place, which is what the non-null assertions rely on.
    // toSorted makes a new array and leaves the caller's untouched.
    return sites.toSorted((a, b) => this.#places.get(a.host)! - this.#places.get(b.host)!);
  }
}

/**
 * Only the claim of being protected depends on the connection. Allowed and unprotected are told
 * either way, since real values are seen in both cases.
 */
function statusOf(
  texts: NimbrelPagesLocalizations,
  labels: ArmorLabels,
  state: { isAllowed: boolean; isUnprotected: boolean; isConnected: boolean },
): string | null {
  if (state.isAllowed) return labels.results.pass;
  if (state.isUnprotected) return unprotectedText(texts);
  return state.isConnected ? texts.pick("已防护", "已防護", "Protected") : null;
}

function dayTitle(texts: NimbrelPagesLocalizations, day: string, today: string): string {
  if (day === today) return todayText(texts);
  // The assertion relies on the day being a key that parseDayKey can read, as the log's days are
  // expected to be.
  const date = new Date(parseDayKey(day)!);
  // getMonth counts from 0, hence the 1: "2027-01-01" becomes 1/1. The year is left out.
  const [month, dayOfMonth] = [date.getMonth() + 1, date.getDate()];
  return texts.pick(`${month}月${dayOfMonth}日`, `${month}月${dayOfMonth}日`, `${month}/${dayOfMonth}`);
}
