import { appForeground } from "../base/app-foreground.ts";
import { emitBrandEvent } from "../reporting/brand-events.ts";
import type { EngineHost } from "../tabs/engine-host.ts";
import { ChangeNotifier, type ValueListenable } from "../toolkit/change-notifier.ts";
import { type Clock, type Timer, within } from "../toolkit/clock.ts";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import type { BrandFeedSnapshot } from "./brand-feed-snapshot.ts";
import { type FeedCache, loadStartupFeed } from "./feed-cache.ts";
import type { FeedCacheEntry } from "./feed-cache-entry.ts";
import type { FeedChannel } from "./feed-channel.ts";
import type { FeedClient } from "./feed-client.ts";
import { FeedException } from "./feed-exception.ts";
import type { FeedItem } from "./feed-item.ts";
import type { FeedPage } from "./feed-page.ts";

const RETRY_DELAYS_MS = [2_000, 5_000, 10_000];
const TIMEOUT_MS = 15_000;
const MAX_FEED_PAGES = 100;
/** The page as the reports name it. */
const REPORTED_PAGE = "new_tab";

export interface ChannelFeedOptions {
  readonly client: FeedClient;
  readonly language: string;
  readonly snapshot: BrandFeedSnapshot | null;
  readonly cache: FeedCache | null;
  readonly clock: Clock;
  /** Whether the person may see what is for adults. */
  readonly adultAllowed: ValueListenable<boolean>;
  readonly network: Pick<EngineHost, "onlineNotifier" | "networkSwitches">;
  readonly preferredChannel?: string | null;
}

/**
 * The titles of one channel at a time, page after page.
 *
 * It begins with what the last run or the brand has left, and replaces that when the service has answered. Answers
 * to questions that are no longer asked are dropped.
 */
export class ChannelFeedController extends ChangeNotifier {
  readonly #options: ChannelFeedOptions;
  #client: FeedClient;
  #language: string;
  #preferredChannel: string | null;
  #channels: readonly FeedChannel[] = [];
  #selectedIndex = 0;
  #items: readonly FeedItem[] = [];
  #itemIds = new Set<string>();
  /** The first pages that were shown in this language: going back to a channel shows its titles at once. */
  readonly #firstPages = new Map<string, FeedPage>();
  readonly #usedFirstPages = new Set<string>();
  readonly #reportedImpressions = new Set<string>();
  #nextCursor: string | null = null;
  #pagesLoaded = 0;
  #hasMore = false;
  #isComplete = false;
  #stopped = false;
  #loadingMore = false;
  #emptyOrFailed = false;
  #failed = false;
  #firstLoadDone = false;
  #showingCached = false;
  #started = false;
  #sourceGeneration = 0;
  #requestGeneration = 0;
  #retryAttempts = 0;
  #retryTimer: Timer | null = null;

  constructor(options: ChannelFeedOptions) {
    super();
    this.#options = options;
    this.#client = options.client;
    this.#language = options.language;
    this.#preferredChannel = options.preferredChannel ?? null;
    this.onDispose(() => this.#retryTimer?.cancel());
    this.onDispose(options.adultAllowed.subscribe(() => this.#leaveForbiddenChannel()));
    const { onlineNotifier, networkSwitches } = options.network;
    // After a failure the person may be looking at old titles: tried again as soon as there is hope.
    const tryAgain = () => {
      if (this.#failed && onlineNotifier.value && appForeground.value) void this.retry();
    };
    this.onDispose(onlineNotifier.subscribe(tryAgain));
    this.onDispose(networkSwitches.listen(tryAgain));
    this.onDispose(appForeground.subscribe(tryAgain));
    const known = options.cache?.peek(options.language);
    if (known) this.#beginWith(known);
  }

  /** The same array until something has changed, as `items` is. */
  get channels(): readonly FeedChannel[] {
    return this.#channels;
  }
  get selectedIndex(): number {
    return this.#selectedIndex;
  }
  get currentChannel(): FeedChannel | null {
    return this.#channels[this.#selectedIndex] ?? null;
  }
  get items(): readonly FeedItem[] {
    return this.#items;
  }
  /** Whether another page can be asked for. */
  get hasMore(): boolean {
    return this.#hasMore && this.#pagesLoaded < MAX_FEED_PAGES;
  }
  /** Whether nothing follows the last title. While the first page is asked for again, the old one counts. */
  get isComplete(): boolean {
    return this.#isComplete || this.#failed || this.#pagesLoaded >= MAX_FEED_PAGES;
  }
  /** A later page has failed: the next one is asked for only when the person wants it. */
  get stopped(): boolean {
    return this.#stopped;
  }
  get loadingMore(): boolean {
    return this.#loadingMore;
  }
  /** Whether there is nothing to show, and nothing more to wait for. */
  get emptyOrFailed(): boolean {
    return this.#emptyOrFailed;
  }
  /** Whether the last load has failed. */
  get failed(): boolean {
    return this.#failed;
  }
  /** Whether the channel has shown its first titles, or has failed to. */
  get firstLoadDone(): boolean {
    return this.#firstLoadDone;
  }
  /** Whether the titles are those of an earlier time. */
  get showingCached(): boolean {
    return this.#showingCached;
  }

  /** Begins to load; later calls do nothing. */
  start(): void {
    if (this.#started) return;
    this.#started = true;
    this.#loadAll();
  }

  /** Begins anew with another service or language. */
  setSource(language: string, client: FeedClient): void {
    if (client === this.#client && language === this.#language) return;
    this.#client = client;
    this.#language = language;
    this.#channels = [];
    this.#selectedIndex = 0;
    this.#firstPages.clear();
    this.#showPage(null);
    this.#emptyOrFailed = this.#failed = this.#firstLoadDone = false;
    this.#sourceGeneration++;
    this.#requestGeneration++;
    this.#resetRetries();
    this.notify();
    if (this.#started) this.#loadAll();
  }

  selectChannel(index: number): void {
    const channel = this.#channels[index];
    if (!channel || index === this.#selectedIndex) return;
    this.#resetRetries();
    this.#selectedIndex = index;
    this.#preferredChannel = channel.id;
    this.#emptyOrFailed = this.#failed = false;
    // The old channel's titles must not stand under the new one's name.
    this.#showPage(this.#firstPages.get(channel.id) ?? null);
    this.notify();
    void this.reloadItems();
  }

  /** Selects a channel, as soon as it is there. */
  selectChannelById(id: string): void {
    this.#preferredChannel = id;
    this.selectChannel(this.#channels.findIndex((channel) => channel.id === id));
  }

  /** The first titles of a channel, which needn't be the selected one; none when they can't be loaded. */
  async firstTitlesOf({ id, firstPage }: FeedChannel): Promise<readonly FeedItem[]> {
    try {
      return (firstPage ?? (await this.#limited(this.#client.channelPage(id, null, this.#language)))).items;
    } catch (error) {
      debugPrint(`feed items: ${errorText(error)}`);
      return [];
    }
  }

  /** Loads the list of channels, then the titles of the selected one. */
  async loadChannels(): Promise<void> {
    const generation = ++this.#requestGeneration;
    this.#loadingMore = false;
    try {
      const [adult, channels] = await Promise.all([
        this.#limited(this.#client.adultChannels(this.#language)).catch(() => []),
        this.#limited(this.#client.channels(this.#language)),
      ]);
      if (this.#isStale(generation)) return;
      this.#takeChannels(channels, adult);
    } catch (error) {
      debugPrint(`feed channels: ${errorText(error)}`);
      if (this.#isStale(generation)) return;
      this.#failed = true;
      this.#emptyOrFailed = !this.#showingCached;
      this.#retryLater(() => this.loadChannels());
      this.notify();
      return;
    }
    if (this.#channels.length > 0) await this.reloadItems();
  }

  /** Loads the selected channel from its beginning. */
  async reloadItems(): Promise<void> {
    this.#requestGeneration++;
    if (!this.#showingCached) this.#showPage(null);
    this.#nextCursor = null;
    this.#pagesLoaded = 0;
    this.#hasMore = true;
    this.#stopped = this.#loadingMore = false;
    this.notify();
    await this.#loadPage(true);
  }

  /** Loads the next page, unless one is on its way or the last one has failed. */
  async loadMore(): Promise<void> {
    await this.#loadPage(false);
  }

  /** Tries a page again that has failed. */
  async retryMore(): Promise<void> {
    this.#stopped = false;
    await this.loadMore();
  }

  /** Called when a person wants another try after a failure. If it fails as well, the automatic ones begin anew. */
  async retry(): Promise<void> {
    this.#resetRetries();
    this.#emptyOrFailed = this.#failed = false;
    this.notify();
    await this.loadChannels();
  }

  /** Each title counts once in each channel. */
  reportShown(item: FeedItem, position: number, channel = this.currentChannel?.id ?? ""): void {
    const key = `${channel}/${item.id}`;
    if (this.#reportedImpressions.has(key)) return;
    this.#reportedImpressions.add(key);
    this.#client.report({ event: "shown", channel, id: item.id });
    emitBrandEvent(() => ({ type: "feedImpression", ...eventOf(item, position, channel) }));
  }

  reportOpened(item: FeedItem, position: number, channel = this.currentChannel?.id ?? ""): void {
    this.#client.report({ event: "clicked", channel, id: item.id });
    emitBrandEvent(() => ({ type: "feedClick", ...eventOf(item, position, channel) }));
  }

  override notify(): void {
    if (!this.disposed) super.notify();
  }

  #loadAll(): void {
    if (this.#channels.length === 0) logFailure(this.#restoreFromStartupEntry(), "feed cache: ");
    void this.loadChannels();
  }

  async #restoreFromStartupEntry(): Promise<void> {
    const generation = this.#sourceGeneration;
    const { snapshot, cache } = this.#options;
    const entry = await loadStartupFeed(this.#language, snapshot, cache);
    if (!entry || this.disposed || generation !== this.#sourceGeneration || this.#channels.length > 0) return;
    this.#beginWith(entry);
    this.notify();
  }

  #beginWith({ channels, channelId, page }: FeedCacheEntry): void {
    this.#channels = channels;
    this.#selectedIndex = this.#indexOf(this.#preferredChannel ?? channelId);
    this.#firstPages.set(channelId, page);
    if (this.currentChannel?.id === channelId) this.#showPage(page);
  }

  #takeChannels(channels: readonly FeedChannel[], adult: readonly FeedChannel[]): void {
    const known = new Set(channels.map(({ id }) => id));
    const wanted = this.#preferredChannel ?? this.currentChannel?.id;
    this.#channels = channels.length === 0 ? [] : [...channels, ...adult.filter(({ id }) => !known.has(id))];
    const shown = this.#items.length > 0 ? this.currentChannel?.id : null;
    this.#selectedIndex = this.#indexOf(wanted ?? null);
    this.#usedFirstPages.clear();
    this.#failed = false;
    this.#emptyOrFailed = this.#channels.length === 0;
    if (this.#emptyOrFailed || (shown && shown !== this.currentChannel?.id)) this.#showPage(null);
    this.notify();
  }

  /** Where a channel stands. The first one takes the place of one that isn't offered, or that may not be seen. */
  #indexOf(id: string | null): number {
    const index = this.#channels.findIndex((channel) => channel.id === id);
    if (index >= 0 && this.#mayShow(this.#channels[index]!)) return index;
    return Math.max(
      this.#channels.findIndex((channel) => this.#mayShow(channel)),
      0,
    );
  }

  #mayShow(channel: FeedChannel): boolean {
    return !channel.adult || this.#options.adultAllowed.value;
  }

  #leaveForbiddenChannel(): void {
    const { currentChannel } = this;
    if (!currentChannel || this.#mayShow(currentChannel)) return;
    this.#firstPages.delete(currentChannel.id);
    this.selectChannel(this.#indexOf(null));
  }

  /** Shows titles that are known from before, or none. */
  #showPage(page: FeedPage | null): void {
    this.#items = page?.items ?? [];
    this.#itemIds = new Set(this.#items.map(({ id }) => id));
    this.#showingCached = page !== null;
    this.#nextCursor = page?.nextCursor ?? null;
    this.#hasMore = this.#nextCursor !== null;
    this.#isComplete = page?.nextCursor === null;
    this.#pagesLoaded = page ? 1 : 0;
    if (page) this.#emptyOrFailed = this.#failed = false;
    this.#firstLoadDone = page !== null;
  }

  async #loadPage(first: boolean): Promise<void> {
    const channel = this.currentChannel;
    if (this.#loadingMore || this.#stopped || !this.hasMore || !channel || !this.#mayShow(channel)) return;
    const generation = this.#requestGeneration;
    this.#loadingMore = true;
    this.notify();
    try {
      const page = await this.#nextPageOf(channel);
      if (this.#isStale(generation)) return;
      this.#takePage(channel, page, first);
    } catch (error) {
      debugPrint(`feed items: ${errorText(error)}`);
      if (this.#isStale(generation)) return;
      if (first) this.#onFirstPageFailed();
      else this.#stopped = true;
    }
    this.#loadingMore = false;
    this.notify();
  }

  async #nextPageOf(channel: FeedChannel): Promise<FeedPage> {
    if (this.#nextCursor === null && channel.firstPage && !this.#usedFirstPages.has(channel.id)) {
      this.#usedFirstPages.add(channel.id);
      return channel.firstPage;
    }
    return this.#limited(this.#client.channelPage(channel.id, this.#nextCursor, this.#language));
  }

  #takePage(channel: FeedChannel, page: FeedPage, first: boolean): void {
    if (first) {
      this.#items = [];
      this.#itemIds.clear();
      this.#showingCached = false;
      this.#firstPages.set(channel.id, page);
      // Not stored for adults: a new tab would begin with these titles unasked.
      if (!channel.adult) void this.#options.cache?.save(this.#language, this.#channels, channel.id, page);
    }
    const isNew = ({ id }: FeedItem) => !this.#itemIds.has(id) && this.#itemIds.add(id);
    this.#items = [...this.#items, ...page.items.filter(isNew)];
    this.#nextCursor = page.nextCursor;
    this.#hasMore = page.nextCursor !== null;
    this.#isComplete = !this.#hasMore;
    this.#pagesLoaded++;
    if (!first) return;
    this.#emptyOrFailed = this.#items.length === 0 && this.#channels.length === 1;
    this.#failed = false;
    this.#firstLoadDone = true;
    this.#retryAttempts = 0;
  }

  #onFirstPageFailed(): void {
    this.#hasMore = false;
    this.#failed = true;
    this.#emptyOrFailed = !this.#showingCached;
    this.#firstLoadDone = true;
    this.#retryLater(() => this.reloadItems());
  }

  #retryLater(action: () => Promise<void>): void {
    // Once all retries are used up, a load that a person starts later has as many again.
    if (!this.#scheduleRetry(action)) this.#retryAttempts = 0;
  }

  /** False when it has been tried often enough. */
  #scheduleRetry(action: () => Promise<void>): boolean {
    const delay = RETRY_DELAYS_MS[this.#retryAttempts];
    if (delay === undefined) return false;
    this.#retryAttempts++;
    this.#retryTimer?.cancel();
    this.#retryTimer = this.#options.clock.after(delay, () => void action());
    return true;
  }

  #resetRetries(): void {
    this.#retryAttempts = 0;
    this.#retryTimer?.cancel();
  }

  #isStale(generation: number): boolean {
    return this.disposed || generation !== this.#requestGeneration;
  }

  #limited<T>(request: Promise<T>): Promise<T> {
    return within(this.#options.clock, TIMEOUT_MS, request, () => {
      throw new FeedException("timeout");
    });
  }
}

function eventOf({ id, kind, title }: FeedItem, position: number, channel: string) {
  return { page: REPORTED_PAGE, contentId: id, contentType: kind, title, position, extra: { channel } };
}
