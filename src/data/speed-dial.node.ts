import { parseUri, portOf } from "../formats/uri.ts";
import { isHttpUrlWithHost } from "../formats/web-addresses.ts";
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

  constructor(sql: SqlConnection) {
    this.#sql = sql;
  }

  static readonly reads: readonly Subject[] = ["history_entries", `setting:${PINNED}`, `setting:${HIDDEN}`];

  /** The pinned sites, then the most visited ones: one of each host, and none that was hidden. */
  load(): SpeedDialSite[] {
    const sites: SpeedDialSite[] = this.#pinned().map((site) => ({ ...site, pinned: true }));
    const known = new Set([...this.#hidden(), ...sites.map((site) => hostKeyOf(site.url))]);
    // The first 200 entries are nearly always enough.
    for (const [limit, offset] of [
      [200n, 0n],
      [1800n, 200n],
    ] as const) {
      const rows = this.#sql.all<[string, string]>(
        "SELECT url, title FROM history_entries ORDER BY visit_count DESC, last_visited_at DESC LIMIT ? OFFSET ?",
        limit,
        offset,
      );
      for (const [url, title] of rows) {
        if (sites.length >= MAX_SITES) return sites.slice(0, MAX_SITES);
        const host = hostKeyOf(url);
        if (known.has(host)) continue;
        known.add(host);
        sites.push({ url, title, pinned: false });
      }
      if (rows.length < limit) break;
    }
    return sites.slice(0, MAX_SITES);
  }

  async pin(url: string, title: string): Promise<PinResult> {
    const address = url.trim();
    if (!isHttpUrlWithHost(address)) return "invalidUrl";
    return this.#sql.transaction(() => {
      const pinned = this.#pinned();
      const page = pageKeyOf(address);
      if (pinned.some((site) => pageKeyOf(site.url) === page)) return "duplicate";
      if (pinned.length >= MAX_PINNED) return "full";
      writeSetting(this.#sql, PINNED, JSON.stringify([...pinned, { url: address, title: title.trim() }]));
      const hidden = this.#hidden();
      const host = hostKeyOf(address);
      if (hidden.includes(host)) {
        writeSetting(this.#sql, HIDDEN, JSON.stringify(hidden.filter((other) => other !== host)));
      }
      return "ok";
    });
  }

  #pinned(): { url: string; title: string }[] {
    return this.#readList(PINNED).flatMap((entry) => {
      const { url, title } = (entry ?? {}) as Record<string, unknown>;
      return typeof url === "string" ? [{ url, title: typeof title === "string" ? title : "" }] : [];
    });
  }

  #hidden(): string[] {
    return this.#readList(HIDDEN).filter((host) => typeof host === "string");
  }

  #readList(key: string): unknown[] {
    try {
      const list: unknown = JSON.parse(readSetting(this.#sql, key) ?? "[]");
      return Array.isArray(list) ? list : [];
    } catch {
      return [];
    }
  }
}

/** "www.example.com" and "example.com" are the same site. */
function hostKeyOf(url: string): string {
  const host = parseUri(url)?.host;
  return (host || url).toLowerCase().replace(/^www\./, "");
}

function pageKeyOf(url: string): string {
  const uri = parseUri(url);
  if (uri === null) return url;
  return `${hostKeyOf(url)}:${portOf(uri)}${uri.path.replace(/\/$/, "")}?${uri.query ?? ""}`;
}
