import type { ChannelFeedController } from "../feed/channel-feed-controller.ts";
import type { Feed } from "../feed/feed.ts";
import type { FeedItem } from "../feed/feed-item.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { Clock } from "../toolkit/clock.ts";
import { joinBelow } from "./feed-rows.ts";

/** The feed of one tab's home page: its channels, and where the person is in them. */
export class HomeFeed extends ChangeNotifier {
  readonly controller: ChannelFeedController;
  /** How far the page was scrolled when it was last seen. */
  scrollTop = 0;
  /** What stays in its place above the fresh titles. */
  #kept: readonly FeedItem[] = [];
  #last: { readonly channel: string | undefined; readonly cached: boolean; readonly source: readonly FeedItem[] };
  #items: readonly FeedItem[] = [];

  constructor(controller: ChannelFeedController) {
    super();
    this.controller = controller;
    this.#last = { channel: undefined, cached: false, source: [] };
    this.onDispose(() => controller.dispose());
    this.onDispose(controller.subscribe(() => this.#follow()));
  }

  /** What to show. The same array until something has changed. */
  get items(): readonly FeedItem[] {
    return this.#items;
  }

  #follow(): void {
    const { currentChannel, showingCached, items } = this.controller;
    const last = this.#last;
    this.#last = { channel: currentChannel?.id, cached: showingCached, source: items };
    if (last.channel !== currentChannel?.id || items.length === 0) this.#kept = [];
    // Fresh titles take the place of stored ones only while nobody has begun to read.
    else if (last.cached && !showingCached && this.scrollTop > 0) this.#kept = this.#items;
    if (items !== last.source) {
      const seen = currentChannel?.adult ? items : items.filter(({ adult }) => !adult);
      this.#items = this.#kept.length > 0 ? joinBelow(this.#kept, seen) : seen;
    }
    this.notify();
  }
}

/** So many tabs find their feed as they have left it. */
const MAX_KEPT = 4;
/** Whoever comes back later than that wants to see what is new. */
const LONGEST_AWAY_MS = 30 * 60 * 1000;

/** Keeps the feeds of the last tabs: going back from something that one has read leads to where one was. */
export class HomeFeeds {
  readonly feed: Feed;
  readonly #clock: Clock;
  /** By the tab. The one that was used last is the last one. */
  readonly #kept = new Map<object, { readonly feed: HomeFeed; readonly language: string; leftAt: number | null }>();

  constructor(feed: Feed, clock: Clock) {
    this.feed = feed;
    this.#clock = clock;
  }

  open(tab: object, language: string): HomeFeed {
    const known = this.#kept.get(tab);
    const isFresh = known && (known.leftAt === null || this.#clock.now() - known.leftAt < LONGEST_AWAY_MS);
    const entry =
      isFresh && known.language === language
        ? known
        : { feed: new HomeFeed(this.feed.openChannels(language)), language, leftAt: null };
    if (known && known !== entry) known.feed.dispose();
    entry.leftAt = null;
    this.#kept.delete(tab);
    this.#kept.set(tab, entry);
    for (const [other, { feed, leftAt }] of this.#kept) {
      if (this.#kept.size <= MAX_KEPT) break;
      if (leftAt === null) continue;
      this.#kept.delete(other);
      feed.dispose();
    }
    return entry.feed;
  }

  leave(tab: object): void {
    const entry = this.#kept.get(tab);
    if (entry) entry.leftAt = this.#clock.now();
  }
}
