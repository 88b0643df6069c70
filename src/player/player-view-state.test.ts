/*
 * Tests `PlayerViewState` together with a real controller and progress store, against a fake
 * player process and a fake clock. `openPage` sets up and starts a page, `tell` and `play` pass on
 * news as if from the player, and `process.take()` hands over the commands since the last take. A
 * bare `take()` therefore drops earlier commands, so that the next assertion sees only what
 * follows. Time moves only through `clock.advance`, while `settled` gives pending promises their
 * turn.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { reportingSuppression } from "../base/reporting-suppression.ts";
import { EpisodeList } from "../feed/episode-list.ts";
import { FakeFeedService } from "../feed/fake-feed-service.ts";
import { FeedItem } from "../feed/feed-item.ts";
import { BrandEventSink } from "../reporting/brand-events.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { FakePlayerProcess } from "./fake-player-process.ts";
import { PlaybackSource } from "./playback-source.ts";
import { PlayerController } from "./player-controller.ts";
import { type PlayerEpisodeContext, PlayerViewState } from "./player-view-state.ts";
import { WatchProgressStore } from "./watch-progress-store.ts";

setLineSink(() => {});
const MINUTE = 60_000;
const address = "http://127.0.0.1:1/film";
const film = new PlaybackSource({ uri: address, stableKey: "film" });

/** A player page on a phone that is held on its side. */
async function openPage(
  t: TestContext,
  { source = film, resumeAt = 0, episodes = null as PlayerEpisodeContext | null } = {},
) {
  // Shared by store, controller and view, so one `advance` moves the time for all three.
  const clock = new FakeClock();
  const process = new FakePlayerProcess();
  const progress = new WatchProgressStore(clock);
  // Has to be recorded before the view starts, which is when the film is opened at its saved
  // place.
  if (resumeAt > 0) progress.record(source, 60 * MINUTE, resumeAt);
  const online = new ValueNotifier(true);
  const screen = { width: 900, height: 400, setFullScreen: () => {} };
  const controller = new PlayerController({ processes: process, clock });
  const view = new PlayerViewState({
    controller,
    source,
    episodes,
    online,
    screen,
    clock,
    progress,
    close: () => {},
  });
  // Registered before the start, so a failing test cleans up too. The last test also disposes the
  // view itself, so a second `dispose` has to do no harm.
  t.after(() => view.dispose());
  view.start();
  const tell = async (news: Parameters<typeof process.tell>[0]) => {
    await process.tell(news);
    // Advancing by 0 lets timers that are due at once run, without moving the time.
    await clock.advance(0);
  };
  const play = (position = 0) => tell({ playing: true, duration: 60 * MINUTE, width: 16, height: 9, position });
  await settled();
  return { view, clock, process, progress, online, tell, play };
}

/** Lets messages between the app and its player arrive. */
async function settled(): Promise<void> {
  // Real turns of the event loop, which the fake clock doesn't provide. A chain of promises may
  // need several, hence more than one.
  for (let i = 0; i < 5; i++) await new Promise((resolve) => setImmediate(resolve));
}

test("a film goes on where it was left, says so for a while, and nothing of it is kept in incognito", async (t) => {
  const { view, clock, process, play, progress } = await openPage(t, { resumeAt: 12.5 * MINUTE });
  // 12.5 minutes are 750,000 milliseconds, the place recorded before the start.
  assert.deepEqual(process.take(), [`open ${address}@${12.5 * MINUTE}`]);
  await play(12.5 * MINUTE);
  assert.equal(view.resumedFrom, 12.5 * MINUTE);
  await clock.advance(4000);
  assert.equal(view.resumedFrom, null);

  const closePrivateTab = reportingSuppression.install(() => true);
  // Also lifts the suppression when an assertion fails before the call further down.
  t.after(closePrivateTab);
  await play(20 * MINUTE);
  // The film has reached 20 minutes, but the store still has the place from before the
  // suppression.
  assert.equal(progress.resumePosition(film), 12.5 * MINUTE);
  await view.startPlayback();
  await settled();
  // While suppressed, a new start doesn't use the saved 12.5 minutes either.
  assert.deepEqual(process.take(), [`open ${address}@0`]);
  // The film still tells where it is while its page closes.
  closePrivateTab();
  // The suppression is lifted, yet this playback began under it, so its 30 minutes must not be
  // saved.
  await play(30 * MINUTE);
  assert.equal(progress.resumePosition(film), 12.5 * MINUTE);
});

test("a lost connection is tried again after 3, 6 and 12 seconds where the film was, then the person is asked", async (t) => {
  const { view, clock, process, tell, play } = await openPage(t);
  await play(10 * MINUTE);
  process.take();
  // No news of success arrives between the errors, so the waits keep growing instead of starting
  // again at 3 seconds.
  for (const seconds of [3, 6, 12]) {
    await tell({ error: "tcp: Connection refused" });
    // Opened again, it has no picture to show yet.
    assert.equal(view.snapshot.status, seconds === 3 ? "buffering" : "opening");
    // One millisecond short of the wait nothing may be opened; the next millisecond brings the
    // attempt.
    await clock.advance(seconds * 1000 - 1);
    assert.deepEqual(process.take(), []);
    await clock.advance(1);
    await settled();
    assert.deepEqual(process.take(), [`open ${address}@${10 * MINUTE}`]);
  }
  // The fourth failure in a row isn't retried but becomes an error. Starting by hand still goes
  // back to minute 10.
  await tell({ error: "tcp: Connection refused" });
  assert.deepEqual([view.snapshot.status, view.snapshot.error?.kind], ["error", "network"]);
  await view.startPlayback();
  assert.deepEqual(process.take(), [`open ${address}@${10 * MINUTE}`]);
});

test("a paused film that loses its connection is opened again and stays paused", async (t) => {
  const { view, clock, process, tell, play } = await openPage(t);
  await play(10 * MINUTE);
  view.togglePlay();
  // The fake doesn't answer the pause command by itself, so the test reports the film as paused.
  await tell({ playing: false });
  process.take();
  await tell({ error: "network: gone" });
  assert.equal(view.snapshot.status, "paused");
  await clock.advance(3000);
  await settled();
  // The film is reopened at its place and then paused again, as opening alone would let it run.
  assert.deepEqual(process.take(), [`open ${address}@${10 * MINUTE}`, "pause"]);
  await tell({ duration: 60 * MINUTE, buffering: true });
  view.togglePlay();
  view.togglePlay();
  await settled();
  assert.deepEqual(process.take(), ["play", "pause"], "also while it is loading");
  await view.startPlayback();
  assert.deepEqual(process.take(), [`open ${address}@${10 * MINUTE}`], "who asks for it wants to see it");
});

test("without a network nobody tries; with it the film goes on at once", async (t) => {
  const { clock, process, online, tell, play } = await openPage(t);
  await play(10 * MINUTE);
  online.value = false;
  await tell({ error: "network: gone" });
  process.take();
  // Longer than the three waits of 3, 6 and 12 seconds together, so a retry by timer would show up
  // here.
  await clock.advance(MINUTE);
  assert.deepEqual(process.take(), []);
  online.value = true;
  await settled();
  // The clock hasn't moved since the network came back, so this attempt doesn't come from a timer.
  assert.deepEqual(process.take(), [`open ${address}@${10 * MINUTE}`]);
});

/** A series of three episodes, the last of which can't be played. */
function openSeries(): PlayerEpisodeContext {
  const service = new FakeFeedService();
  service.answers.set("episodes", () => ({ items: [1, 2, 3].map((no) => ({ id: `e${no}`, no })) }));
  const item = new FeedItem({ id: "show", title: "Show", kind: "series", episodesTotal: 3 });
  const client = service.clientFor(new FakeClock());
  const list = new EpisodeList({ item, client, language: "en", incognito: false, isFinished: () => false });
  const sourceOf = (episode: number) => new PlaybackSource({ uri: `${address}/${episode}`, showId: "show", episode });
  // Null stands for an episode that can't be played.
  return { list, resolve: async ({ number }) => (number === 3 ? null : sourceOf(number)) };
}

test("an episode is followed by the next one, until one can't be played", async (t) => {
  const { view, process, progress, tell, play } = await openPage(t, {
    source: new PlaybackSource({ uri: `${address}/1`, showId: "show", episode: 1 }),
    episodes: openSeries(),
  });
  await play(59 * MINUTE);
  process.take();
  await tell({ completed: true });
  await settled();
  // The next episode opens at its beginning, and the one that ended counts as finished.
  assert.deepEqual(process.take(), [`open ${address}/2@0`]);
  assert.ok(progress.isFinished("show", 1));

  await play(59 * MINUTE);
  await tell({ completed: true });
  await settled();
  // Episode 3 resolves to null: the advance ends, the notice appears and episode 2 stays the
  // current one.
  assert.deepEqual(
    [view.isAdvancing, view.notice, view.episodes!.list.currentEpisode?.number],
    [false, "episodeNotPlayable", 2],
  );
});

test("controls leave a running film after 3 seconds and stay with one that stands still", async (t) => {
  const { view, clock, tell, play } = await openPage(t);
  await play(MINUTE);
  await clock.advance(3000);
  assert.equal(view.controlsVisible, false);
  view.onTap();
  assert.equal(view.controlsVisible, true);
  await tell({ playing: false });
  // Far beyond the 3 seconds, but a film that stands still keeps its controls, and a tap doesn't
  // hide them.
  await clock.advance(MINUTE);
  view.onTap();
  assert.equal(view.controlsVisible, true);
  view.setLocked(true);
  view.onTap();
  // While locked a tap doesn't bring the controls back, and `onKey` returns false.
  assert.deepEqual([view.controlsVisible, view.onKey(" ", false)], [false, false]);
});

test("fingers and keys seek and change the volume", async (t) => {
  const { view, process, play } = await openPage(t);
  await play(20_000);
  process.take();
  view.dragSeek(450);
  // Half of the 900 wide screen moves the film by 90 seconds: 20,000 + 90,000.
  assert.equal(view.dragPreview, 110_000);
  view.dragSeek(-2000);
  view.endSeek();
  view.onDoubleTap(899);
  view.onKey("ArrowLeft", true);
  view.dragVolume(100, 400);
  view.dragVolume(800, 200);
  for (let i = 0; i < 5; i++) view.onKey("ArrowDown", true);
  view.onKey("ArrowUp", false);
  view.onKey("m", false);
  view.onKey(" ", true);
  view.onKey(" ", false);
  await settled();
  const volumes = process.calls
    .filter((call) => call.startsWith("volume"))
    .map((call) => Math.round(Number(call.slice(7))));
  // The far drag to the left stops at 0. The double tap and the arrow then give 30,000 and 10,000,
  // ten seconds either side of the 20,000 last reported, as the fake reports no new place after a
  // seek. Only one of the two space calls may act, or a "play" would follow the "pause".
  assert.deepEqual(
    process.take().filter((call) => !call.startsWith("volume")),
    ["seek 0", "seek 30000", "seek 10000", "pause"],
  );
  // The two drags yield a single call, 50. Five presses down take 10 each to reach 0, one up gives
  // 10, and "m" mutes to 0.
  assert.deepEqual(volumes, [50, 40, 30, 20, 10, 0, 10, 0]);
});

test("what is played is reported, each change once, and leaving it counts as a pause", async (t) => {
  const events: unknown[] = [];
  t.after(BrandEventSink.install(({ type, progress }) => events.push([type, progress])));
  const { view, tell, play } = await openPage(t);
  await play(1000);
  await tell({ buffering: true });
  await tell({ buffering: false, position: 2000 });
  view.seekTo(9000);
  view.dispose();
  // Buffering in between adds no event. The seek reports its target, 9000, but the pause reports
  // 2000, the last place the player told of.
  assert.deepEqual(events, [
    ["contentPlay", 1000],
    ["contentSeek", 9000],
    ["contentPause", 2000],
  ]);
});
