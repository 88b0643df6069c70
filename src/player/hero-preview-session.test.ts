/*
 * Runs preview sessions against a fake player process and a fake clock, and checks what their
 * listener hears, which addresses are given back and when previews are blocked. `startPreview`
 * puts a real `PlayerController` between the two, so news sent with `tell` takes the same path as
 * a player's. The clock is shared by the tests and never set back, so only spans of time count,
 * while each test has its own `PreviewSessions`.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { PlayerNews } from "../platform/media/media-calls.ts";
import { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { FakePlayerProcess } from "./fake-player-process.ts";
import { HeroPreviewSession } from "./hero-preview-session.ts";
import { PlayerController } from "./player-controller.ts";
import { PreviewSessions } from "./preview-sessions.ts";

setLineSink(() => {});
const clock = new FakeClock();

async function startPreview(
  t: TestContext,
  sessions: PreviewSessions,
  address: string | null = "http://127.0.0.1:1/a",
) {
  const process = new FakePlayerProcess();
  const heard: string[] = [];
  const revoked: string[] = [];
  const lifecycle = new AppLifecycle();
  const session = new HeroPreviewSession({
    url: "https://clips.example/a.mp4",
    muted: true,
    resolve: async () => address,
    revoke: async (given) => revoked.push(given),
    listener: {
      onStarted: () => heard.push("started"),
      onCompleted: () => heard.push("completed"),
      onStopped: ({ markTried }) => heard.push(markTried ? "ended" : "made way"),
    },
    sessions,
    clock,
    lifecycle,
    createController: () => new PlayerController({ processes: process, clock }),
  });
  t.after(() => session.dispose());
  // The fake sends its news under the run number that `open` gave it, so the clip has to be open
  // before a test calls `tell`.
  await session.start();
  const tell = async (news: PlayerNews) => {
    await process.tell(news);
    await clock.advance(0);
  };
  return {
    session,
    process,
    lifecycle,
    heard,
    revoked,
    tell,
    play: () => tell({ playing: true, duration: 12_000, position: 100 }),
  };
}

test("the next preview takes the place of the first, and a film that of all", async (t) => {
  const sessions = new PreviewSessions(clock);
  const first = await startPreview(t, sessions);
  await first.play();
  const second = await startPreview(t, sessions);
  await second.play();
  // Without an argument no session is spared, whereas `start` passes itself and so ends only the
  // others.
  await sessions.release();
  assert.deepEqual(
    [first.heard, second.heard],
    [
      ["started", "made way"],
      ["started", "made way"],
    ],
  );
  assert.deepEqual([first.revoked.length, second.revoked.length, second.session.controller], [1, 1, null]);
});

test("a preview that doesn't end holds up a film for 3 seconds, one that fails to end not at all", async () => {
  const sessions = new PreviewSessions(clock);
  sessions.register({}, () => Promise.reject(new Error("stuck")));
  await sessions.release();
  sessions.register({}, () => new Promise(() => {}));
  const released = sessions.release();
  // The second promise never settles, so only the time limit can free `released`. A limit above 3
  // seconds would leave the next line waiting.
  await clock.advance(3000);
  await released;
});

/**
 * The session blocks previews for network and render errors only; an unknown format ends just this
 * clip. Infinity stands for a block that time doesn't lift.
 */
const ends: [what: string, news: PlayerNews, heard: string, minutesOff: number][] = [
  ["a lost connection", { error: "network: gone" }, "ended", 5],
  ["no way to show pictures", { error: "video output: none" }, "ended", Number.POSITIVE_INFINITY],
  ["an unknown format", { error: "unrecognized file format" }, "ended", 0],
  ["its end", { completed: true }, "completed", 0],
];
for (const [what, news, expected, minutesOff] of ends) {
  test(`after ${what} there are no previews for ${minutesOff} minutes`, async (t) => {
    const sessions = new PreviewSessions(clock);
    const { heard, tell, play } = await startPreview(t, sessions);
    await play();
    await tell(news);
    assert.deepEqual([heard.at(-1), sessions.blocked], [expected, minutesOff > 0]);
    await clock.advance(5 * 60_000);
    assert.equal(sessions.blocked, minutesOff > 5);
    const next = await startPreview(t, sessions);
    // A blocked session makes way as soon as it starts. One that may play has heard nothing yet,
    // since its player has sent no news.
    assert.deepEqual(next.heard, minutesOff > 5 ? ["made way"] : []);
  });
}

test("a preview that stands still is dropped, unless it stands at its end", async (t) => {
  const sessions = new PreviewSessions(clock);
  const atEnd = await startPreview(t, sessions);
  await atEnd.play();
  await atEnd.tell({ position: 11_500 });
  // The look at 2 s sees the move from 100 to 11,500. Those at 4, 6 and 8 s see none, and with 500
  // ms left the third completes the clip.
  await clock.advance(8000);
  const before = await startPreview(t, sessions);
  await before.play();
  // This position has stood at 100 since the start, so the looks at 2, 4 and 6 s are enough.
  await clock.advance(6000);
  assert.deepEqual(
    [atEnd.heard, before.heard, sessions.blocked],
    [["started", "completed"], ["started", "ended"], true],
  );
});

test("a preview waits for a person who leaves the app, and goes on when they are back", async (t) => {
  const sessions = new PreviewSessions(clock);
  const { session, process, lifecycle, heard, play } = await startPreview(t, sessions);
  await play();
  await lifecycle.pause();
  // Does what the surface does when the app is out of sight; `#goOn` only resumes a paused
  // controller.
  await session.controller!.pause();
  await clock.advance(60_000);
  process.take();
  await lifecycle.resume();
  // Four seconds hold two looks without progress, one too few to drop the clip. The six that
  // follow bring the third.
  await clock.advance(4000);
  assert.deepEqual([process.take(), heard, sessions.blocked], [["play"], ["started"], false]);
  await clock.advance(6000);
  assert.deepEqual(heard, ["started", "ended"], "then it has to come on");
});
