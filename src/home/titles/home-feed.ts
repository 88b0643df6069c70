import type { ChannelFeedController } from "../../feed/channel-feed-controller.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedChannel } from "../../feed/feed-channel.ts";
import type { FeedItem } from "../../feed/feed-item.ts";
import { filterConfiguredChannels, leadChannelOf } from "../../feed/home-channels.ts";
import { ChangeNotifier } from "../../toolkit/change-notifier.ts";
import type { Clock } from "../../toolkit/clock.ts";
import { joinBelow } from "./feed-rows.ts";

/** How many titles are shown large, over all others. */
const FEATURED_TITLES = 4;

/** The feed of one tab's home page: its channels, and where the person is in them. */
export class HomeFeed extends ChangeNotifier {
  readonly controller: ChannelFeedController;
  /** How far the page was scrolled when it was last seen. What stands above the feed may have grown since then. */
  offset = 0;
  /** Whether the offset counts from the beginning of the feed, and not from that of the page. */
  isWithin = false;
  /** The height of channels and titles together, in pixels. */
  height = 0;
  /** The titles that somebody was reading when fresh ones came: they stay above those. */
  #kept: readonly FeedItem[] = [];
  #last: { readonly channel: string | undefined; readonly cached: boolean; readonly source: readonly FeedItem[] };
  #items: readonly FeedItem[] = [];
  readonly #featuredAmong: readonly string[] | null;
  #featured: readonly FeedItem[] = [];
  #featuredChannel: string | null = null;
  /** The leading channel whose first titles were looked at, or are on their way. */
  #lookedAt: FeedChannel | null = null;

  /** See `HomeFeeds.open`. */
  constructor(controller: ChannelFeedController, featuredAmong: readonly string[] | null) {
    super();
    this.controller = controller;
    this.#featuredAmong = featuredAmong;
    this.#last = { channel: undefined, cached: false, source: [] };
    this.onDispose(() => controller.dispose());
    this.onDispose(controller.subscribe(() => this.#follow()));
    if (controller.channels.length > 0) this.#follow();
  }

  /** What to show. The same array until something has changed. */
  get items(): readonly FeedItem[] {
    return this.#items;
  }

  /** The first titles of the leading channel, whichever is shown. They aren't among its `items`. */
  get featured(): readonly FeedItem[] {
    return this.#featured;
  }

  /** Whether the featured titles are still on their way. */
  get awaitsFeatured(): boolean {
    const { channels, failed, emptyOrFailed } = this.controller;
    const mayCome = channels.length === 0 ? this.#featuredAmong !== null : this.#lead !== null;
    return mayCome && this.#featuredChannel === null && !failed && !emptyOrFailed;
  }

  /** What the search box suggests to people who look for something to watch. */
  get trending(): readonly FeedItem[] {
    return [...this.#featured, ...this.#items.filter(({ adult }) => !adult)].slice(0, 10);
  }

  /** Tells that one of the featured titles was seen or opened, whichever channel is shown below them. */
  reportFeatured(event: "shown" | "opened", item: FeedItem): void {
    const { controller } = this;
    const place = [item, this.#featured.indexOf(item), this.#featuredChannel ?? ""] as const;
    if (event === "shown") controller.reportShown(...place);
    else controller.reportOpened(...place);
  }

  #follow(): void {
    const { currentChannel, showingCached, items, firstLoadDone } = this.controller;
    const last = this.#last;
    this.#last = { channel: currentChannel?.id, cached: showingCached, source: items };
    if (last.channel !== currentChannel?.id || items.length === 0) this.#kept = [];
    // Fresh titles take the place of stored ones only while nobody has begun to read.
    else if (last.cached && !showingCached && this.#isRead) this.#kept = this.#items;
    const lead = this.#lead;
    if (lead && lead !== currentChannel) void this.#featureFromAfar(lead);
    if (items !== last.source) {
      const seen = currentChannel?.adult ? items : items.filter(({ adult }) => !adult);
      const isLead = lead !== null && lead === currentChannel;
      if (isLead && firstLoadDone) this.#feature(lead, seen);
      const others = isLead ? seen.filter((item) => !this.#featured.some(({ id }) => id === item.id)) : seen;
      this.#items = this.#kept.length > 0 ? joinBelow(this.#kept, others) : others;
    }
    this.notify();
  }

  /** Whether somebody has begun to read. */
  get #isRead(): boolean {
    return this.isWithin || this.offset > 0;
  }

  /** The channel whose first titles stand apart; null where none do. */
  get #lead(): FeedChannel | null {
    const among = this.#featuredAmong;
    return among && leadChannelOf(filterConfiguredChannels(this.controller.channels, among));
  }

  /** Features titles of a channel that isn't shown. Mostly they have come along with the list of channels. */
  async #featureFromAfar(lead: FeedChannel): Promise<void> {
    if (lead === this.#lookedAt) return;
    this.#lookedAt = lead;
    const titles = lead.firstPage?.items ?? (await this.controller.firstTitlesOf(lead));
    if (lead !== this.#lookedAt || this.disposed) return;
    this.#feature(lead, titles);
    this.notify();
  }

  /** Chooses the featured titles. While somebody reads below them they change only if their place was still empty. */
  #feature(lead: FeedChannel, titles: readonly FeedItem[]): void {
    const mayChange = this.awaitsFeatured || !this.#isRead;
    this.#lookedAt = lead;
    this.#featuredChannel = lead.id;
    const found = titles
      .filter(({ banner, kind, adult }) => banner.length > 0 && !adult && ["movie", "series", "anime"].includes(kind))
      .slice(0, FEATURED_TITLES);
    // Too few titles: hardly any would be left for the list below.
    if (found.length === 0 || titles.length < 2 * FEATURED_TITLES) return;
    const isSame = found.length === this.#featured.length && found.every(({ id }, i) => id === this.#featured[i]!.id);
    if (!isSame && mayChange) this.#featured = found;
  }
}

/** How many tabs find their feed as they have left it. */
const MAX_KEPT = 4;
/** Whoever comes back later than that wants to see what is new. */
const LONGEST_AWAY_MS = 30 * 60 * 1000;

interface KeptFeed {
  readonly feed: HomeFeed;
  readonly language: string;
  /** Null while it is on the screen. */
  leftAt: number | null;
}

/** Keeps the feeds of the last tabs: going back from something that one has read leads to where one was. */
export class HomeFeeds {
  readonly feed: Feed;
  readonly #clock: Clock;
  /** By the tab. The one that was used last is the last one. */
  readonly #kept = new Map<object, KeptFeed>();
  #isReturning = false;

  constructor(feed: Feed, clock: Clock) {
    this.feed = feed;
    this.#clock = clock;
  }

  /** The next tab that shows the home page belongs to somebody who comes back to it, not to a fresh start. */
  expectReturn(): void {
    this.#isReturning = true;
  }

  /**
   * With `featuredAmong`, the first titles of the leading channel stand apart from the others: it has the ids of the
   * channels that the page's configuration names.
   */
  open(tab: object, language: string, featuredAmong: readonly string[] | null = null): HomeFeed {
    const last = this.#isReturning ? [...this.#kept.keys()].at(-1) : null;
    this.#isReturning = false;
    const known = this.#take(last ?? tab);
    const feed =
      known?.language === language && this.#isFresh(known)
        ? known.feed
        : new HomeFeed(this.feed.openChannels(language), featuredAmong);
    if (known && known.feed !== feed) known.feed.dispose();
    this.#take(tab)?.feed.dispose();
    this.#kept.set(tab, { feed, language, leftAt: null });
    for (const [other, { leftAt }] of this.#kept) {
      if (this.#kept.size <= MAX_KEPT) break;
      if (leftAt !== null) this.#take(other)?.feed.dispose();
    }
    return feed;
  }

  leave(tab: object): void {
    const entry = this.#kept.get(tab);
    if (entry) entry.leftAt = this.#clock.now();
  }

  #isFresh({ leftAt }: KeptFeed): boolean {
    return leftAt === null || this.#clock.now() - leftAt < LONGEST_AWAY_MS;
  }

  #take(tab: object): KeptFeed | null {
    const entry = this.#kept.get(tab) ?? null;
    this.#kept.delete(tab);
    return entry;
  }
}
