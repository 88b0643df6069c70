/*
 * Runs an episode list and its feed client against a service in memory, and checks what gets
 * loaded, which episode comes next and what is played. Each test builds its own list and shares
 * only the item and its action. Replacing or deleting the answer of a path changes what the
 * service says from then on, and the recorded requests show how often it was asked.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { EpisodeList } from "./episode-list.ts";
import { FakeFeedService } from "./fake-feed-service.ts";
import { FeedAction, FeedItem } from "./feed-item.ts";

const action = new FeedAction({ kind: "play", target: "https://a.example/film.mp4" });
/**
 * With a total of null the list would load nothing on its own.
 */
const item = new FeedItem({ id: "show", title: "Show", kind: "series", episodesTotal: 75, action });

/** A series with 75 episodes on pages of 30. */
function openList({ incognito = false, finished = [] as number[], last = null as number | null, shown = item } = {}) {
  const service = new FakeFeedService();
  // The cursor counts the episodes already sent: without one come 1 to 30, "30" brings 31 to 60,
  // and "60" the last 15 with no cursor after them.
  service.answers.set("episodes", (query) => {
    const from = Number(query.get("cursor") ?? 0);
    const numbers = Array.from({ length: Math.min(30, 75 - from) }, (_, i) => from + i + 1);
    return {
      items: numbers.map((no) => ({ id: `e${no}`, no })),
      next_cursor: from + 30 < 75 ? String(from + 30) : null,
    };
  });
  service.answers.set("resolve", (query) => ({
    action: { kind: "play", target: `https://a.example/${query.get("episode")}` },
  }));
  const isFinished = (_: FeedItem, { number }: { number: number }) => finished.includes(number);
  const client = service.clientFor(new FakeClock());
  const options = { item: shown, client, language: "en", incognito, isFinished, lastWatched: () => last };
  return { list: new EpisodeList(options), service };
}

test("the first load happens once, and later pages when they are needed", async () => {
  const { list, service } = openList();
  await Promise.all([list.ensureLoaded(), list.ensureLoaded()]);
  assert.deepEqual([list.episodes.length, service.requests.length, list.currentEpisode?.number], [30, 1, 1]);
  const last = list.episodes[29]!;
  // Index 29 plus 1 lies behind the 30 loaded episodes, so another page is fetched first. A step
  // back never loads.
  assert.equal((await list.neighbour(last, 1))?.number, 31);
  assert.equal(await list.neighbour(list.episodes[0]!, -1), null);
  await list.loadUntil(1000);
  assert.deepEqual([list.episodes.length, list.hasMore], [75, false]);
});

test("whoever wants a later page while another one loads gets it", async () => {
  const { list, service } = openList();
  const first = list.loadUntil(30);
  // The run begins a microtask later, so 90 is already wanted when it first checks, and the
  // smaller 60 can't lower that.
  await Promise.all([first, list.loadUntil(90), list.loadUntil(60)]);
  assert.deepEqual([list.episodes.length, list.loading, service.requests.length], [75, false, 3]);
});

test("a series goes on with the episode after the last finished one, and its page is shown", async () => {
  const { list } = openList({ finished: [30] });
  await list.ensureLoaded();
  await list.resolvePlayback(list.episodes[29]!);
  // Episode 30 is now current and finished, so the second page is loaded to find 31. Its index 30,
  // divided by 30, gives page 1.
  const next = await list.resolvePlayback();
  assert.equal(next?.target, "https://a.example/e31");
  assert.deepEqual([list.currentEpisode?.number, list.shownPage, [...list.openedIds]], [31, 1, ["e30", "e31"]]);
});

test("what was watched elsewhere, to the end of a page, points out the first episode of the next one", async () => {
  const { list } = openList({ finished: [30], last: 30 });
  // Episode 30 is already on the first page; only because it is finished does the list load one
  // page more.
  await list.loadThroughCurrent();
  assert.deepEqual([list.marked?.number, list.shownPage], [31, 1]);
});

test("in incognito an episode is chosen and not remembered; without an answer the title's own action counts", async () => {
  const { list, service } = openList({ incognito: true });
  service.answers.delete("resolve");
  assert.equal(await list.resolvePlayback(), action);
  assert.deepEqual([list.currentEpisode?.number, list.openedIds.size], [1, 0]);
});

test("the title's own film is never that of a later episode, but its page belongs to all of them", async () => {
  const { list, service } = openList();
  await list.ensureLoaded();
  // An empty answer and a refusal both leave the choice to the title's own action, which plays
  // only the first episode.
  for (const answer of [() => ({}), null]) {
    if (answer) service.answers.set("resolve", answer);
    else service.answers.delete("resolve");
    assert.equal(await list.resolvePlayback(5), null);
    assert.equal(await list.resolvePlayback(list.episodes[0]!), action);
  }
  const { list: unknown, service: silent } = openList();
  // Resolving would still work here, so null shows that it isn't asked without an episode's id.
  silent.answers.delete("episodes");
  assert.equal(await unknown.resolvePlayback(5), null, "nobody knows its id");

  const page = new FeedAction({ kind: "url", target: "https://a.example/show" });
  const { list: onWeb } = openList({ shown: new FeedItem({ ...item, action: page }) });
  assert.equal(onWeb.ownActionFor(5), page);
});

test("a list ends at an empty page, at a failure and after 200 pages", async () => {
  const { list, service } = openList();
  let page = 0;
  // Every page brings a new id and a cursor, so only the limit on pages can end this.
  service.answers.set("episodes", () => ({ items: [{ id: `e${++page}`, no: page }], next_cursor: "more" }));
  await list.loadUntil(1000);
  assert.deepEqual([service.requests.length, list.hasMore], [200, false]);
  const { list: short, service: other } = openList();
  other.answers.set("episodes", () => ({ items: [], next_cursor: "more" }));
  await short.loadUntil(10);
  assert.deepEqual([other.requests.length, short.hasMore, short.currentEpisode], [1, false, null]);
});

test("episodes that couldn't be loaded are asked for again when somebody wants that", async () => {
  const { list, service } = openList();
  const answer = service.answers.get("episodes")!;
  service.answers.delete("episodes");
  await list.ensureLoaded();
  assert.deepEqual([list.failed, list.hasMore, list.episodes.length], [true, false, 0]);
  service.answers.set("episodes", answer);
  // The first load is kept and wouldn't ask again; this one wants 30 episodes, enough for the
  // shown page 0.
  await list.retry();
  assert.deepEqual([list.failed, list.episodes.length], [false, 30]);
});
