/*
 * Drives the carousel's state class without a page, on fake time and fake frames, and ends with a
 * table of cases for choosing a picture. Each carousel test builds its own state and clock through
 * `carousel()`, lets seconds pass with `wait()`, and compares the indexes collected from
 * `onChanged` with the ones expected. The frames, the device facts and the app's foreground are
 * shared between the tests, so a test that changes one of them puts it back, and each state is
 * disposed at the end.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { publishAppForeground } from "../../../base/app-foreground.ts";
import { AppLifecycle } from "../../../toolkit/app-lifecycle.ts";
import { updateDeviceFacts } from "../../../toolkit/device-facts.ts";
import { FakeClock } from "../../../toolkit/fake-clock.ts";
import { FakeFrames } from "../../../toolkit/fake-frames.ts";
import { type CarouselSettings, NHeroCarouselState } from "./hero-carousel-state.ts";
import { pickBannerImage } from "./hero-slide.ts";

const frames = new FakeFrames();

function carousel(titles: readonly string[], settings: Partial<CarouselSettings> = {}) {
  const clock = new FakeClock();
  const state = new NHeroCarouselState(clock);
  const shown: number[] = [];
  const configure = (names: readonly string[]) =>
    state.configure({
      slides: names.map((title) => ({ title })),
      autoPreview: true,
      hasPreviews: false,
      onChanged: (index) => shown.push(index),
      ...settings,
    });
  // The state starts with an empty list and `autoPreview` off, so this first call counts as a
  // change and sets the slide clock going.
  configure(titles);
  /** Timers and frames move together, a second at a time. */
  const wait = async (seconds: number) => {
    for (let i = 0; i < seconds; i++) {
      await frames.draw(1000);
      await clock.advance(1000);
    }
  };
  return { state, clock, shown, configure, wait };
}

test("it shows its slides twice, then it rests until there are others", async () => {
  const { state, clock, shown, configure, wait } = carousel(["a", "b", "c"]);
  await wait(60);
  // Two passes over three slides are 2 × 3 = 6 advances. The last one leads back to slide 0, and
  // there it rests.
  assert.deepEqual(shown, [1, 2, 0, 1, 2, 0]);
  assert.deepEqual([frames.wanted, clock.pendingTimers], [false, 0]);
  // This is a new array with equal titles. Slides are compared by title and image key, so drawing
  // again doesn't wake a resting carousel.
  configure(["a", "b", "c"]);
  assert.equal(frames.wanted, false);
  // One other title is enough to set the count of advances back to 0, so the seventh change can
  // come.
  configure(["a", "b", "d"]);
  await wait(8);
  assert.equal(shown.length, 7);
  state.dispose();
  assert.equal(frames.wanted, false);
});

test("it stays where nobody looks, and while the mouse is over it", async () => {
  const lifecycle = new AppLifecycle();
  const unpublish = publishAppForeground(lifecycle);
  const { state, shown, wait } = carousel(["a", "b"]);
  await wait(3);
  const pauses: [what: string, begin: () => unknown, end: () => unknown][] = [
    ["hovered", () => state.setHovered(true), () => state.setHovered(false)],
    ["scrolled away", () => state.setOnScreen(false), () => state.setOnScreen(true)],
    ["covered", () => state.setPageInFront(false), () => state.setPageInFront(true)],
    ["in the background", () => lifecycle.pause(), () => lifecycle.resume()],
  ];
  // Each pause lasts 10 seconds, longer than a slide is shown. Hovering only pauses the clock,
  // while the other three make the whole state inactive.
  for (const [what, begin, end] of pauses) {
    await begin();
    assert.equal(frames.wanted, false, what);
    await wait(10);
    await end();
  }
  assert.deepEqual(shown, []);
  // Three seconds before the pauses and four after them add up to one slide's time, so the pauses
  // neither used up time nor set it back.
  await wait(4);
  assert.deepEqual(shown, [1], "it goes on from where it was");
  state.dispose();
  unpublish();
});

test("a preview opens after two seconds, holds its slide, and leads on to the next one", async () => {
  const { state, shown, wait } = carousel(["a", "b"], { hasPreviews: true });
  await wait(2);
  assert.deepEqual([state.previewIndex, state.previewShown], [0, false]);
  const first = state.previewEvents!;
  first.onStarted();
  first.onProgress(1.4);
  // The fraction 1.4 is limited to 1. `onStarted` also cancels the ten second limit, so the 30
  // seconds that follow don't end the preview.
  assert.deepEqual([state.previewShown, state.progress.value], [true, 1]);
  await wait(30);
  assert.deepEqual(shown, []);

  // A preview that was stopped from outside is opened again. Events of the old one are ignored then.
  first.onStopped({ markTried: false });
  assert.equal(state.previewIndex, null);
  await wait(2);
  // The reopened preview has its own events object. The state compares it with the one these calls
  // belong to, so this late call does nothing.
  first.onCompleted();
  assert.deepEqual([state.previewIndex, shown], [0, []]);
  state.previewEvents!.onCompleted();
  assert.deepEqual([state.previewIndex, shown, state.progress.value], [null, [1], 0]);
  state.dispose();
});

test("a preview that fails or never starts isn't tried again", async () => {
  // With a single slide the slide clock stays reset, so timers still pending at the end could only
  // come from previews.
  const { state, clock, wait } = carousel(["a"], { hasPreviews: true });
  await wait(2);
  assert.equal(state.previewIndex, 0);
  // `onStarted` is never called, so the ten second limit closes the preview and marks the slide as
  // tried.
  await wait(10);
  assert.equal(state.previewIndex, null);
  await wait(10);
  assert.deepEqual([state.previewIndex, clock.pendingTimers], [null, 0]);
  state.dispose();
});

test("with less motion it neither moves on nor opens previews", async () => {
  const { state, shown, wait } = carousel(["a", "b"], { hasPreviews: true });
  await wait(3);
  updateDeviceFacts({ reducedMotion: true });
  state.syncMotion();
  await wait(20);
  assert.deepEqual([shown, state.previewIndex, frames.wanted], [[], null, false]);
  // Moving by hand still works, and the index wraps: ((-1 % 2) + 2) % 2 = 1.
  state.goTo(-1);
  assert.deepEqual(shown, [1]);
  updateDeviceFacts({ reducedMotion: false });
  state.dispose();
});

/**
 * Reading fails on purpose: the choice needs only the sizes, not the pictures themselves.
 */
const key = (name: string) => ({ key: name, read: () => Promise.reject(new Error("not needed")) });
const sized = (width: number, height: number) => ({ image: key(`${width}`), width, height });
const choices: [what: string, images: ReturnType<typeof sized>[], chosen: number | undefined][] = [
  ["the smallest that is large enough", [sized(1920, 1080), sized(1280, 720), sized(960, 540)], 1280],
  ["else the largest", [sized(640, 360), sized(960, 540)], 960],
  ["none without a size", [{ ...sized(0, 0) }], undefined],
];
// A box of 360 × 180 at pixel ratio 3 needs 1080 × 540 pixels. The 1280 wide picture is scaled by
// 0.84 and fits, while the 960 wide one would need 1.125, above the tolerated 1.05.
for (const [what, images, chosen] of choices) {
  test(`of several pictures it takes ${what}`, () =>
    assert.equal(pickBannerImage(images, { width: 360, height: 180 }, 3)?.width, chosen));
}
