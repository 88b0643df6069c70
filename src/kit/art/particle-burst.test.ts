/*
 * Checks the geometry of the fuse's outline and the bookkeeping of the spark pool, without a
 * canvas or a clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { NParticleBurst } from "./particle-burst.ts";

test("the fuse runs clockwise around the button, from the middle of its upper edge back to it", () => {
  const burst = new NParticleBurst();
  burst.ensureOutline(200, 50, 17);
  const places = [0, 0.25, 0.5, 0.75, 1].map((part) => {
    const { x, y, normalX, normalY } = burst.pointAt(part * burst.length);
    // Adding 0 turns -0 into 0, which the strict comparison would tell apart.
    return [x, y, normalX, normalY].map((value) => Math.round(value) + 0);
  });
  assert.deepEqual(places, [
    [100, -5, 0, -1],
    [205, 25, 1, 0],
    [100, 55, 0, 1],
    [-5, 25, -1, 0],
    [100, -5, 0, -1],
  ]);
  // Without gaps or jumps where an edge becomes a corner.
  let { x, y } = burst.pointAt(0);
  for (let distance = 1; distance <= burst.length; distance++) {
    const next = burst.pointAt(distance);
    const step = Math.hypot(next.x - x, next.y - y);
    assert.ok(step > 0.97 && step < 1.001, `${step} at ${distance}`);
    // Copies the numbers out, since pointAt refills one object and the next call overwrites them.
    ({ x, y } = next);
  }
});

test("sparks come from the pool, never more than it holds, and all go out", () => {
  const burst = new NParticleBurst();
  burst.ensureOutline(200, 50, 17);
  const sparks = new Set(burst.pool);
  // Five bursts ask for 300 sparks, more than the pool's 140.
  for (let i = 0; i < 5; i++) burst.explode();
  assert.equal(burst.live, 140);
  // Twenty steps make one second, longer than the longest life of 0.8; a rate of 0 adds no sparks.
  for (let i = 0; i < 20; i++) burst.step(0.05, 1, 0);
  assert.equal(burst.live, 0);
  assert.deepEqual(new Set(burst.pool), sparks);
});
