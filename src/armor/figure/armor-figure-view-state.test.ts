/*
 * Drives a figure's view state with fake frames and checks what its model then holds. openFigure
 * builds each figure with calm defaults, and the tests change settings, add hits and advance time
 * by drawing frames. Whether another frame is wanted matters as much as the values, because a
 * figure with nothing left to show has to stop asking.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { FakeFrames } from "../../toolkit/fake-frames.ts";
import type { FpItem, FpMode } from "../armor-vocabulary.ts";
import { plateOrder } from "./armor-figure-geometry.ts";
import { ArmorFigureViewState, type FigureSettings } from "./armor-figure-view-state.ts";
import { computeFigureLayout } from "./figure-layout.ts";
import { coreRevealLevel, platePlacement } from "./figure-timing.ts";

const modes = Object.fromEntries(plateOrder.map((item) => [item, "noise"])) as Record<FpItem, FpMode>;

const frames = new FakeFrames();

function openFigure(context: TestContext, options: Partial<FigureSettings> & { playIntro?: boolean } = {}) {
  const { playIntro = false, ...changes } = options;
  const layout = computeFigureLayout(false, false, 292, 380);
  let settings: FigureSettings = {
    modes,
    stance: "std",
    motionLevel: 2,
    idles: false,
    accent: 0xff3e89fc,
    layout,
    ...changes,
  };
  const tickersEnabled = new ValueNotifier(true);
  const figure = new ArmorFigureViewState(settings, playIntro, tickersEnabled);
  // The frames are shared by all tests, so a figure left alive could still want some during the
  // next test.
  context.after(() => figure.dispose());
  const update = (next: Partial<FigureSettings>) => {
    settings = { ...settings, ...next };
    figure.update(settings);
  };
  update({});
  // Counting starts after the first update, so the counters hold only what a test causes itself.
  const painted = { base: 0, effects: 0 };
  figure.model.baseRepaint.subscribe(() => painted.base++);
  figure.model.effectsRepaint.subscribe(() => painted.effects++);
  return { figure, model: figure.model, tickersEnabled, update, painted };
}

test("a change in the middle of a transition starts from the pose on screen", async (context) => {
  const { model, update } = openFigure(context);
  update({ stance: "off" });
  await frames.draw(100);
  const { std, off } = model.currentPose;
  assert.ok(off > 0.3 && off < 1);
  update({ stance: "strict" });
  // No frame is drawn between the two updates, so the blend on screen must be exactly the one read
  // before the new target was set.
  assert.deepEqual([model.currentPose.std, model.currentPose.off], [std, off]);
  // 800 ms is longer than the 700 ms of a transition.
  await frames.draw(800);
  assert.deepEqual([model.currentPose.strict, frames.wanted], [1, false]);
});

test("the plates arrive one after another, and the core last", async (context) => {
  const { model } = openFigure(context, { playIntro: true });
  const seen: string[] = [];
  // With idles off, the intro is the only reason for frames here, so the loop ends with it.
  while (frames.wanted) {
    await frames.draw(20);
    for (const item of plateOrder) {
      const { presence, offset } = platePlacement(model, model.currentPose, item, false);
      // A plate counts as arrived once it is almost opaque and within one unit of its seat.
      if (presence > 0.99 && Math.hypot(...offset) < 1 && !seen.includes(item)) seen.push(item);
    }
    if (coreRevealLevel(model) > 0.01 && !seen.includes("core")) seen.push("core");
  }
  assert.deepEqual(seen, [...plateOrder, "core"]);
  // At level 2 the assembly takes 2000 ms; the tolerance covers two frames of 20 ms.
  assert.ok(Math.abs(model.clock - 2000) <= 40);
});

test("who wants less motion sees plates appear, none fly", async (context) => {
  const { model } = openFigure(context, { playIntro: true, motionLevel: 1 });
  await frames.draw(100);
  const { presence, offset } = platePlacement(model, model.currentPose, "media", false);
  assert.ok(presence > 0 && presence < 1);
  assert.equal(Math.hypot(...offset), 0);
  // Together with the first 100 ms this passes the 1100 ms that the assembly takes at level 1.
  await frames.draw(1100);
  assert.equal(frames.wanted, false);
});

test("a read lights its plate at once, or when it has come from its chip", async (context) => {
  const { figure, model, update } = openFigure(context);
  figure.addHit("canvas", "noise");
  assert.equal(model.hits[0]!.effectiveStart, model.clock);
  update({ layout: computeFigureLayout(false, true, 600, 1000) });
  await frames.draw(100);
  figure.addHit("canvas", "noise");
  // This layout has chips, so the hit first needs its 560 ms of travel.
  assert.equal(model.hits[1]!.effectiveStart, model.clock + 560);
  await frames.draw(1400);
  // About 1500 ms after the first hit it is past its 1300 ms, while the second, which landed at
  // about 660, is only 840 ms old. Another 600 ms make that 1440, and it goes too.
  assert.equal(model.hits.length, 1);
  await frames.draw(600);
  assert.deepEqual([model.hits.length, frames.wanted], [0, false]);
});

test("a flood of reads keeps 24 of them, and draws no more than one frame at a time", async (context) => {
  const { figure, model, painted } = openFigure(context);
  for (let i = 0; i < 1000; i++) figure.addHit("webgl", "noise");
  assert.equal(model.hits.length, 24);
  // Serials count from 1, so 1000 at the end shows that the newest hits were kept and the oldest
  // dropped.
  assert.equal(model.hits.at(-1)!.serial, 1000);
  await frames.draw();
  // A thousand hits before one frame lead to a single effects repaint, and the base isn't
  // repainted for them at all.
  assert.deepEqual(painted, { base: 0, effects: 1 });
});

test("a covered figure asks for no frame and forgets what it couldn't show", async (context) => {
  const { figure, model, tickersEnabled } = openFigure(context, { idles: true });
  assert.equal(frames.wanted, true);
  tickersEnabled.value = false;
  figure.addHit("canvas", "noise");
  // A hit that comes while tickers are disabled isn't stored, so it can't play late when the
  // figure is uncovered.
  assert.deepEqual([frames.wanted, model.hits.length], [false, 0]);
  tickersEnabled.value = true;
  await frames.draw(20_100);
  assert.equal(frames.wanted, false, "its light plays for 20 seconds");
});

test("a still figure shows each change at once and never moves", (context) => {
  const { figure, model, update, painted } = openFigure(context, { motionLevel: 0, idles: true, playIntro: true });
  update({ stance: "real" });
  figure.addHit("canvas", "noise");
  // No frame is ever drawn in this test: the new pose must be complete right after the update,
  // with one repaint of the base, and neither the intro nor the hit may leave anything running.
  assert.deepEqual([model.currentPose.real, model.hits.length, frames.wanted, painted.base], [1, 0, false, 1]);
});
