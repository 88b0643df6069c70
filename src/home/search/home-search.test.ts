/*
 * Exercises the search box state, and the trending chips that follow it, without drawing anything.
 * A helper builds a box over a fake clock and writes each submitted search down as text, so a test
 * acts on the box, moves the clock by hand and compares plain strings. The last test waits on real
 * timers instead, because its chips are built without a clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BrandPack } from "../../brand/brand-pack.ts";
import { SearchEngine } from "../../brand/search-engine.ts";
import { FakeFeedService, feedPage } from "../../feed/fake-feed-service.ts";
import type { HotSearchItem, HotSearchService } from "../../search/hot-searches.ts";
import { RecentSearchStore } from "../../search/recent-searches.ts";
import { updateDeviceFacts } from "../../toolkit/device-facts.ts";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { type SearchBarSettings, SearchPageState } from "./search-page-state.ts";
import { type HeaderContext, TrendingChipsState } from "./trending-chips-state.ts";

const engineNamed = (id: string, isCustom = false) =>
  new SearchEngine({ id, name: id, url: `https://${id}.example/?q={q}`, isCustom });
const [first, second, own] = [engineNamed("first"), engineNamed("second"), engineNamed("own", true)];

/**
 * The selected engine is the second in the list, so a result that names it shows that the
 * selection was used and not the fallback to engines[0].
 */
function openBox(changes: Partial<SearchBarSettings> = {}) {
  const submitted: string[] = [];
  const settings: SearchBarSettings = {
    engines: [first, second],
    selectedEngine: second,
    layoutDefaultEngineId: null,
    aiAvailable: true,
    hintWords: [],
    hintQueries: new Map(),
    feedClient: null,
    language: "en",
    onSubmit: (query, mode, engine) => submitted.push(`${mode} ${engine?.id}: ${query}`),
    // Not null, because a change between null and a function makes configure forget the chosen
    // engine.
    onEngineChosen: () => {},
    ...changes,
  };
  const clock = new FakeClock();
  return { box: new SearchPageState(clock, settings), settings, clock, submitted };
}

test("the empty box searches for its hint, never opens it, and describes no film by itself", () => {
  const { box, submitted } = openBox({
    hintWords: ["Moon", "evil.example"],
    hintQueries: new Map([["Moon", "full moon tonight"]]),
  });
  box.submit("  ");
  // The owner's word gets a question mark because it looks like an address; the same text, typed,
  // goes on without one.
  box.searchWords("evil.example");
  box.submit(" evil.example ");
  box.chooseMode("ai");
  // In ai mode an empty box submits nothing, so this call leaves no entry.
  box.submit("");
  box.submit("a film");
  const searches = ["web second: full moon tonight", "web second: ?evil.example", "web second: evil.example"];
  assert.deepEqual(submitted, [...searches, "ai second: a film"]);
});

test("what was asked for has gone from the box when one comes back, and not what is still being typed", () => {
  const { box } = openBox();
  // Leaving is what empties the box, and only if submit has marked it as answered; typing takes
  // that mark away.
  const leaveAndReturn = () => {
    box.setPageInFront(false);
    box.setPageInFront(true);
  };
  box.onTextChanged("page:downloads");
  leaveAndReturn();
  assert.equal(box.text, "page:downloads");
  box.submit(box.text);
  leaveAndReturn();
  assert.equal(box.text, "");
});

test("hints turn twice and rest, and not at all for those who want less motion", async (t) => {
  const { box, settings, clock } = openBox({ hintWords: ["a", "b", "c"] });
  box.restartHintRotation();
  const seen: (string | null)[] = [];
  // Three words for two rounds make six turns: b c a b c a. The timer then cancels itself, so the
  // last two steps read a again.
  for (let i = 0; i < 8; i++) {
    await clock.advance(6000);
    seen.push(box.hint);
  }
  assert.deepEqual([seen.join(""), clock.pendingTimers], ["bcabcaaa", 0]);
  box.configure({ ...settings, hintWords: ["x", "y"] });
  await clock.advance(6000);
  box.setPageInFront(false);
  assert.deepEqual([box.hint, clock.pendingTimers], ["y", 0]);
  // Device facts are shared beyond this box, so they are put back even if an assertion fails.
  t.after(() => updateDeviceFacts({ reducedMotion: false }));
  updateDeviceFacts({ reducedMotion: true });
  // Only one turn of four is used up by now, so it is reduced motion that keeps the timer from
  // starting again.
  box.setPageInFront(true);
  assert.equal(clock.pendingTimers, 0);
});

test("titles are looked for once somebody stops typing, and a late answer is dropped", async () => {
  const service = new FakeFeedService();
  const { box, clock } = openBox({ feedClient: service.clientFor(new FakeClock()) });
  const late = Promise.withResolvers<unknown>();
  service.answers.set("search", (query) => (query.get("q") === "ca" ? late.promise : feedPage([query.get("q")!])));
  const titles = () => box.relatedTitles.map(({ id }) => id);
  box.onTextChanged("c");
  // One millisecond short of the delay: the next change cancels the timer, and "c" is never
  // requested.
  await clock.advance(249);
  box.onTextChanged("ca ");
  await clock.advance(250);
  box.onTextChanged("cat");
  await clock.advance(250);
  assert.deepEqual(titles(), ["cat"]);
  // The text is "cat" by now, so a reply for "ca" no longer matches it.
  late.resolve(feedPage(["ca"]));
  await clock.advance(0);
  assert.deepEqual(titles(), ["cat"]);
  box.onTextChanged("cats");
  assert.deepEqual(titles(), ["cat"], "they stay until there are others");
  assert.deepEqual(service.requests, ["search?q=ca&limit=10&lang=en", "search?q=cat&limit=10&lang=en"]);
});

test("no title is looked for with an address or a password, however slowly it is typed", async () => {
  const service = new FakeFeedService();
  const { box, clock } = openBox({ feedClient: service.clientFor(new FakeClock()) });
  const secrets = [
    "https://bank.example/reset?token=SECRET",
    " bank.example?token=SECRET ",
    "?bank.example/#access_token=SECRET",
    "例子.中国#SECRET",
    "10.0.0.1?pin=SECRET",
    "nas?pin=SECRET",
    "user1:SECRET@host",
    "Your new password: bank.example?SECRET",
  ];
  for (const secret of secrets) {
    // Each beginning rests for the full delay, so whatever isn't held back is requested.
    for (let length = 1; length <= secret.length; length++) {
      box.onTextChanged(secret.slice(0, length));
      await clock.advance(250);
    }
  }
  // A capital S occurs in these texts only where SECRET begins. Shorter beginnings may be looked
  // for, but nothing from that letter on.
  assert.deepEqual(
    service.requests.filter((request) => request.includes("S")),
    [],
  );
  service.requests.length = 0;
  for (const title of ["3:10 to Yuma", "What's Up, Doc?", "Dr. Strangelove", "9.5/10"]) {
    // The added x makes sure of a space inside the text, without which a colon or a dot before a
    // letter could pass for an unfinished address.
    box.onTextChanged(`${title} x`);
    await clock.advance(250);
  }
  assert.equal(service.requests.length, 4);
});

test("the arrow keys go around, their mark stays with its row, and another default engine counts more than the chosen one", () => {
  const { box, settings } = openBox();
  // With no mark, a step back lands on the last row. From c, a step on wraps to a: (2 + 1 + 3) % 3
  // = 0.
  const marked = ([-1, 1, 1, -1] as const).map((step) => {
    box.moveSelection(step, ["a", "b", "c"]);
    return box.markedRow;
  });
  assert.deepEqual(marked, ["c", "a", "b", "a"]);
  // The mark is kept as a row's id. With a now at index 1, a step on gives b; a remembered index 0
  // would have given a.
  box.moveSelection(1, ["new", "a", "b"]);
  assert.equal(box.markedRow, "b");
  box.selectEngine("first");
  assert.equal(box.currentEngine, first);
  box.configure({ ...settings, selectedEngine: own });
  assert.equal(box.currentEngine, first, "the first one stands in for an engine that isn't offered");
  box.selectEngine("second");
  // The selected engine stays the same here; onEngineChosen turning null is what clears the
  // choice.
  box.configure({ ...settings, selectedEngine: own, onEngineChosen: null });
  assert.equal(box.currentEngine, first);
});

test("hot searches follow the engine; an engine of the person's own and incognito have none", async () => {
  BrandPack.install(new BrandPack({ engines: [first, second], defaultEngineId: "first" }));
  const asked: string[] = [];
  const item = (title: string): HotSearchItem => ({ title, query: `${title}.example`, tag: null });
  const hotSearches = {
    peek: () => null,
    peekAfterDiskLoad: async (id: string) => [item(`old ${id}`)],
    hotList: async (id: string) => {
      asked.push(id);
      // A timer puts this reply behind the one from the disk, which needs only promise callbacks.
      await new Promise((resolve) => setTimeout(resolve));
      return [item(`new-${id}`)];
    },
  } as unknown as HotSearchService;
  const submitted: string[] = [];
  const context: HeaderContext = {
    hotSearches,
    allowsHotSearches: true,
    incognito: false,
    language: "en",
    words: ["Own words"],
    onSubmit: (query, mode) => submitted.push(`${mode} ${query}`),
  };
  const { box, settings } = openBox({ engines: [first, second, own], selectedEngine: first });
  const chips = new TrendingChipsState(context, box);
  assert.equal(chips.loading, true);
  // These turns of the promise queue let the old words arrive, while no timer can fire in between.
  for (let i = 0; i < 5; i++) await Promise.resolve();
  assert.deepEqual(chips.words, ["old first"]);
  await new Promise((resolve) => setTimeout(resolve, 5));
  assert.deepEqual([chips.words, chips.loading], [["new-first"], false]);
  // The chip shows the title but searches for its query, which looks like an address and so gets a
  // question mark.
  chips.onChipTap(0);
  box.selectEngine("own");
  assert.deepEqual(chips.words, []);
  box.configure({ ...settings, selectedEngine: second });
  await new Promise((resolve) => setTimeout(resolve, 5));
  assert.deepEqual(chips.words, ["new-second"]);
  chips.configure({ ...context, incognito: true });
  assert.deepEqual(chips.words, []);
  box.chooseMode("ai");
  chips.onChipTap(0);
  box.configure({ ...settings, aiAvailable: false });
  // Without ai the mode falls back to web, where incognito has no chips, so this tap submits
  // nothing.
  chips.onChipTap(0);
  assert.deepEqual(
    [asked, submitted],
    [
      ["first", "second"],
      ["web ?new-first.example", "ai Own words"],
    ],
  );
  assert.deepEqual(RecentSearchStore.instance.items, ["?new-first.example"]);
});
