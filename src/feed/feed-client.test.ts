/*
 * Runs the feed client against a fake service and a fake clock, from the building of addresses to
 * the sending of events. A test sets a function per path that gives the answer, then compares what
 * the client returns with the paths that the service has recorded. A number as answer is a status,
 * anything else a body. Time moves only through the clock's advance, so lifetimes and delays are
 * tested to the millisecond.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { parseUri } from "../formats/uri.ts";
import { PlatformCallError } from "../platform/platform-call-error.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { FakeFeedService, feedPage } from "./fake-feed-service.ts";
import { FeedClient } from "./feed-client.ts";

/**
 * A slash at the end of the base isn't doubled. The last row has no pairs of its own, so
 * endpointUrl leaves the query of the base as it is.
 */
const addresses: [base: string, query: Record<string, string>, expected: string][] = [
  ["https://a.example/feed/", { q: "a b&c" }, "https://a.example/feed/items?q=a+b%26c"],
  ["https://a.example", {}, "https://a.example/items"],
  ["https://a.example/feed?key=1", {}, "https://a.example/feed/items?key=1"],
];
for (const [base, query, expected] of addresses) {
  test(`an endpoint of ${base} is at ${expected}`, () => {
    const http = new FakeFeedService();
    const client = new FeedClient({ http, clock: new FakeClock(), baseAddress: parseUri(base)!, platform: null });
    assert.equal(client.endpointUrl("items", query), expected);
  });
}

/**
 * A body that isn't a JSON object fails after a good status, hence 200. Without a response the
 * status is null, and each platform code but "timeout" gets the prefix "network: ".
 */
const failures: [what: string, answer: () => unknown, expected: { kind: string; status: number | null }][] = [
  ["a refusal", () => 404, { kind: "http", status: 404 }],
  ["a page in place of JSON", () => "<html>", { kind: "bad body", status: 200 }],
  ["a list in place of an object", () => [], { kind: "bad body", status: 200 }],
  ["silence", () => Promise.reject(new PlatformCallError("timeout")), { kind: "timeout", status: null }],
  [
    "no connection",
    () => Promise.reject(new PlatformCallError("unreachable")),
    { kind: "network: unreachable", status: null },
  ],
];
for (const [what, answer, expected] of failures) {
  test(`the feed client names ${what}`, async () => {
    const service = new FakeFeedService();
    service.answers.set("items", answer);
    // Given an object, assert.rejects compares just the properties named in it, here kind and
    // status.
    await assert.rejects(service.clientFor(new FakeClock()).channelPage("a", null, ""), expected);
  });
}

test("what was asked for ahead serves one request within a minute, unless it has failed", async () => {
  const [service, clock] = [new FakeFeedService(), new FakeClock()];
  const client = service.clientFor(clock);
  service.answers.set("channels", () => ({ channels: [{ id: "a", title: "A" }] }));
  service.answers.set("items", () => 500);
  // The channels arrive and stay prefetched; the first page of "a" then fails with 500, and that
  // rejects the whole call.
  await assert.rejects(client.prefetchStart("en"));
  service.answers.set("items", () => feedPage(["x"]));
  await client.channels("en");
  assert.equal((await client.channelPage("a", null, "en")).items.length, 1);
  // "adult-channels" doesn't start with "channels", so those requests aren't counted.
  const counts = () =>
    ["channels", "items"].map((name) => service.requests.filter((path) => path.startsWith(name)).length);
  // The prefetched channels served the call above, while the failed page was asked for a second
  // time.
  assert.deepEqual(counts(), [1, 2]);
  await client.channels("en");
  await client.prefetchStart("en");
  await clock.advance(60_000);
  await client.channels("en");
  // Channels: the reply was used up, so asking again makes 2, the prefetch 3, and at exactly
  // 60,000 ms its reply is too old, which makes 4. Items rise to 3 through the prefetch alone.
  assert.deepEqual(counts(), [4, 3]);
});

test("a first page that comes with the channels belongs to its channel; a damaged one harms nobody", async () => {
  const service = new FakeFeedService();
  const client = service.clientFor(new FakeClock());
  const channels = ["a", "b"].map((id) => ({ id, title: id }));
  service.answers.set("channels", () => ({ channels, first_page: { channel: "b", ...feedPage(["x"]) } }));
  assert.deepEqual(
    (await client.channels("")).map(({ firstPage }) => firstPage?.items.length),
    [undefined, 1],
  );
  // Items that are no list would make parseFeedPage throw, so channelsOf has to check them first
  // and return the channels alone.
  service.answers.set("channels", () => ({ channels, first_page: { channel: "b", items: 5 } }));
  assert.deepEqual(
    (await client.channels("")).map(({ firstPage }) => firstPage),
    [null, null],
  );
});

test("an endless list of channels is cut to what a page can show", async () => {
  const service = new FakeFeedService();
  const channels = Array.from({ length: 20_000 }, (_, i) => ({ id: `${i}`, title: "A" }));
  service.answers.set("channels", () => ({ channels }));
  assert.equal((await service.clientFor(new FakeClock()).channels("")).length, 500);
});

test("what happens within two seconds is reported together", async () => {
  const [service, clock] = [new FakeFeedService(), new FakeClock()];
  const client = service.clientFor(clock);
  // The first event starts the timer and the second joins it without a new delay, so both leave at
  // 2,000 ms.
  for (const id of ["a", "b"]) client.report({ event: "shown", channel: "films", id });
  await clock.advance(1999);
  assert.deepEqual(service.requests, []);
  await clock.advance(1);
  assert.deepEqual(service.requests, ["events"]);
});
