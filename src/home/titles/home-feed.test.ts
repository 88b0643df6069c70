/*
 * Exercises the home feed without a network: a real ChannelFeedController runs on a fake service,
 * a stored cache entry and a fake clock. Where a test needs other answers, it replaces them before
 * it starts the controller, and then advances the clock so that pending loads arrive before titles
 * are compared by id. The test of rows needs none of this and calls arrangeRows directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ChannelFeedController } from "../../feed/channel-feed-controller.ts";
import { FakeFeedService, feedPage } from "../../feed/fake-feed-service.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedCache } from "../../feed/feed-cache.ts";
import { parseFeedCacheEntry } from "../../feed/feed-cache-entry.ts";
import { FeedItem } from "../../feed/feed-item.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { BroadcastStream } from "../../toolkit/event-stream.ts";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { arrangeRows } from "./feed-rows.ts";
import { HomeFeeds } from "./home-feed.ts";

/**
 * Both the stored entry and the service name this channel, so the current one stays the same when
 * fresh titles come; a change of channel would empty the titles that HomeFeed keeps.
 */
const channels = [{ id: "films", title: "Films" }];

/** Feeds that begin with a stored title; the service has two others. */
function openFeeds() {
  const [clock, service] = [new FakeClock(), new FakeFeedService()];
  service.answers.set("channels", () => ({ channels }));
  service.answers.set("adult-channels", () => ({ channels: [] }));
  // The id "stored" is in the cache as well, which shows that a title present in both lists
  // appears once.
  service.answers.set("items", () => feedPage(["fresh", "stored", "other"]));
  const stored = { saved_at: "2027-01-01T00:00:00.000", channels, channel: "films", ...feedPage(["stored"]) };
  const cache = { peek: () => parseFeedCacheEntry(stored), save: async () => {} } as unknown as FeedCache;
  const openChannels = (language: string) =>
    new ChannelFeedController({
      client: service.clientFor(clock),
      language,
      snapshot: null,
      cache,
      clock,
      adultAllowed: new ValueNotifier(false),
      network: { onlineNotifier: new ValueNotifier(true), networkSwitches: new BroadcastStream<void>() },
    });
  return { feeds: new HomeFeeds({ openChannels } as unknown as Feed, clock), clock, service };
}

test("fresh titles replace stored ones, but stand below them once somebody has begun to read", async () => {
  for (const [offset, expected] of [
    [0, ["fresh", "stored", "other"]],
    [40, ["stored", "fresh", "other"]],
  ] as const) {
    const { feeds, clock, service } = openFeeds();
    const { promise: late, resolve: answer } = Promise.withResolvers<unknown>();
    // Holds back the list of channels, so that the stored titles are still shown when the offset
    // is set.
    service.answers.set("channels", () => late);
    const home = feeds.open({}, "en");
    home.controller.start();
    // At once: whoever opens a tab sees no empty page.
    assert.deepEqual(
      home.items.map(({ id }) => id),
      ["stored"],
    );
    // Must come before the answer: HomeFeed looks at the offset at the moment when fresh titles
    // replace cached ones.
    home.offset = offset;
    answer({ channels });
    await clock.advance(0);
    assert.deepEqual(
      home.items.map(({ id }) => id),
      expected,
    );
  }
});

test("the large titles are those of the leading channel, also for a tab that begins with another one", async () => {
  const banner = [{ url: "https://feed.example/wide.webp", width: 1280, height: 640 }];
  // Eight is the fewest that HomeFeed features from, twice the four large ones; with seven the
  // featured list would stay empty.
  const items = Array.from({ length: 8 }, (_, i) => ({ id: `large${i}`, title: "T", kind: "movie", banner }));
  // The leading channel's titles come along with the channels in the first case; in the second
  // they have to be asked for separately.
  for (const firstPage of [{ channel: "picks", items }, null]) {
    const { feeds, clock, service } = openFeeds();
    const picks = { id: "picks", title: "For you" };
    service.answers.set("channels", () => ({ channels: [picks, ...channels], first_page: firstPage }));
    service.answers.set("items", (query) => (query.get("channel") === "picks" ? { items } : feedPage(["film"])));
    const home = feeds.open({}, "en", []);
    home.controller.start();
    await clock.advance(0);
    const shown = [home.featured, home.items].map((titles) => titles.map(({ id }) => id).join(" "));
    assert.deepEqual(shown, ["large0 large1 large2 large3", "film"]);
  }
});

test("a tab finds its feed again, as does who goes back home; later, or in another language, all is new", async () => {
  const { feeds, clock } = openFeeds();
  const [tab, other, third] = [{}, {}, {}];
  const first = feeds.open(tab, "en");
  feeds.leave(tab);
  assert.equal(feeds.open(tab, "en"), first);
  feeds.leave(tab);
  assert.notEqual(feeds.open(other, "en"), first);
  feeds.leave(other);
  // Opening puts this tab last in the map again, behind the other one, which is why the expected
  // return below finds this feed.
  assert.equal(feeds.open(tab, "en"), first);
  feeds.leave(tab);
  feeds.expectReturn();
  assert.equal(feeds.open(third, "en"), first);
  feeds.leave(third);
  await clock.advance(31 * 60_000);
  const later = feeds.open(third, "en");
  assert.deepEqual([later === first, first.disposed], [false, true]);
  // The tab wasn't left since it was opened, so its feed still counts as fresh and only the
  // language calls for a new one.
  assert.notEqual(feeds.open(third, "zh-CN"), later);
});

test("rows hold titles of one form, keep their order within it, and never change when more come", () => {
  const items = [..."mmcmacmmm"].map((letter, i) => {
    const kind = { m: "movie", c: "short", a: "article" }[letter]!;
    return new FeedItem({ id: `${letter}${i}`, title: "T", kind });
  });
  const columns = { poster: 3, clip: 2, article: 1 };
  const idsOf = (count: number, complete: boolean) =>
    arrangeRows(items.slice(0, count), columns, complete).map((row) => row.items.map(({ id }) => id).join(" "));
  const all = ["m0 m1 m3", "a4", "c2 c5", "m6 m7 m8"];
  // Counts from 0 to 9 give no row up to 3 titles, one at 4, two at 5, three from 6 and the fourth
  // at 9: always a beginning of the full list.
  for (let count = 0; count <= items.length; count++) {
    const rows = idsOf(count, false);
    assert.deepEqual(rows, all.slice(0, rows.length));
  }
  // Without m8 the last posters fill two of three places, and are placed only because the list is
  // complete.
  assert.deepEqual(idsOf(8, true), ["m0 m1 m3", "a4", "c2 c5", "m6 m7"]);
});
