/*
 * Plays through the life of a `BrowserHome` with a fake Chromium that records its starts and
 * stops, and that ends only when the test calls its entry in `ends`.
 */
import assert from "node:assert/strict";
import { mock, test } from "node:test";
import { setImmediate as turn } from "node:timers/promises";
import type { Browser } from "./browser.node.ts";
import { BrowserHome } from "./browser-home.node.ts";

test("Chromium runs as long as somebody needs it, and never beside the one before on the same folder", async (t) => {
  // Only `setTimeout` is mocked, so `turn` still lets waiting promise callbacks run.
  mock.timers.enable({ apis: ["setTimeout"] });
  t.after(() => mock.timers.reset());
  const story: string[] = [];
  const ends: (() => void)[] = [];
  const home = new BrowserHome(async () => {
    const number = ends.length;
    const { promise: ended, resolve } = Promise.withResolvers<void>();
    ends.push(resolve);
    story.push(`start ${number}`);
    const stop = () => {
      story.push(`stop ${number}`);
      return ended;
    };
    return { ended, stop, session: { onEnd: () => {} } } as unknown as Browser;
  });
  const download = Promise.withResolvers<void>();
  // The work itself ends at once, but the download it keeps still counts as a user, so even an
  // hour later nothing stops.
  await home.use(async () => home.keep(download.promise));
  mock.timers.tick(3_600_000);
  assert.deepEqual(story, ["start 0"]);

  download.resolve();
  await turn();
  mock.timers.tick(60_000);
  await turn();
  const next = home.use(async () => {});
  await turn();
  assert.deepEqual(story, ["start 0", "stop 0"]);
  // Until now the second start had to wait, since the first Chromium was told to stop but hadn't
  // ended.
  ends[0]!();
  await next;
  assert.deepEqual(story, ["start 0", "stop 0", "start 1"]);

  const removed = home.afterLast(async () => void story.push("remove"));
  await turn();
  // Asked for while "remove" still waits for the end of Chromium 1, so it must queue behind both.
  const last = home.use(async () => {});
  await turn();
  ends[1]!();
  await Promise.all([removed, last]);
  assert.deepEqual(story.slice(3), ["stop 1", "remove", "start 2"]);
});
