/*
 * Runs `HotSearchService` against a source whose answer each test sets, with a clock that moves
 * only when told. Requests are recorded by address, so a test can tell a list from memory from one
 * fetched again. The restart test opens several services on one platform, which share the file in
 * its folder.
 */
import assert from "node:assert/strict";
import path from "node:path";
import { test } from "node:test";
import type { HttpClient, HttpRequest, HttpResponse } from "../platform/http.ts";
import { openTestPlatform, type TestPlatform } from "../platform/test-platform.node.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { HotSearchService } from "./hot-searches.ts";

type Answer = { status?: number; body: unknown } | "silence";

/** A source whose answers a test changes, and the service that asks it. */
function openHotSearches({ files, folder }: TestPlatform, clock = new FakeClock()) {
  const requests: string[] = [];
  const source = { answer: { body: { items: [{ title: "Moon" }] } } as Answer };
  const http: Pick<HttpClient, "send"> = {
    async send({ url }: HttpRequest, signal?: AbortSignal) {
      requests.push(url);
      const { answer } = source;
      if (answer === "silence") {
        // Never answers, and fails only once the caller's timeout aborts the signal.
        await new Promise((_, reject) => signal!.addEventListener("abort", () => reject(new Error("aborted"))));
        throw new Error("unreachable");
      }
      const bytes = new TextEncoder().encode(JSON.stringify(answer.body));
      return { status: answer.status ?? 200, bytes: async () => bytes } as unknown as HttpResponse;
    },
  };
  const lifecycle = new AppLifecycle();
  const service = new HotSearchService("https://hot.example/list?v=2", { http, clock, files, lifecycle });
  const file = path.join(folder, "support", "hot_search.json");
  return { service, source, requests, clock, lifecycle, attach: () => service.attachDiskCache(file) };
}

const words = (items: readonly { title: string }[] | null) => items?.map(({ title }) => title);

test("a list is asked for once for each engine and language, and again when it has run out", async (t) => {
  const { service, source, requests, clock } = openHotSearches(openTestPlatform(t));
  // The second call joins the request still running for the same key, so three calls make two
  // requests.
  await Promise.all([service.hotList("a", "en"), service.hotList("a", "en"), service.hotList("a", "zh-CN")]);
  assert.deepEqual(requests, [
    "https://hot.example/list?v=2&engine=a&locale=en&limit=10",
    "https://hot.example/list?v=2&engine=a&locale=zh-CN&limit=10",
  ]);
  // Lifetimes are held between 60 and 3600 seconds. 100.5 and "100" aren't whole JSON numbers and
  // give the usual 300.
  for (const [ttl, seconds] of [
    [30, 60],
    [7200, 3600],
    [100.5, 300],
    ["100", 300],
  ] as const) {
    // An hour is the longest lifetime, so whatever list the previous round left has run out.
    await clock.advance(3_600_000);
    source.answer = { body: { items: [], ttl_seconds: ttl } };
    await service.hotList("a", "en");
    const before = requests.length;
    // One millisecond before the end the list still counts as fresh; at the exact end it is
    // fetched again.
    await clock.advance(seconds * 1000 - 1);
    await service.hotList("a", "en");
    assert.equal(requests.length, before);
    await clock.advance(1);
    await service.hotList("a", "en");
    assert.equal(requests.length, before + 1);
  }
});

test("whatever the source sends, the list is short and can be shown", async (t) => {
  const { service, source } = openHotSearches(openTestPlatform(t));
  // Each of these takes two UTF-16 units, so cutting by units instead of characters would show
  // here: 41 characters are 82 units.
  const long = "🙂".repeat(41);
  // The first four have no usable title and are dropped. A blank query is replaced by the full
  // title, not the shortened one, and " b " keeps its spaces.
  const items = [null, "x", { title: "" }, { title: 3 }, { title: long, query: " " }, { title: "a", query: " b " }];
  source.answer = { body: { items: [...items, ...Array.from({ length: 20 }, (_, i) => ({ title: `${i}`, tag: 1 }))] } };
  const list = await service.hotList("a", "en");
  assert.equal(list.length, 10);
  assert.deepEqual(list[0], { title: `${"🙂".repeat(40)}…`, query: long, tag: null });
  assert.deepEqual(list[1], { title: "a", query: " b ", tag: null });
});

test("after a restart, and while the source fails, the last list stands", async (t) => {
  const platform = openTestPlatform(t);
  const before = openHotSearches(platform);
  before.attach();
  await before.service.hotList("a", "en");
  // The next service can find the list only if it is in the file once the pause is over.
  await before.lifecycle.pause();

  const { service, source, clock, attach } = openHotSearches(platform, new FakeClock("2027-01-03T00:00:00Z"));
  attach();
  // Reading the file has begun but not finished, so memory is still empty.
  assert.equal(service.peek("a", "en"), null);
  assert.deepEqual(words(await service.peekAfterDiskLoad("a", "en")), ["Moon"]);
  // Lists from the file count as run out at once, so each round really asks the source. None of
  // these answers replaces the list or renews its saved time.
  for (const answer of [{ status: 500, body: {} }, { body: [] }, { body: { items: {} } }, "silence"] as const) {
    source.answer = answer;
    const list = service.hotList("a", "en");
    // Reaches the five-second timeout, without which the silent source would never let `list`
    // settle; so the call is awaited only afterwards.
    await clock.advance(5000);
    assert.deepEqual(words(await list), ["Moon"]);
  }

  // By now the stored list is more than three days old and is no longer taken over.
  const late = openHotSearches(platform, new FakeClock("2027-01-05T00:00:00Z"));
  late.attach();
  assert.equal(await late.service.peekAfterDiskLoad("a", "en"), null);
});
