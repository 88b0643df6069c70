import { fileInDir } from "../base/file-in-dir.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { md5Hex } from "../formats/hashes.ts";
import { defaultPortOf, encodeUriComponent, parseUri } from "../formats/uri.ts";
import type { AnalyticsAccount, FallbackDomains } from "../platform/analytics-settings.ts";
import { fetchWithin } from "../platform/fetch-text.ts";
import type { Files } from "../platform/files.ts";
import type { HttpClient } from "../platform/http.ts";
import type { Clock } from "../toolkit/clock.ts";
import { textsOf } from "./remote-config.ts";

const PROBE_LIMIT_MS = 5_000;
const FALLBACKS = 5;

export interface ReportDomainOptions {
  readonly http: Pick<HttpClient, "send">;
  readonly files: Files;
  readonly clock: Clock;
  readonly directory: string;
  readonly account: AnalyticsAccount;
  /** Hears where reports go from now on. */
  readonly onChosen: (url: string) => void;
}

/** Finds the server that answers fastest, so that reports go there. */
export class ReportDomainManager {
  readonly #options: ReportDomainOptions;
  readonly #cache: string;

  constructor(options: ReportDomainOptions) {
    this.#options = options;
    this.#cache = fileInDir(options.directory, "vexel_domains_cache.json");
  }

  /** Chooses among the servers that an earlier run has stored. */
  async runCachedSpeedTest(): Promise<void> {
    try {
      const text = await this.#options.files.readText(this.#cache);
      await this.runSpeedTest(textsOf(JSON.parse(text ?? "[]")));
    } catch {
      // Nothing is sent then, until a later start gets the configuration.
    }
  }

  async runSpeedTest(candidates: readonly string[]): Promise<void> {
    const [first] = candidates;
    if (first === undefined) return;
    const { clock, account, files, onChosen } = this.#options;
    const fallbacks = () => (account.fallback ? fallbackDomains(account.fallback, clock.now()) : []);
    const fastest = (await this.#measureFastest(candidates)) ?? (await this.#measureFastest(fallbacks())) ?? first;
    onChosen(buildUploadUrl(fastest, account.appId));
    await files.writeAtomic(this.#cache, JSON.stringify(candidates)).catch(() => {});
  }

  /** Null when none can be reached. */
  async #measureFastest(domains: readonly string[]): Promise<string | null> {
    const latencies = await Promise.all(domains.map((domain) => this.#probeDomain(domain)));
    const least = Math.min(...latencies);
    return Number.isFinite(least) ? domains[latencies.indexOf(least)]! : null;
  }

  /** How long a whole answer takes; infinity when there is none. */
  async #probeDomain(domain: string): Promise<number> {
    const { http, clock } = this.#options;
    const start = clock.elapsed();
    try {
      const { status } = await fetchWithin(http, clock, domain, { timeoutMs: PROBE_LIMIT_MS });
      if (status === 200) return clock.elapsed() - start;
    } catch {
      // A server that can't be reached counts like one that answers with an error.
    }
    return Number.POSITIVE_INFINITY;
  }
}

/** The fallback servers of a day. Their names follow from the date and a salt: whoever knows that can set them up. */
export function fallbackDomains({ salt, label, domain }: FallbackDomains, now: number): readonly string[] {
  const day = formatIsoDate(now, "date");
  return Array.from({ length: FALLBACKS }, (_, i) => {
    return `https://${label}.${md5Hex(`${day}${salt}${i}`).slice(8, 18)}.${domain}`;
  });
}

/** Where events go on a server, which may be named with a path of its own or by its bare name. */
export function buildUploadUrl(domain: string, appId: string): string {
  const uri = parseUri(domain);
  const scheme = uri?.scheme || "https";
  const port = uri?.port && uri.port !== (defaultPortOf(scheme) ?? 80) ? `:${uri.port}` : "";
  const place = uri?.host ? `${uri.host}${port}${uri.path.replace(/\/$/, "")}` : domain;
  return `${scheme}://${place}/api/eventTracking/batchReport.json?appId=${encodeUriComponent(appId)}`;
}
