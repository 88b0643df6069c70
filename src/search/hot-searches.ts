import { JsonFileStore, readJsonFile } from "../data/json-file-store.ts";
import { formatIsoDate, parseIsoDate } from "../formats/dates.ts";
import { listOf, membersOf, parseTypedJson } from "../formats/json.ts";
import { parseUri, queryParametersOf, withQuery } from "../formats/uri.ts";
import { decodeUtf8 } from "../formats/utf8.ts";
import { fetchWithin } from "../platform/fetch-text.ts";
import type { Files } from "../platform/files.ts";
import type { HttpClient } from "../platform/http.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";

/** One of the things that many people look for just now. */
export interface HotSearchItem {
  /** What is shown. */
  readonly title: string;
  /** What a tap searches for. */
  readonly query: string;
  /** A word of the source, such as "new". */
  readonly tag: string | null;
}

/** How many searches of a list are asked for and kept. */
const MAX_HOT_SEARCHES = 10;
const LONGEST_TITLE = 40;
const TIMEOUT_MS = 5_000;
const USUAL_SECONDS = 300;
const SHORTEST_SECONDS = 60;
const LONGEST_SECONDS = 3_600;
const OLDEST_STORED_MS = 3 * 24 * 60 * 60_000;

export interface HotSearchOptions {
  readonly http: Pick<HttpClient, "send">;
  readonly clock: Clock;
  readonly files: Files;
  readonly lifecycle: AppLifecycle;
}

interface Known {
  readonly items: readonly HotSearchItem[];
  /** Before this time the source isn't asked again. */
  readonly freshUntil: number;
}

/**
 * What many people search, for each search engine and language.
 *
 * A list is fetched again once its lifetime is over. Until the source answers, and when it doesn't, the old list
 * stays in use. A file keeps the lists for the next start.
 */
export class HotSearchService {
  readonly #url: string;
  readonly #options: HotSearchOptions;
  /** The lists by engine and language, see `keyOf`. The file has them by the same keys. */
  readonly #known = new Map<string, Known>();
  readonly #requests = new Map<string, Promise<readonly HotSearchItem[]>>();
  #stored: Readonly<Record<string, unknown>> = {};
  #store: JsonFileStore | null = null;
  #reading: Promise<void> = Promise.resolve();

  constructor(url: string, options: HotSearchOptions) {
    this.#url = url;
    this.#options = options;
  }

  /** Keeps the lists in a file from now on, and takes over what it holds. Only the first call counts. */
  attachDiskCache(path: string): void {
    if (this.#store) return;
    this.#store = new JsonFileStore(path, this.#options);
    this.#reading = this.#read(path);
  }

  /** The current list. It never fails: the last one, or none, is better than an error. */
  hotList(engineId: string, locale: string): Promise<readonly HotSearchItem[]> {
    const key = keyOf(engineId, locale);
    const known = this.#known.get(key);
    if (known && this.#options.clock.now() < known.freshUntil) return Promise.resolve(known.items);
    const running = this.#requests.get(key);
    if (running) return running;
    const request = this.#fetch(key, engineId, locale).finally(() => this.#requests.delete(key));
    this.#requests.set(key, request);
    return request;
  }

  /** The list in memory, however old; null when there is none. */
  peek(engineId: string, locale: string): readonly HotSearchItem[] | null {
    return this.#known.get(keyOf(engineId, locale))?.items ?? null;
  }

  /** Like `peek`, but waits until the lists of the last run have been read from the file. */
  async peekAfterDiskLoad(engineId: string, locale: string): Promise<readonly HotSearchItem[] | null> {
    await this.#reading;
    return this.peek(engineId, locale);
  }

  async #fetch(key: string, engineId: string, locale: string): Promise<readonly HotSearchItem[]> {
    const { http, clock } = this.#options;
    try {
      const { status, body } = await fetchWithin(http, clock, this.#addressFor(engineId, locale), {
        timeoutMs: TIMEOUT_MS,
      });
      const reply = status === 200 ? membersOf(parseTypedJson(decodeUtf8(body) ?? "")) : null;
      if (reply && Array.isArray(reply.items)) {
        const items = listOf(reply.items, readItem).slice(0, MAX_HOT_SEARCHES);
        this.#keep(key, items, lifetimeOf(reply.ttl_seconds));
      }
    } catch (error) {
      debugPrint(`hot search: ${errorText(error)}`);
    }
    return this.#known.get(key)?.items ?? [];
  }

  #addressFor(engineId: string, locale: string): string {
    const address = parseUri(this.#url)!;
    const asked = { engine: engineId, locale, limit: String(MAX_HOT_SEARCHES) };
    return withQuery(address, [...new Map([...queryParametersOf(address), ...Object.entries(asked)])]).text;
  }

  #keep(key: string, items: readonly HotSearchItem[], lifetimeMs: number): void {
    const now = this.#options.clock.now();
    this.#known.set(key, { items, freshUntil: now + lifetimeMs });
    if (!this.#store || items.length === 0) return;
    this.#stored = { ...this.#stored, [key]: { saved_at: formatIsoDate(now, "local"), items } };
    this.#store.schedule(() => this.#stored);
  }

  async #read(path: string): Promise<void> {
    try {
      this.#stored = { ...membersOf(await readJsonFile(this.#options.files, path)), ...this.#stored };
      for (const [key, value] of Object.entries(this.#stored)) {
        const entry = membersOf(value);
        if (!entry || this.#known.has(key)) continue;
        const savedAt = parseIsoDate(String(entry.saved_at)) ?? Number.NEGATIVE_INFINITY;
        const items = listOf(entry.items, readStoredItem);
        const isUsable = this.#options.clock.now() - savedAt <= OLDEST_STORED_MS && items.length > 0;
        if (isUsable) this.#known.set(key, { items, freshUntil: 0 });
      }
    } catch (error) {
      debugPrint(`hot search disk: ${errorText(error)}`);
    }
  }
}

function keyOf(engineId: string, locale: string): string {
  return `${engineId}|${locale}`;
}

function readItem(json: unknown): HotSearchItem | null {
  const { title, query, tag } = membersOf(json) ?? {};
  if (typeof title !== "string" || title === "") return null;
  const letters = [...title.substring(0, 2 * LONGEST_TITLE + 2)];
  return {
    title: letters.length > LONGEST_TITLE ? `${letters.slice(0, LONGEST_TITLE).join("")}…` : title,
    query: typeof query === "string" && query.trim() !== "" ? query : title,
    tag: typeof tag === "string" ? tag : null,
  };
}

function readStoredItem(json: unknown): HotSearchItem | null {
  const { title, query, tag } = membersOf(json) ?? {};
  if (typeof title !== "string" || typeof query !== "string") return null;
  return { title, query, tag: typeof tag === "string" ? tag : null };
}

function lifetimeOf(seconds: unknown): number {
  const wanted = typeof seconds === "bigint" ? Number(seconds) : USUAL_SECONDS;
  return 1000 * Math.min(Math.max(wanted, SHORTEST_SECONDS), LONGEST_SECONDS);
}
