/*
 * Builds the home page's list of sites from two JSON lists in the settings table and from the
 * visit history, and rewrites those lists when a site is pinned or removed. `load` puts the pins
 * first and fills up with visited hosts that are neither pinned nor hidden. The visited part stays
 * in memory until `changed` hears of a history write, while pins and hidden hosts are read anew by
 * each call. `pin` and `remove` read and write inside one transaction, so both lists change
 * together or not at all.
 */
import { readJson } from "../formats/json.ts";
import { parseUri, portOf } from "../formats/uri.ts";
import { isHttpUrlWithHost, siteNameOf } from "../formats/web-addresses.ts";
import type { SpeedDialCalls } from "./database-calls.ts";
import { readSetting, writeSetting } from "./settings-table.node.ts";
import type { PinResult, SpeedDialSite } from "./speed-dial-site.ts";
import type { SqlConnection, Subject } from "./sql-connection.node.ts";

const PINNED = "speed_dial_pinned";
const HIDDEN = "speed_dial_hidden";
const MAX_SITES = 14;
/** Pinned sites leave room for visited ones. */
const MAX_PINNED = 11;

/** The home page's list of sites, see `SpeedDialSite`. */
export class SpeedDial implements SpeedDialCalls {
  readonly #sql: SqlConnection;
  /** The most visited site of each host. Finding them reads the whole history, and settings change often. */
  #visited: ReadonlyMap<string, SpeedDialSite> | null = null;

  constructor(sql: SqlConnection) {
    this.#sql = sql;
  }

  /**
   * What the result of `load` depends on, spelled as `SqlConnection.write` reports it.
   */
  static readonly reads: readonly Subject[] = ["history_entries", `setting:${PINNED}`, `setting:${HIDDEN}`];

  /**
   * Settings need no reset here: `load` applies pins and hidden hosts after the cached part.
   */
  changed(subject: Subject): void {
    if (subject === "history_entries") this.#visited = null;
  }

  /** The pinned sites, then the most visited ones: one of each host, and none that was hidden. */
  load(): SpeedDialSite[] {
    const pinned = this.#pinned().map((site) => ({ ...site, pinned: true }));
    // Filters visited sites only, so two pinned pages of one host both stay.
    const taken = new Set([...this.#hidden(), ...pinned.map((site) => siteNameOf(site.url))]);
    this.#visited ??= this.#findVisited();
    // Filtering comes before `take`, so hidden hosts use up no places. With 11 pins, the final
    // `slice` leaves room for 3 visited sites.
    const visited = this.#visited.entries().filter(([host]) => !taken.has(host));
    return [...pinned, ...visited.take(MAX_SITES).map(([, site]) => site)].slice(0, MAX_SITES);
  }

  #findVisited(): Map<string, SpeedDialSite> {
    const rows = this.#sql.all<[string, string]>(
      "SELECT url, title FROM history_entries ORDER BY visit_count DESC, last_visited_at DESC LIMIT 2000",
    );
    // Pages deep inside of a site have titles like "Thank you", by which nobody knows the site.
    const titles = new Map(rows.filter(([url]) => isFrontPage(url)).map(([url, title]) => [siteNameOf(url), title]));
    const sites = new Map<string, SpeedDialSite>();
    for (const [url] of rows) {
      const host = siteNameOf(url);
      // Rows come most visited first, so a host's first row wins, and the map keeps that order for
      // `load`. If "/thanks" has 50 visits and "/" has 10, the entry leads to "/thanks" under the
      // title of "/"; without a front page title it shows the host.
      if (!sites.has(host)) sites.set(host, { url, title: titles.get(host) || host, pinned: false });
    }
    return sites;
  }

  async pin(url: string, title: string): Promise<PinResult> {
    const address = url.trim();
    if (!isHttpUrlWithHost(address)) return "invalidUrl";
    return this.#sql.transaction(() => {
      const pinned = this.#pinned();
      const page = pageKeyOf(address);
      // Checked before the limit: pinning a page again reports "duplicate" even when the list is
      // full.
      if (pinned.some((site) => pageKeyOf(site.url) === page)) return "duplicate";
      if (pinned.length >= MAX_PINNED) return "full";
      writeSetting(this.#sql, PINNED, JSON.stringify([...pinned, { url: address, title: title.trim() }]));
      const hidden = this.#hidden();
      const host = siteNameOf(address);
      // A new pin lifts the hiding of its host, so its visited pages may be offered again once no
      // pin covers it.
      if (hidden.includes(host)) {
        writeSetting(this.#sql, HIDDEN, JSON.stringify(hidden.filter((other) => other !== host)));
      }
      return "ok";
    });
  }

  async remove(url: string, pinned: boolean): Promise<void> {
    this.#sql.transaction(() => {
      // Compares the exact stored text, unlike `pin`, so callers must pass the address as `load`
      // gave it.
      const others = this.#pinned().filter((site) => site.url !== url);
      if (pinned) writeSetting(this.#sql, PINNED, JSON.stringify(others));
      // Or the site would come back as one that is often visited.
      writeSetting(this.#sql, HIDDEN, JSON.stringify([...new Set([...this.#hidden(), siteNameOf(url)])]));
    });
  }

  #pinned(): { url: string; title: string }[] {
    return this.#readList(PINNED).flatMap((entry) => {
      // A null entry is read as an empty object, and entries without a text as `url` are dropped.
      const { url, title } = (entry ?? {}) as Record<string, unknown>;
      return typeof url === "string" ? [{ url, title: typeof title === "string" ? title : "" }] : [];
    });
  }

  #hidden(): string[] {
    return this.#readList(HIDDEN).filter((host) => typeof host === "string");
  }

  #readList(key: string): unknown[] {
    const list = readJson(readSetting(this.#sql, key));
    // A stored value that is no array counts as an empty list.
    return Array.isArray(list) ? list : [];
  }
}

function isFrontPage(url: string): boolean {
  const uri = parseUri(url);
  return uri !== null && uri.path.replace("/", "") === "" && uri.query === null;
}

function pageKeyOf(url: string): string {
  const uri = parseUri(url);
  if (uri === null) return url;
  // "/docs" and "/docs/" give the same key, as do a missing query and an empty one; a different
  // port or query makes another page.
  return `${siteNameOf(url)}:${portOf(uri)}${uri.path.replace(/\/$/, "")}?${uri.query ?? ""}`;
}
