/*
 * Samples entryMotion at chosen moments of the intro and entryColors over a run of seeds,
 * comparing the numbers inside the transform strings.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { entryColors, entryMotion } from "./entry-look.ts";

test("the glyph of each tile ends its intro at rest", () => {
  for (const art of ["sparkle", "gift", "download", "history", "star", "plain"] as const) {
    assert.deepEqual(entryMotion(art, false, 1), {});
    const last = entryMotion(art, false, 0.9999).transform ?? "";
    // Each number becomes its distance from rest: 1 for a scale, 0 for a turn or a shift. The
    // plain art has no transform, so its list is empty and passes.
    const numbers = [...last.matchAll(/(rotate|scale|calc)\((-?[\d.e-]+)/g)].map(([, name, value]) =>
      Math.abs(Number(value) - (name === "scale" ? 1 : 0)),
    );
    assert.ok(
      numbers.every((distance) => distance < 0.01),
      `${art}: ${last}`,
    );
  }
});

test("half way in, a download has landed and settles", () => {
  const { transform, ...others } = entryMotion("download", false, 0.5);
  assert.deepEqual(others, {});
  // Here x = 0.65 / 0.9 = 0.722, past the landing at 0.6, so the shift is 2 * (1 - 0.306) = 1.39.
  assert.match(transform!, /^translateY\(calc\(1\.3\d* \* /);
});

test("a tile that is busy only beats", () => {
  assert.match(entryMotion("history", true, 0.4).transform!, /^scale\(1\.1\d+\)$/);
});

test("tiles without an art take turns with eight colours", () => {
  const colors = Array.from({ length: 9 }, (_, seed) => entryColors("plain", seed)[0]);
  assert.equal(new Set(colors).size, 8);
  assert.equal(colors[8], colors[0]);
});
