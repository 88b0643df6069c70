import { JsonFileStore } from "../data/json-file-store.ts";
import type { NetWorker } from "../data/net-worker.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { membersOf, parseTypedJson } from "../formats/json.ts";
import type { Files } from "../platform/files.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import type { BrandFeedSnapshot } from "./brand-feed-snapshot.ts";
import { type FeedCacheEntry, parseFeedCacheEntry } from "./feed-cache-entry.ts";
import type { FeedChannel } from "./feed-channel.ts";
import { FeedImageLoader } from "./feed-image-loader.ts";
import type { FeedPage } from "./feed-page.ts";

const LONGEST_AGE_MS = 7 * 24 * 60 * 60 * 1000;

export interface FeedCacheOptions {
  readonly files: Files;
  readonly netWorker: NetWorker;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
}

/** The last first page of the feed in each language, in one file, and the pictures of the feed beside it. */
export class FeedCache {
  readonly images: FeedImageLoader;
  readonly #path: string;
  readonly #options: FeedCacheOptions;
  readonly #store: JsonFileStore;
  #document: Promise<Map<string, unknown>> | null = null;
  /** The document once it has been read. */
  #entries: Map<string, unknown> | null = null;
  /** The entry that was parsed last, so that new tabs needn't parse it again. */
  #last: { readonly json: unknown; readonly entry: FeedCacheEntry | null } | null = null;
  #saves: Promise<void> = Promise.resolve();

  constructor(path: string, options: FeedCacheOptions) {
    this.#path = path;
    this.#options = options;
    this.#store = new JsonFileStore(path, {
      ...options,
      onError: (error) => debugPrint(`feed cache: ${errorText(error)}`),
    });
    this.images = new FeedImageLoader(options.netWorker, `${path}.images`);
  }

  /** The entries by language, read from the file when they are first needed. */
  get document(): Promise<Map<string, unknown>> {
    this.#document ??= this.#read();
    return this.#document;
  }

  async read(language: string): Promise<FeedCacheEntry | null> {
    await this.document;
    return this.peek(language);
  }

  /** The entry in memory; null as well while the file is being read. */
  peek(language: string): FeedCacheEntry | null {
    const json = this.#entries?.get(language);
    if (!this.#last || this.#last.json !== json) this.#last = { json, entry: parseFeedCacheEntry(json) };
    const { entry } = this.#last;
    return entry && this.#options.clock.now() - entry.savedAt <= LONGEST_AGE_MS ? entry : null;
  }

  /** Settles when the entry is part of the document; the file follows a little later. */
  save(language: string, channels: readonly FeedChannel[], channelId: string, page: FeedPage): Promise<void> {
    this.#saves = this.#saves.then(async () => {
      const document = await this.document;
      const savedAt = this.#options.clock.now();
      const json = {
        saved_at: formatIsoDate(savedAt, "local"),
        channels: channels.map((channel) => channel.toJson()),
        channel: channelId,
        items: page.items.map((item) => item.toJson()),
        next_cursor: page.nextCursor,
      };
      document.set(language, json);
      const isShown = channels.length > 0 && page.items.length > 0;
      this.#last = { json, entry: isShown ? { savedAt, channels, channelId, page } : null };
      this.#store.schedule(() => document);
    });
    return this.#saves;
  }

  /** Writes what isn't in the files yet. */
  async flush(): Promise<void> {
    await this.#saves;
    await this.#store.flush();
    await this.#options.netWorker.flush();
  }

  async #read(): Promise<Map<string, unknown>> {
    this.#entries = await this.#readFile();
    return this.#entries;
  }

  async #readFile(): Promise<Map<string, unknown>> {
    try {
      const text = await this.#options.files.readText(this.#path);
      return new Map(Object.entries(membersOf(parseTypedJson(text ?? "{}")) ?? {}));
    } catch {
      return new Map();
    }
  }
}

/** What the feed begins with: its last first page, or what ships with the brand. */
export async function loadStartupFeed(
  language: string,
  snapshot: BrandFeedSnapshot | null,
  cache: FeedCache | null,
): Promise<FeedCacheEntry | null> {
  return (await cache?.read(language)) ?? (await snapshot?.entryFor(language)) ?? null;
}
