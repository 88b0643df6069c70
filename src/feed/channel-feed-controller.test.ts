/*
 * Runs the feed controller against a scripted service, a real cache file and a clock that moves
 * only when a test advances it. Each test opens a feed with some stored content, replaces or
 * removes answers of the service, starts the feed and advances the clock; advancing by 0 lets
 * pending answers come in. What is checked is the visible state, the number of requests, and what
 * a second cache reads from the file.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { NetWorker } from "../data/net-worker.ts";
import { stringifyJson } from "../formats/json.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { BroadcastStream } from "../toolkit/event-stream.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { ChannelFeedController } from "./channel-feed-controller.ts";
import { FakeFeedService, feedPage } from "./fake-feed-service.ts";
import { FeedCache } from "./feed-cache.ts";

const channels = ["films", "series"].map((id) => ({ id, title: id }));
/**
 * One language's entry in the form the cache file has. It lists a third channel, for adults, and
 * its page goes on at cursor 2.
 */
const entry = (channel: string, items: readonly string[], saved_at = "2026-12-31T12:00:00.000") => ({
  saved_at,
  channels: [...channels, { id: "late", title: "Late", adult: true }],
  channel,
  ...feedPage(items, "2"),
});

/** A feed whose cache file holds `stored`. The service has two channels, and pages of two titles. */
async function openFeed(t: TestContext, stored: unknown = {}) {
  const { directories, files, workers } = openTestPlatform(t);
  const [clock, lifecycle, service] = [new FakeClock(), new AppLifecycle(), new FakeFeedService()];
  const path = `${directories.support}/feed_cache.json`;
  await files.writeAtomic(path, stringifyJson(stored));
  // A second cache on the same path sees only what has reached the file, not what the first one
  // holds in memory.
  const openCache = () => new FeedCache(path, { files, netWorker: new NetWorker(workers, clock), clock, lifecycle });
  const cache = openCache();
  // The file is read before the controller is made, since its constructor peeks into the cache and
  // begins with what it finds there.
  await cache.document;
  const adultAllowed = new ValueNotifier(false);
  const client = service.clientFor(clock);
  const network = { onlineNotifier: new ValueNotifier(true), networkSwitches: new BroadcastStream<void>() };
  const options = { client, language: "en", snapshot: null, cache, clock, adultAllowed, network };
  const feed = new ChannelFeedController(options);
  service.answers.set("channels", () => ({ channels }));
  service.answers.set("adult-channels", () => ({ channels: [{ id: "late", title: "Late" }] }));
  // Titles carry their channel and page: without a cursor films gives "films 1a" and "films 1b"
  // and the cursor 2, which in turn gives "films 2a" and "films 2b".
  service.answers.set("items", (query) => {
    const at = Number(query.get("cursor") ?? 1);
    return feedPage([`${query.get("channel")} ${at}a`, `${query.get("channel")} ${at}b`], String(at + 1));
  });
  t.after(() => feed.dispose());
  const ids = () => feed.items.map(({ id }) => id);
  return { feed, ids, clock, lifecycle, service, cache, openCache, adultAllowed, network };
}

test("the feed begins with what the last run has left, and leaves its first page for the next one", async (t) => {
  const { feed, ids, clock, service, cache, openCache } = await openFeed(t, { en: entry("series", ["old"]) });
  const { promise: late, resolve: answer } = Promise.withResolvers<unknown>();
  // Holding back the channels keeps the feed in its first state long enough to look at it.
  service.answers.set("channels", () => late);
  feed.start();
  await clock.advance(0);
  assert.deepEqual([ids(), feed.currentChannel?.id, feed.showingCached], [["old"], "series", true]);
  answer({ channels });
  await clock.advance(0);
  // The old title is replaced, not added to, and the stored channel stays selected although films
  // comes first in the list.
  assert.deepEqual([ids(), feed.currentChannel?.id, feed.showingCached], [["series 1a", "series 1b"], "series", false]);
  await cache.flush();
  const saved = await openCache().read("en");
  assert.deepEqual([saved?.channelId, saved?.page.items, saved?.page.nextCursor], ["series", feed.items, "2"]);
});

test("a feed that began without a network loads when there is one again", async (t) => {
  const { feed, ids, clock, service, network } = await openFeed(t, { en: entry("series", ["old"]) });
  const answer = service.answers.get("channels")!;
  service.answers.delete("channels");
  // Set before the start, so that going back to true later is a change the controller is told of.
  network.onlineNotifier.value = false;
  feed.start();
  await clock.advance(60_000);
  // The automatic tries fall at 0, 2, 7 and 17 s and are used up by now. With no timer left, only
  // the return of the network can cause the load below.
  assert.deepEqual([ids(), feed.failed, clock.pendingTimers], [["old"], true, 0]);
  service.answers.set("channels", answer);
  network.onlineNotifier.value = true;
  await clock.advance(0);
  assert.deepEqual([ids(), feed.failed], [["series 1a", "series 1b"], false]);
});

test("titles older than a week are no beginning", async (t) => {
  const { cache, clock } = await openFeed(t, { en: entry("films", ["old"], "2027-01-01T00:00:00.000") });
  const week = 7 * 24 * 60 * 60 * 1000;
  // Exactly 604,800,000 ms old is still accepted; one millisecond more is not.
  clock.setNow(new Date(2027, 0, 1).getTime() + week);
  assert.notEqual(await cache.read("en"), null);
  await clock.advance(1);
  assert.equal(await cache.read("en"), null);
});

test("each language keeps its own first page, also when both are saved at once", async (t) => {
  // The file holds a list where entries by language belong, and must not keep new ones from being
  // saved.
  const { feed, cache, openCache } = await openFeed(t, []);
  const page = { items: [], nextCursor: null };
  // Neither save is awaited, so the second begins while the first is under way; a careless write
  // would lose one language.
  for (const language of ["en", "zh-CN"]) void cache.save(language, feed.channels, language, page);
  await cache.flush();
  assert.deepEqual([...(await openCache().document).keys()], ["en", "zh-CN"]);
});

test("without a network it is tried again after 2, 5 and 10 s, and as often after a person has asked", async (t) => {
  const { feed, ids, clock, service } = await openFeed(t);
  const { answers, requests } = service;
  const channelAnswer = answers.get("channels")!;
  answers.delete("channels");
  // The requests for adult channels begin with another word and aren't counted.
  const tries = () => requests.filter((request) => request.startsWith("channels")).length;
  feed.start();
  const seen: number[] = [];
  // The steps add up to 0, 1.9, 2, 7, 17 and 77 s. A try falls on 0, 2, 7 and 17, and the last
  // minute brings none.
  for (const seconds of [0, 1.9, 0.1, 5, 10, 60]) {
    await clock.advance(seconds * 1000);
    seen.push(tries());
  }
  assert.deepEqual(seen, [1, 1, 2, 3, 4, 4]);
  assert.equal(feed.failed && feed.emptyOrFailed, true);
  void feed.retry();
  await clock.advance(2000);
  // The person's own try is the fifth, and the sixth comes 2 s later because the delays begin
  // anew. The next would come after 5 s, which is when the service answers again.
  assert.equal(tries(), 6);
  answers.set("channels", channelAnswer);
  await clock.advance(5000);
  assert.deepEqual([ids().length, feed.failed, feed.emptyOrFailed], [2, false, false]);
});

test("an answer that comes after another channel was chosen is dropped", async (t) => {
  const { feed, ids, clock, service } = await openFeed(t);
  feed.start();
  await clock.advance(0);
  const pageOf = service.answers.get("items")!;
  const { promise: late, resolve: answer } = Promise.withResolvers<unknown>();
  // Only films is held back, so the page asked for next stays open while series loads normally.
  service.answers.set("items", (query) => (query.get("channel") === "films" ? late : pageOf(query)));
  void feed.loadMore();
  feed.selectChannel(1);
  await clock.advance(0);
  answer(feedPage(["late answer"], "3"));
  await clock.advance(0);
  // Choosing a channel raised the request generation, so the late page belongs to an older one and
  // changes nothing.
  assert.deepEqual(ids(), ["series 1a", "series 1b"]);
  // The dropped request must not leave the feed marked as loading, or this page would never be
  // asked for.
  void feed.loadMore();
  await clock.advance(0);
  assert.equal(ids().length, 4);
});

test("without a network another channel doesn't show the titles of the old one, which come back with it", async (t) => {
  const { feed, ids, clock, service } = await openFeed(t, { en: entry("films", ["old"]) });
  service.answers.clear();
  feed.start();
  await clock.advance(0);
  feed.selectChannel(1);
  await clock.advance(0);
  // No first page of series is known, so the list is emptied at once and the failure leaves
  // nothing to show.
  assert.deepEqual([ids(), feed.emptyOrFailed], [[], true]);
  feed.selectChannel(0);
  // Long enough for every automatic try to fail as well: the remembered titles of films must
  // outlast them all.
  await clock.advance(60_000);
  assert.deepEqual([ids(), feed.emptyOrFailed], [["old"], false]);
});

test("pages follow without repeating a title, stop at a failure, and end after a hundred", async (t) => {
  const { feed, ids, clock, service } = await openFeed(t);
  feed.start();
  await clock.advance(0);
  const pageOf = service.answers.get("items")!;
  // One of the two titles is already shown, so the list grows from 2 to 3.
  service.answers.set("items", () => feedPage(["films 1b", "new"], "x"));
  await feed.loadMore();
  assert.deepEqual(ids(), ["films 1a", "films 1b", "new"]);
  service.answers.set("items", () => 500);
  await feed.loadMore();
  // Makes no request, because the failure has stopped the feed. The three so far are the first
  // page, the repeated one and the failed one.
  await feed.loadMore();
  assert.equal(service.requests.filter((request) => request.startsWith("items")).length, 3);
  service.answers.set("items", pageOf);
  await feed.retryMore();
  assert.equal(ids().length, 5);
  // The cursor "x" is no number, so these pages bring the same two titles again and again. They
  // count as pages all the same: 100 that were loaded and one that failed make 101 requests, and
  // the remaining calls do nothing.
  for (let i = 0; i < 120; i++) await feed.loadMore();
  // Among them the one that has failed.
  assert.equal(service.requests.filter((request) => request.startsWith("items")).length, 101);
  assert.equal(feed.hasMore, false);
});

test("a short channel stays complete while it is loaded again", async (t) => {
  // Without a next cursor the stored page is the whole channel, which makes the feed complete from
  // the beginning.
  const { feed, clock, service } = await openFeed(t, { en: { ...entry("films", ["old"]), next_cursor: null } });
  service.answers.set("items", () => feedPage(["new"]));
  const seen = new Set<boolean>();
  // The set gathers each value seen at a notification; a single false during the reload would show
  // up beside true.
  feed.subscribe(() => seen.add(feed.isComplete));
  feed.start();
  await clock.advance(0);
  assert.deepEqual([feed.items[0]?.id, [...seen]], ["new", [true]]);
});

test("a channel for adults is neither restored nor kept while the age gate is closed", async (t) => {
  const { feed, ids, clock, adultAllowed } = await openFeed(t, { en: entry("late", ["for adults"]) });
  // Titles are gathered at each notification, so even a brief appearance of the stored ones would
  // be noticed.
  const seen: string[] = [];
  feed.subscribe(() => seen.push(...ids()));
  feed.start();
  await clock.advance(0);
  assert.deepEqual([feed.currentChannel?.id, seen.includes("for adults")], ["films", false]);
  adultAllowed.value = true;
  feed.selectChannelById("late");
  await clock.advance(0);
  assert.deepEqual(ids(), ["late 1a", "late 1b"]);
  adultAllowed.value = false;
  // The clock isn't advanced after the gate closes: the feed must leave the channel at once, and
  // shows the remembered first page of films.
  assert.deepEqual([feed.currentChannel?.id, ids()], ["films", ["films 1a", "films 1b"]]);
});
